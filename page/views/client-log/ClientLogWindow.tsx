import './client-log.css';
import { useMemo, useRef, useState } from 'react';
import { orvaneInvoke, orvaneSend } from '../../bridge';
import type { Answer } from '../../contract';
import { t } from '../../i18n';
import * as ui from '../../ui';
import { writtenDate } from '../../ui/texts';
import { useLoader } from '../../window/use-loader';
import { useWindow } from '../../window/use-window';
import { countOf, type Filter, filtered, parseLog, written } from './lines';
import { LogLines } from './LogLines';

const LIMITS = [500, 2000, 10_000];
const FOLLOW_MS = 2000;
const NO_FILES: Answer<'app:list-client-logs'> = { files: [] };

/** The last lines of a file. An answer that says nothing new is the same object, so a selection in the text stays. */
function useLog(name: string | undefined, maxLines: number, follows: boolean) {
  const last = useRef<Answer<'app:read-client-log'>>();
  const renewed = { everyMs: follows ? FOLLOW_MS : undefined };
  const list = useLoader(() => orvaneInvoke('app:list-client-logs'), [], renewed);
  const { files } = list.data ?? NO_FILES;
  const chosen = files.find((file) => file.name === name) ?? files.at(0);
  const read = async () => {
    if (!chosen) return undefined;
    const answer = await orvaneInvoke('app:read-client-log', { name: chosen.name, maxLines });
    const known = last.current;
    const isKnown = known?.name === answer.name && known.size === answer.size && known.lines === answer.lines;
    return isKnown ? known : (last.current = answer);
  };
  const log = useLoader(read, [chosen?.name, maxLines], renewed);
  const reload = () => Promise.all([list.reload(), log.reload()]);
  return { files, chosen, log: log.data, error: list.error || log.error, loaded: list.data !== undefined, reload };
}

export default function ClientLogWindow() {
  useWindow(t('window.clientLog'));
  const [name, setName] = useState<string>();
  const [maxLines, setMaxLines] = useState(2000);
  const [filter, setFilter] = useState<Filter>('all');
  const [search, setSearch] = useState('');
  const [follows, setFollows] = useState(true);
  const { files, chosen, log, error, loaded, reload } = useLog(name, maxLines, follows);
  const lines = useMemo(() => parseLog(log?.text ?? ''), [log]);
  const shown = useMemo(() => filtered(lines, filter, search), [lines, filter, search]);
  const errors = countOf(lines, 'ERROR');

  const notice = error
    ? t('infoWindows.log.readFailed', { error })
    : loaded && files.length === 0
      ? t('infoWindows.log.noFiles')
      : log && shown.length === 0
        ? t('infoWindows.log.noMatch')
        : log?.truncated && filter === 'all' && !search.trim() && t('infoWindows.log.truncated', { lines: log.lines });

  return (
    <ui.WindowLayout
      className="client-log"
      header={
        <>
          <ui.Select
            label=""
            aria-label={t('infoWindows.log.file')}
            disabled={files.length === 0}
            value={chosen?.name ?? ''}
            options={files.map((file) => ({
              value: file.name,
              label: [
                writtenDate(new Date(file.modified), 'toTheSecond'),
                ui.formatBytes(file.size),
                ...(file.current ? [t('infoWindows.log.currentSession')] : []),
              ].join(' · '),
            }))}
            onChange={setName}
          />
          <ui.SearchField label={t('infoWindows.log.searchPlaceholder')} value={search} onChange={setSearch} />
          <ui.Segmented
            label={t('infoWindows.log.level')}
            value={filter}
            onChange={setFilter}
            options={[
              { value: 'all', label: t('infoWindows.log.levelAll') },
              {
                value: 'warn',
                label: `${t('infoWindows.log.levelWarn')} ${ui.formatCount(countOf(lines, 'WARN') + errors)}`,
              },
              { value: 'error', label: `${t('infoWindows.log.levelError')} ${ui.formatCount(errors)}` },
            ]}
          />
        </>
      }
      footer={
        <>
          <span className="yorn-hint yorn-ellipsis" title={chosen?.name}>
            {t('infoWindows.log.shownLines', { shown: shown.length, total: lines.length })} ·{' '}
            {ui.formatBytes(log?.size ?? chosen?.size ?? 0)} · <bdi>{chosen?.name}</bdi>
          </span>
          <ui.Spacer />
          <ui.Select
            label=""
            aria-label={t('infoWindows.log.maxLines')}
            title={t('infoWindows.log.maxLines')}
            value={String(maxLines)}
            options={LIMITS.map((limit) => ({ value: String(limit), label: ui.formatCount(limit) }))}
            onChange={(limit) => setMaxLines(Number(limit))}
          />
          <ui.Switch label={t('infoWindows.log.follow')} checked={follows} onChange={setFollows} />
          <ui.IconButton icon="refresh" label={t('infoWindows.log.refresh')} onClick={reload} />
          <ui.CopyButton label={t('infoWindows.log.copy')} text={() => written(shown)} disabled={shown.length === 0} />
          <ui.IconButton
            icon="folder"
            label={t('infoWindows.log.openFolder')}
            onClick={() => orvaneSend('app:open-logs-folder')}
          />
        </>
      }
    >
      {notice && <ui.Notice kind={error ? 'error' : 'info'}>{notice}</ui.Notice>}
      <LogLines lines={shown} search={search} follows={follows} />
    </ui.WindowLayout>
  );
}
