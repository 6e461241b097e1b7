import './whisper-history.css';
import { useEffect, useState } from 'react';
import { t, useI18n } from '../../i18n';
import { followSetting } from '../../lib/settings';
import { handleContextAction } from '../../menus/actions';
import { useNow } from '../../services/chat/time-stamps';
import {
  findWhisperer,
  HISTORY_ASKED_KEY,
  mayRecordWhisper,
  notifiesOfWhispers,
  opensHistoryItself,
  recordWhisper,
  whispererKey,
  type Whisperer,
  useWhisperHistory,
} from '../../services/whisper/history';
import { findNode, hasFlag, uniqueIdOf } from '../../services/tree/nodes';
import { mainStore, useMainStore } from '../../store';
import { playSound } from '../../store/sounds';
import { IconButton, OneLine } from '../../ui';

const RENEWAL_MS = 15_000;

/** Remembers who begins to whisper. Calls back once for each change that brought somebody new. */
function followWhisperers(noted: () => void): () => void {
  return useMainStore.subscribe((now, before) => {
    if (now.talkLamps === before.talkLamps) return;
    const { tree } = now;
    const begun = Object.keys(now.talkLamps).filter(
      (id) =>
        now.talkLamps[id]?.whispering && !before.talkLamps[id]?.whispering && !hasFlag(findNode(tree, id), 'self'),
    );
    const recorded = begun.filter((id) => mayRecordWhisper(id, tree));
    for (const id of recorded) {
      const node = findNode(tree, id);
      recordWhisper({ clientId: id, uniqueId: uniqueIdOf(node), nickname: node?.name || t('common.unknown') });
      if (notifiesOfWhispers()) void playSound('whisper.received');
    }
    if (recorded.length > 0 && opensHistoryItself()) noted();
  });
}

function whisperBack(whisperer: Whisperer): void {
  const { tree, pushLocalEvent } = mainStore();
  const node = findWhisperer(whisperer, tree);
  if (node) void handleContextAction('user.whisperBack', node);
  else pushLocalEvent(t('whisperHistory.gone', { nickname: whisperer.nickname }), 'warn');
}

function ageText(lastAt: number): string {
  const seconds = Math.max(0, Math.floor((Date.now() - lastAt) / 1000));
  if (seconds < 60) return t('whisperHistory.secondsAgo', { count: seconds });
  if (seconds < 3600) return t('whisperHistory.minutesAgo', { count: Math.floor(seconds / 60) });
  return t('whisperHistory.hoursAgo', { count: Math.floor(seconds / 3600) });
}

/** It opens by itself, so it has a place of its own: over the chat, a click on "Send" would begin to whisper. */
function Panel({ onClose }: { onClose(): void }) {
  const { t } = useI18n();
  const entries = useWhisperHistory(useNow(RENEWAL_MS));
  return (
    <section className="yorn-panel whisper-history yorn-row" role="region" aria-label={t('whisperHistory.title')}>
      <strong>{t('whisperHistory.title')}</strong>
      <div>
        {entries.length === 0 && <span className="yorn-hint">{t('whisperHistory.empty')}</span>}
        {entries.map((entry) => (
          <button
            key={whispererKey(entry)}
            type="button"
            title={t('whisperHistory.whisperBack')}
            onClick={() => whisperBack(entry)}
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
