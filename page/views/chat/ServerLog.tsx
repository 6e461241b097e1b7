import { memo, type MouseEvent, useDeferredValue, useEffect, useMemo } from 'react';
import type { ChatMessage, EventLogEntry } from '../../contract';
import { useI18n } from '../../i18n';
import { showReadOnlyChatMenu } from '../../menus/small-menus';
import { plainText } from '../../services/chat-text/parse';
import { mainStore, useMainStore } from '../../store';
import { wordsForAccount } from '../../store/accounts';
import { EmptyState } from '../../ui';
import { SystemText } from '../chat-text/ChatText';
import { from, readingAt, runReadingEntry } from '../chat-text/open-link';
import { Author, Line, Lines, MessageText, TimeStamp } from './lines';

/** `server` is its name, where there are several. */
const LogLine = memo(({ line, server }: { line: ChatMessage | EventLogEntry; server?: string }) => {
  const said = 'author' in line && !line.system;
  const words = plainText(line.text, said ? wordsForAccount : undefined);
  return (
    <Line
      words={[server, said && line.author, words].filter(Boolean).join(': ')}
      {...('visit' in line && from(line))}
      className={said ? 'server-log-line' : `server-log-line server-log-event server-log-${line.level ?? 'info'}`}
    >
      <TimeStamp at={line.timestamp} />
      {server && (
        <span className="server-log-from yorn-ellipsis" dir="auto" title={server}>
          {server}
        </span>
      )}
      {said ? (
        <span>
          <Author message={line} />: <MessageText text={line.text} emoticons />
        </span>
      ) : (
        <SystemText text={line.text} />
      )}
    </Line>
  );
});

async function onContextMenu(event: MouseEvent): Promise<void> {
  event.preventDefault();
  const [list, reading] = [event.currentTarget, readingAt(event)];
  await runReadingEntry(await showReadOnlyChatMenu(reading, event.clientX, event.clientY), list, reading);
}

export function ServerLog() {
  const { t } = useI18n();
  const messages = useMainStore((state) => state.serverLog);
  const events = useDeferredValue(useMainStore((state) => state.eventLog));
  const connectionId = useMainStore((state) => state.activeConnectionId);
  const connectionState = useMainStore((state) => state.connectionState);
  useEffect(() => void mainStore().loadServerLog(), [connectionId, connectionState]);
  const lines = useMemo(
    () => [...events.toReversed(), ...messages].sort((a, b) => a.timestamp - b.timestamp),
    [events, messages],
  );
  const connections = useMainStore((state) => state.connections);
  const hasSeveral = connections.length > 1 || new Set(events.flatMap((line) => line.visit ?? [])).size > 1;
  function nameOf(line: ChatMessage | EventLogEntry): string | undefined {
    if ('author' in line) return connections.find(({ id }) => id === connectionId)?.label;
    return connections.find(({ visit }) => visit === line.visit)?.label ?? line.server;
  }
  return (
    <Lines
      className="server-log yorn-panel"
      aria-label={t('serverLog.title')}
      jumpOn={connectionId}
      newest={lines.at(-1)}
      onContextMenu={onContextMenu}
    >
      {lines.length === 0 && <EmptyState>{t('serverLog.empty')}</EmptyState>}
      {lines.map((line) => (
        <LogLine key={line.id} line={line} server={hasSeveral ? nameOf(line) : undefined} />
      ))}
    </Lines>
  );
}
