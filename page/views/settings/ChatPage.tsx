import { t } from '../../i18n';
import { useStoredText, writeSetting } from '../../lib/settings';
import { TextArea, formatPercent } from '../../ui';
import { entriesOf, type Page, settingKey } from './page';
import { Group, SliderRow, SwitchRow } from './rows';

const WORDS_KEY = settingKey('chat.highlightWords');

/** Those of each group that are on unless the user switches them off, and the others. */
const TIMES = { fixedTimestamp: false, colloquialTimestamp: true };
const BEHAVIOUR = { autoLoadImages: false, switchClient: true, switchChannel: true };
const FORMATTING = { coloredEmoji: true, detectUrl: true, markdown: true, bbcode: false };

function Switches({ of }: { of: Record<string, boolean> }) {
  return Object.entries(of).map(([name, fallback]) => (
    <SwitchRow
      key={name}
      setting={`chat.${name}`}
      fallback={fallback}
      label={t(`settings.chat.${name}`)}
      hint={name === 'colloquialTimestamp' ? t('settings.chat.colloquialTimestampHint') : undefined}
    />
  ));
}

function ChatPage() {
  return (
    <>
      <Group title={t('settings.chat.timestamps')}>
        <Switches of={TIMES} />
      </Group>
      <Group title={t('settings.chat.behavior')}>
        <Switches of={{ highlightName: true }} />
        <TextArea
          label={t('settings.chat.highlightWords')}
          placeholder={t('settings.chat.highlightWordsHint')}
          rows={3}
          spellCheck={false}
          value={useStoredText(WORDS_KEY) ?? ''}
          onChange={(words) => writeSetting(WORDS_KEY, words)}
        />
        <Switches of={BEHAVIOUR} />
      </Group>
      <Group title={t('settings.chat.formatting')}>
        <Switches of={FORMATTING} />
        <SliderRow
          setting="chat.fontSize"
          fallback={100}
          min={70}
          max={150}
          label={t('settings.chat.fontSize')}
          format={formatPercent}
        />
      </Group>
    </>
  );
}

export const chatPage: Page = {
  id: 'chat',
  icon: 'M5 3.5h10a2 2 0 0 1 2 2v6a2 2 0 0 1-2 2H9.5L6 16.5v-3H5a2 2 0 0 1-2-2v-6a2 2 0 0 1 2-2z',
  entries: [
    ...entriesOf('chat', 'timestamps', 'fixedTimestamp', ['colloquialTimestamp', 'colloquialTimestampHint']),
    ...entriesOf(
      'chat',
      'behavior',
      'highlightName',
      ['highlightWords', 'highlightWordsHint'],
      ...Object.keys(BEHAVIOUR),
    ),
    ...entriesOf('chat', 'formatting', ...Object.keys(FORMATTING), 'fontSize'),
  ],
  View: ChatPage,
};
