import './whisper-history.css';
import { useEffect, useRef, useState } from 'react';
import { orvaneOn } from '../../bridge';
import { t } from '../../i18n';
import { followSetting } from '../../lib/settings';
import { whisperTargetOf, whisperTo } from '../../menus/action';
import { useNow } from '../../services/chat/time-stamps';
import {
  HISTORY_ASKED_KEY,
  mayRecordWhisper,
  notifiesOfWhispers,
  opensHistoryItself,
  recordWhisper,
  whispererKey,
  type Whisperer,
  useWhisperHistory,
} from '../../services/whisper/history';
import { useMainStore } from '../../store';
import { titleOn } from '../../store/access';
import { pushError } from '../../store/event-log';
import { playSound } from '../../store/sounds';
import { IconButton, OneLine } from '../../ui';

const RENEWAL_MS = 15_000;

/** Remembers who begins to whisper, on whatever server. Calls back once for each who is to be shown. */
function followWhisperers(noted: () => void): () => void {
  return orvaneOn('connection:on-talking-changed', ({ connectionId, clientId, whisperer }) => {
    if (!whisperer || !mayRecordWhisper(whisperer.uniqueId)) return;
    const { uniqueId: clientUniqueId, nickname, visit } = whisperer;
    recordWhisper({ clientId, clientUniqueId, nickname: nickname || t('common.unknown'), connectionId, visit });
    if (notifiesOfWhispers()) void playSound('whisper.received');
    if (opensHistoryItself()) noted();
  });
}

const whisperBack = ({ lastAt: _, connectionId, visit, ...person }: Whisperer) =>
  whisperTo(whisperTargetOf(person, { connectionId, visit }));

function ageText(lastAt: number): string {
  const seconds = Math.max(0, Math.floor((Date.now() - lastAt) / 1000));
  if (seconds < 60) return t('whisperHistory.secondsAgo', { count: seconds });
  if (seconds < 3600) return t('whisperHistory.minutesAgo', { count: Math.floor(seconds / 60) });
  return t('whisperHistory.hoursAgo', { count: Math.floor(seconds / 3600) });
}

/** It opens by itself, so it has a place of its own: over the chat, a click on "Send" would begin to whisper. */
function Panel({ onClose }: { onClose(): void }) {
  const entries = useWhisperHistory(useNow(RENEWAL_MS));
  const connections = useMainStore((state) => state.connections);
  // Whoever speaks next comes first, but not while somebody is about to answer one of them.
  const [isPointedAt, setPointedAt] = useState(false);
  const shown = useRef(entries);
  const known = new Set(shown.current.map(whispererKey));
  shown.current = isPointedAt
    ? [...shown.current, ...entries.filter((entry) => !known.has(whispererKey(entry)))]
    : entries;
  const hadSome = useRef(false);
  useEffect(() => {
    if (hadSome.current && shown.current.length === 0) onClose();
    hadSome.current = shown.current.length > 0;
  });

  const titleOf = ({ visit }: Whisperer) =>
    titleOn(
      connections.find((connection) => connection.visit === visit),
      t('whisperHistory.whisperBack'),
    );
  return (
    <section className="yorn-panel whisper-history yorn-row" role="region" aria-label={t('whisperHistory.title')}>
      <strong>{t('whisperHistory.title')}</strong>
      <div onPointerEnter={() => setPointedAt(true)} onPointerLeave={() => setPointedAt(false)}>
        {shown.current.length === 0 && <span className="yorn-hint">{t('whisperHistory.empty')}</span>}
        {shown.current.map((entry) => (
          <button
            key={whispererKey(entry)}
            type="button"
            title={titleOf(entry)}
            onClick={() => whisperBack(entry).catch(pushError)}
          >
            <OneLine>{entry.nickname}</OneLine>
            <span className="yorn-hint">{ageText(entry.lastAt)}</span>
          </button>
        ))}
      </div>
      <IconButton label={t('common.close')} onClick={onClose}>
        ×
      </IconButton>
    </section>
  );
}

/** Mounted once, in the main window. */
export function WhisperHistory() {
  const [open, setOpen] = useState(false);
  useEffect(() => {
    const show = () => setOpen(true);
    const stops = [followWhisperers(show), followSetting(HISTORY_ASKED_KEY, show)];
    return () => stops.forEach((stop) => stop());
  }, []);
  return open ? <Panel onClose={() => setOpen(false)} /> : null;
}
