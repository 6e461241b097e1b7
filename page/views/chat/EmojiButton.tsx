import { useEffect, useRef } from 'react';
import { useI18n } from '../../i18n';
import { useStoredText, writeSetting } from '../../lib/settings';
import { PopoverButton } from '../../ui/PopoverButton';

const LAST = 'dvk2.chat.lastEmoji';
const NAMES = import.meta.glob('../../../node_modules/@emoji-mart/data/i18n/*.json', {
  import: 'default',
});

/** The picker fetches from a public host whatever it isn't handed, so it gets both its data and its texts. */
async function makePicker(locale: string, onPick: (emoji: string) => void): Promise<Node> {
  const namesOf = (language: string) => NAMES[`../../../node_modules/@emoji-mart/data/i18n/${language}.json`];
  const [{ Picker }, { default: data }, i18n] = await Promise.all([
    import('emoji-mart'),
    import('@emoji-mart/data'),
    (namesOf(locale) ?? namesOf('en'))(),
  ]);
  return new Picker({
    data,
    i18n,
    set: 'native',
    theme: 'light',
    previewPosition: 'bottom',
    skinTonePosition: 'preview',
    navPosition: 'top',
    perLine: 9,
    maxFrequentRows: 1,
    autoFocus: true,
    onEmojiSelect: ({ native }: { native: string }) => onPick(native),
  }) as unknown as Node;
}

function EmojiPicker({ onPick }: { onPick(emoji: string): void }) {
  const { locale } = useI18n();
  const place = useRef<HTMLDivElement>(null);
  const pick = useRef(onPick);
  pick.current = onPick;
  useEffect(() => {
    void makePicker(locale, (emoji) => pick.current(emoji)).then((picker) => place.current?.replaceChildren(picker));
  }, [locale]);
  return <div ref={place} className="chat-emoji-picker" />;
}

export function EmojiButton({ disabled, onPick }: { disabled: boolean; onPick(emoji: string): void }) {
  const { t } = useI18n();
  const last = useStoredText(LAST) || '😀';
  const pick = (emoji: string) => {
    writeSetting(LAST, emoji);
    onPick(emoji);
  };
  return (
    <PopoverButton
      label={t('chat.emoticons')}
      icon={<span className="chat-emoji">{last}</span>}
      disabled={disabled}
      className="chat-emojis"
    >
      {(close) => <EmojiPicker onPick={(emoji) => (close(), pick(emoji))} />}
    </PopoverButton>
  );
}
