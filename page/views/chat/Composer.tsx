import {
  type ClipboardEvent,
  type CSSProperties,
  type KeyboardEvent,
  type MouseEvent,
  type RefObject,
  useEffect,
  useId,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { orvaneInvoke } from '../../bridge';
import { useI18n } from '../../i18n';
import { clamp } from '../../lib/numbers';
import { forgetEdits, hasEdits, stepBack, typeInto } from '../../lib/undo';
import { showTextFieldMenu } from '../../menus/small-menus';
import { prepareOutgoing } from '../../services/chat-text/outgoing';
import { useFormatting } from '../../services/chat-text/preferences';
import { isPrivateChatId, SERVER_CHAT } from '../../services/chat/chat-ids';
import { mainStore, useMainStore } from '../../store';
import { here } from '../../store/access';
import { draftPlace } from '../../store/drafts';
import { Button, IconButton, Spinner } from '../../ui';
import { SpriteIcon } from '../../ui/SpriteIcon';
import { useKept } from '../../window/drafts';
import { SetAside } from '../shared/NotSentYet';
import { EmojiButton } from './EmojiButton';
import { FormatButton, type Insert } from './FormatButton';
import { Receiver } from './Receiver';
import {
  copiedImage,
  IMAGE_TYPES,
  imagesAmong,
  isOfOtherChannel,
  sendImage,
  sendImages,
  useUpload,
} from './send-image';

const TYPING_NOTICE_MS = 2500;
const MOST_ROWS = 6;
/** Servers take some 8 KB. The field lays out its whole text with each letter, which holds up all windows. */
const LONGEST_MESSAGE = 8192;

function AttachButton({ disabled }: { disabled: boolean }) {
  const { t } = useI18n();
  const { running } = useUpload();
  const isElsewhere = useMainStore((state) => isOfOtherChannel(state.activeChatChannelId));
  const chooser = useRef<HTMLInputElement>(null);
  return (
    <>
      <IconButton
        label={t('chat.attachImage')}
        disabled={disabled || running || isElsewhere}
        onClick={() => chooser.current!.click()}
      >
        {running ? <Spinner /> : <SpriteIcon id="client-image_preview_browse" />}
      </IconButton>
      <input
        ref={chooser}
        type="file"
        accept={IMAGE_TYPES.join()}
        hidden
        onChange={({ target }) => {
          for (const image of imagesAmong(target.files)) void sendImage(image);
          target.value = '';
        }}
      />
    </>
  );
}

/** As many as the text takes, wrapped lines too. */
function useRows(field: RefObject<HTMLTextAreaElement | null>, text: string): number {
  const [rows, setRows] = useState(1);
  const [width, setWidth] = useState(0);
  useLayoutEffect(() => {
    const area = field.current!;
    const { lineHeight, paddingTop, paddingBottom } = getComputedStyle(area);
    const inner = (height: number) => height - parseFloat(paddingTop) - parseFloat(paddingBottom);
    area.rows = 1;
    area.style.height = '0';
    const lines = Math.round(inner(area.scrollHeight) / parseFloat(lineHeight)) || text.split('\n').length;
    area.style.height = '';
    area.rows = rows;
    setRows(clamp(lines, 1, MOST_ROWS));
  }, [field, text, width, rows]);
  useEffect(() => {
    const resized = new ResizeObserver(() => setWidth(field.current?.clientWidth ?? 0));
    resized.observe(field.current!);
    return () => resized.disconnect();
  }, [field]);
  return rows;
}

interface Props {
  connected: boolean;
  /** Also another one after the next start. */
  visit: string;
}

export function Composer({ connected, visit }: Props) {
  const receiver = useId();
  const { t } = useI18n();
  const chatId = useMainStore((state) => state.activeChatChannelId);
  // Whoever writes goes on while a lost connection comes back: without the field, the next letters would be hotkeys.
  const mayWrite = useMainStore((state) => state.connectionState === 'reconnecting') || connected;
  // A text of its own for each chat: nobody gets what was meant for somebody else.
  const place = useMainStore((state) => draftPlace(state, state.activeChatChannelId));
  const formatting = useFormatting();
  // What was begun on an earlier visit is offered beside the field: the next words aren't its end.
  const [text, setText] = useKept<string>(place, '', visit);
  const field = useRef<HTMLTextAreaElement>(null);
  const lastNotice = useRef(-Infinity);
  useLayoutEffect(() => void forgetEdits(field.current!), [place]);
  // Whoever comes back to a half-written message goes on at its end.
  useLayoutEffect(() => field.current!.setSelectionRange(text.length, text.length), []);

  const calls = useMainStore((state) => state.callsToWrite);
  const [callsBefore] = useState(calls);
  useEffect(() => {
    if (calls !== callsBefore) field.current!.focus();
  }, [calls, callsBefore]);

  function change(typed: string): void {
    setText(typed);
    if (
      !typed.trim() ||
      !chatId ||
      !isPrivateChatId(chatId) ||
      performance.now() - lastNotice.current < TYPING_NOTICE_MS
    )
      return;
    lastNotice.current = performance.now();
    orvaneInvoke('connection:send-private-chat-status', { channelId: chatId, status: 'composing', ...here() }).catch(
      () => {},
    );
  }

  function replaceSelection(by: string): void {
    field.current!.focus();
    typeInto(field.current!, by);
  }

  const selection = () => text.slice(field.current!.selectionStart, field.current!.selectionEnd);

  function wrap({ before, after, placeholder = '' }: Insert): void {
    const [start, inner] = [field.current!.selectionStart + before.length, selection() || placeholder];
    replaceSelection(before + inner + after);
    field.current!.setSelectionRange(start, start + inner.length);
  }

  function send(): void {
    if (!text.trim() || !connected) return;
    setText('');
    field.current!.focus();
    void mainStore().sendChat(prepareOutgoing(text, formatting), text);
  }

  function onKeyDown(event: KeyboardEvent): void {
    // Outside the field the talk key works again.
    if (event.key === 'Escape' && !event.nativeEvent.isComposing) return field.current!.blur();
    // The Enter that ends a composition arrives after its end, and shows only by this key code.
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing || event.keyCode === 229) return;
    event.preventDefault();
    send();
  }

  function onPaste(event: ClipboardEvent): void {
    const images = imagesAmong(event.clipboardData.files);
    if (images.length === 0 && event.clipboardData.getData('text')) return;
    event.preventDefault(); // the web view would delete what is selected
    if (images.length > 0) void sendImages(images);
    else void sendImage(copiedImage());
  }

  async function onContextMenu(event: MouseEvent): Promise<void> {
    event.preventDefault();
    const area = field.current!;
    const some = selection() !== '';
    const can = { undo: hasEdits(area, 'undo'), redo: hasEdits(area, 'redo'), cut: some, copy: some, paste: true };
    const chosen = await showTextFieldMenu(can, event.clientX, event.clientY);
    if (!chosen) return;
    area.focus();
    if (chosen === 'edit.undo' || chosen === 'edit.redo') stepBack(area, chosen === 'edit.undo' ? 'undo' : 'redo');
    else document.execCommand(chosen.slice('edit.'.length));
  }

  const rows = useRows(field, text);
  const placeholder = chatId === SERVER_CHAT ? t('chat.serverPlaceholder') : t('chat.messagePlaceholder');
  return (
    <>
      <div className="chat-aside" onClick={() => field.current!.focus()}>
        <SetAside forms={[{ place, set: (taken) => setText(String(taken)) }]} />
      </div>
      {connected && <Receiver id={receiver} />}
      <div className="chat-input-row" style={{ '--rows': rows } as CSSProperties}>
        <EmojiButton disabled={!connected} onPick={replaceSelection} />
        <FormatButton disabled={!connected} markdown={formatting.markdown} onInsert={wrap} />
        <AttachButton disabled={!connected} />
        <textarea
          ref={field}
          value={text}
          rows={rows}
          maxLength={LONGEST_MESSAGE}
          disabled={!mayWrite}
          title={t('chat.composeHint')}
          aria-label={placeholder}
          aria-describedby={receiver}
          placeholder={mayWrite ? placeholder : t('chat.disconnected')}
          onChange={(event) => change(event.target.value)}
          onFocus={() => mainStore().setWriting(true)}
          onBlur={() => mainStore().setWriting(false)}
          {...{ onKeyDown, onPaste, onContextMenu }}
        />
        <Button variant="primary" disabled={!connected || !text.trim()} onClick={send}>
          {t('chat.send')}
        </Button>
      </div>
    </>
  );
}
