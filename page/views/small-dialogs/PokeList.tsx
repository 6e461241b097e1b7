import { type CSSProperties, type MouseEvent, useEffect, useRef } from 'react';
import { orvaneInvoke, orvaneSend } from '../../bridge';
import type { PokeReceived } from '../../contract';
import { t } from '../../i18n';
import { pickBySeed } from '../../lib/numbers';
import { showReadOnlyChatMenu } from '../../menus/small-menus';
import { Button, classes, initials, OneLine } from '../../ui';
import { ChatText } from '../chat-text/ChatText';
import { foreignText, from, openClientMenu, readingAt, runReadingEntry } from '../chat-text/open-link';
import { WebImages } from '../chat-text/Previews';
import './small-dialogs.css';

const HUES = [95, 118, 142, 162, 178, 198, 28, 38, 48, 58];
const SCROLLS_FROM = 3;

function Poke({ invokerName, message, timestamp, serverName, newest, ...at }: PokeReceived & { newest: boolean }) {
  return (
    <li className={classes('poke-entry', newest && 'is-newest')} {...from(at)}>
      <span className="poke-avatar" style={{ '--hue': pickBySeed(HUES, invokerName) } as CSSProperties} aria-hidden>
        {initials(invokerName)}
      </span>
      <div className="poke-head">
        <strong className="yorn-ellipsis" dir="auto">
          {invokerName}
        </strong>{' '}
        <span>{t('poke.pokesYou')}</span>
        <time>{new Date(timestamp).toTimeString().slice(0, 8)}</time>
      </div>
      <div className="poke-message">
        <ChatText text={message} enabled detectUrls />
        <WebImages text={message} />
        {serverName && <small className="yorn-hint">{serverName}</small>}
      </div>
    </li>
  );
}

/** Newest first. The same in the poke window and inside the main window. */
export function PokeList({ pokes }: { pokes: PokeReceived[] }) {
  const list = useRef<HTMLUListElement>(null);
  useEffect(() => void (list.current!.scrollTop = 0), [pokes.length]);

  async function openMenu(event: MouseEvent) {
    if (openClientMenu(event)) return;
    event.preventDefault();
    const reading = readingAt(event);
    const picked = await showReadOnlyChatMenu(reading, event.clientX, event.clientY);
    if (list.current) await runReadingEntry(picked, list.current, reading);
  }

  const areFromSeveral = new Set(pokes.map(({ serverName }) => serverName)).size > 1;
  const scrolls = pokes.length >= SCROLLS_FROM;
  return (
    <ul
      ref={list}
      className={classes('poke-list is-selectable', scrolls && 'is-scrolling')}
      aria-label={t('poke.receivedTitle')}
      tabIndex={scrolls ? 0 : undefined}
      {...foreignText}
      onContextMenu={openMenu}
    >
      {pokes.map((poke, place) => (
        <Poke
          key={`${poke.timestamp} ${poke.invokerId} ${poke.message}`}
          {...poke}
          serverName={areFromSeveral ? poke.serverName : ''}
          newest={place === 0}
        />
      ))}
    </ul>
  );
}

interface ButtonsProps {
  newest: PokeReceived;
  /** Not in the poke window: that comes up while the user types elsewhere, and the next space would dismiss it. */
  autoFocus?: boolean;
  onDismiss(): void;
}

export function PokeButtons({ newest, autoFocus, onDismiss }: ButtonsProps) {
  const { connectionId, visit, serverName } = newest;
  async function showServer() {
    // The main window is shown also when the user has left that server.
    if (connectionId) await orvaneInvoke('connection:set-active', { connectionId, visit }).catch(() => {});
    orvaneSend('app:focus-main-window');
  }
  return (
    <div className="poke-buttons">
      <Button variant="quiet" title={t('poke.showMainWindow')} onClick={showServer}>
        <OneLine>{serverName || t('poke.server')}</OneLine>
      </Button>
      <Button variant="primary" autoFocus={autoFocus} onClick={onDismiss}>
        {t('common.ok')}
      </Button>
    </div>
  );
}
