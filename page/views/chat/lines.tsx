// What the chat's list and the server log have in common.
import './chat.css';
import {
  createContext,
  type HTMLAttributes,
  type KeyboardEvent,
  useContext,
  useId,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { flushSync } from 'react-dom';
import type { ChatMessage } from '../../contract';
import { useI18n } from '../../i18n';
import { clientLinkTo } from '../../services/chat-text/links';
import { useChatSetting, useFormatting } from '../../services/chat-text/preferences';
import { useTimeStamp } from '../../services/chat/time-stamps';
import { Button } from '../../ui';
import { ChatText, ClientLink } from '../chat-text/ChatText';
import { openClickedLink, openClientMenu } from '../chat-text/open-link';

const NEAR_THE_END = 24;
const NEAR_THE_START = 300;

/** Changes whenever time stamps have to be written in another form. */
const StampForm = createContext<unknown>(null);

/** Where the line that a stamp belongs to looks for it. */
const StampId = createContext<string | undefined>(undefined);

export function TimeStamp({ at }: { at: number }) {
  useContext(StampForm);
  return (
    <time id={useContext(StampId)} className="chat-time">
      {useTimeStamp(at)}
    </time>
  );
}

export function Author({ message }: { message: ChatMessage }) {
  const address = clientLinkTo({ clid: message.authorClid, uid: message.authorUid ?? '', name: message.author });
  return <ClientLink address={address}>{message.author}</ClientLink>;
}

export function MessageText({ text, emoticons }: { text: string; emoticons: boolean }) {
  const { markdown, bbcode, detectUrls } = useFormatting();
  return <ChatText enabled={bbcode} {...{ text, markdown, detectUrls, emoticons }} />;
}

interface LineProps extends HTMLAttributes<HTMLDivElement> {
  /** All that it says: a screen reader reads only the name of an article. */
  words: string;
}

/** A message, or a line of the log. The arrow keys stop at it. */
export function Line({ words, children, ...rest }: LineProps) {
  const stampId = useId();
  return (
    <div role="article" aria-label={words} aria-describedby={stampId} tabIndex={-1} {...rest}>
      <StampId.Provider value={stampId}>{children}</StampId.Provider>
    </div>
  );
}

/** Tab passes over the hundreds of messages, names and links in a list; the left and right keys walk through them. */
function onKeyDown(event: KeyboardEvent<HTMLElement>): void {
  const list = event.currentTarget;
  if (!list.contains(event.target as Node)) return;
  const stops = [...list.querySelectorAll<HTMLElement>('[role="article"], a, button, [role="link"]')];
  const at = stops.indexOf(event.target as HTMLElement);
  if (event.key === 'Enter') openClientMenu(event);
  if (event.key === 'Tab') (event.shiftKey ? list : stops.at(-1))?.focus({ preventScroll: true });
  if (event.key === 'ArrowLeft') stops.at(Math.max(at, 0) - 1)?.focus();
  if (event.key === 'ArrowRight') stops[at + 1]?.focus();
}

interface Props extends HTMLAttributes<HTMLDivElement> {
  /** The list jumps to its end whenever this changes. Else it follows only while the reader is there. */
  jumpOn?: unknown;
  /** Whoever reads further up is told of a new one, and taken to one of their own. */
  newest?: { id: string; timestamp: number; own?: boolean };
  /** Called when the reader leaves the end, and when they are back there. */
  onFollow?: (isAtEnd: boolean) => void;
  /** Puts earlier lines in front, when the reader comes near the first one. */
  showEarlier?: () => void;
}

export function Lines({ jumpOn, newest, onFollow, showEarlier, onContextMenu, children, ...rest }: Props) {
  const scroller = useRef<HTMLDivElement>(null);
  const following = useRef(true);
  const known = useRef(newest);
  const [isBehind, setBehind] = useState(false);
  const i18n = useI18n();
  const causes = [i18n, useChatSetting('fixedTimestamp', false), useChatSetting('colloquialTimestamp', true)];
  const stampForm = useMemo(() => ({}), causes);

  function follow(isAtEnd: boolean) {
    following.current = isAtEnd;
    if (isAtEnd) setBehind(false);
    onFollow?.(isAtEnd);
  }

  function goToEnd() {
    follow(true);
    scroller.current!.scrollTop = scroller.current!.scrollHeight;
  }

  useLayoutEffect(goToEnd, [jumpOn]);
  useLayoutEffect(() => {
    const isNew = newest && newest.timestamp >= (known.current?.timestamp ?? 0); // the last one may have been deleted
    known.current = newest;
    if (isNew && newest.own) goToEnd();
    else if (isNew && !following.current) setBehind(true);
  }, [newest?.id]);

  // Pictures and previews arrive late and push the end away. A list that becomes shorter for a moment moves up by
  // itself: only from there on is it the reader who moves it.
  const lastTop = useRef(0);
  useLayoutEffect(() => {
    const element = scroller.current!;
    const resized = new ResizeObserver(() => {
      if (following.current) element.scrollTop = element.scrollHeight;
      lastTop.current = element.scrollTop;
    });
    resized.observe(element);
    resized.observe(element.firstElementChild!);
    return () => resized.disconnect();
  }, []);

  // Whoever reads further up goes on with the same line when others come or go above it.
  const read = useRef<{ line: HTMLElement; top: number }>();
  function noteLine() {
    const lines = scroller.current!.firstElementChild as HTMLElement;
    const isRead = ({ offsetTop }: HTMLElement) => offsetTop - lines.offsetTop >= scroller.current!.scrollTop;
    const line = ([...lines.children] as HTMLElement[]).find(isRead);
    read.current = line && { line, top: line.offsetTop };
  }
  useLayoutEffect(() => {
    if (following.current) return;
    const { line, top = 0 } = read.current ?? {};
    if (line?.isConnected) scroller.current!.scrollTop += line.offsetTop - top;
    noteLine();
  });

  function onScroll(): void {
    const { scrollHeight, scrollTop, clientHeight } = scroller.current!;
    const isAtEnd = scrollHeight - scrollTop - clientHeight <= NEAR_THE_END;
    if (isAtEnd !== following.current && (isAtEnd || scrollTop < lastTop.current)) follow(isAtEnd);
    noteLine();
    if (showEarlier && scrollTop < NEAR_THE_START) flushSync(showEarlier);
    lastTop.current = scroller.current!.scrollTop;
  }

  return (
    <div
      ref={scroller}
      role="log"
      tabIndex={0}
      onScroll={onScroll}
      onClick={(event) => openClientMenu(event) || openClickedLink(event)}
      onKeyDown={onKeyDown}
      onContextMenu={(event) => openClientMenu(event) || onContextMenu?.(event)}
      {...rest}
    >
      <div className="chat-lines">
        <StampForm.Provider value={stampForm}>{children}</StampForm.Provider>
      </div>
      {isBehind && (
        <div className="chat-news">
          <Button variant="primary" onClick={goToEnd}>
            {i18n.t('chat.newBelow')}
          </Button>
        </div>
      )}
    </div>
  );
}
