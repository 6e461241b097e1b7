import { Fragment, useEffect, useMemo, useState } from 'react';
import { type Translate, useI18n } from '../../i18n';
import { Button, type Column, CopyButton, formatCount, LineIcon, lineOf, Marked, Row, Segmented } from '../../ui';
import { ServerTable } from '../shared/ServerTable';
import { BEFORE_KEY, type LogFilter, type LogLine, parseLogLine, passesFilter } from './log-lines';
import { useTool } from './use-tool';

const PAGE = { lines: 100, instance: false };
const FILTERS: LogFilter[] = ['all', 'warnings', 'errors'];

/** "id=5 reason=x" with its keys set apart. */
const WithKeys = ({ text }: { text: string }) =>
  text.split(BEFORE_KEY).map((part, index) => {
    const end = /^[^\s=]+=/.exec(part)?.[0].length ?? 0;
    return (
      <Fragment key={index}>
        {index > 0 && ' '}
        {end > 0 && <span className="admin-log-key">{part.slice(0, end)}</span>}
        {part.slice(end)}
      </Fragment>
    );
  });

type Line = LogLine & { index: number };

function columnsFor(t: Translate, search: string): Column<Line>[] {
  const marked = (text: string) => <Marked text={text} search={search} />;
  return [
    {
      id: 'time',
      label: t('adminTools.time'),
      width: '156px',
      ownDirection: true,
      cell: ({ time }) => time.slice(0, 19),
    },
    {
      id: 'level',
      label: t('adminTools.level'),
      width: '58px',
      extra: true,
      cell: ({ level, levelLabel }) => <span className={`admin-log-level is-${level}`}>{levelLabel}</span>,
    },
    {
      id: 'event',
      label: t('adminTools.event'),
      width: '170px',
      ownDirection: true,
      cell: ({ event }) => marked(event),
    },
    {
      id: 'entry',
      label: t('adminTools.entry'),
      ownDirection: true,
      cell: ({ raw, actor, rest }) => (
        <span title={raw}>
          {actor && <strong>{marked(actor)} </strong>}
          {search ? marked(lineOf(rest)) : <WithKeys text={lineOf(rest)} />}
        </span>
      ),
    },
  ];
}

export function ServerLog() {
  const { t } = useI18n();
  const { loaded, data, action, call } = useTool((call) => call('connection:view-server-log', PAGE));
  const [older, setOlder] = useState<{ lines: string[]; lastPosition: number }>();
  const [filter, setFilter] = useState<LogFilter>('all');
  const [selection, select] = useState<number[]>([]);
  useEffect(() => setOlder(undefined), [data]);

  const lines = useMemo(
    () => [...(data?.lines ?? []), ...(older?.lines ?? [])].map((raw, index) => ({ index, ...parseLogLine(raw) })),
    [data, older],
  );
  const position = (older ?? data)?.lastPosition ?? 0;
  const loadOlder = () =>
    action.run(async () => {
      const page = await call('connection:view-server-log', { ...PAGE, beginPosition: position });
      setOlder({ lines: [...(older?.lines ?? []), ...page.lines], lastPosition: page.lastPosition });
    });

  const chosen = lines.find(({ index }) => index === selection[0]);
  return (
    <ServerTable
      of={loaded}
      rows={lines}
      passes={(line) => passesFilter(line, filter)}
      searchLabel={t('adminTools.search')}
      textsOf={({ raw }) => [raw]}
      action={action}
      toolbar={
        <Segmented
          label={t('adminTools.level')}
          options={FILTERS.map((value) => ({
            value,
            label: `${t(`adminTools.${value}`)} ${formatCount(lines.filter((line) => passesFilter(line, value)).length)}`,
          }))}
          value={filter}
          onChange={setFilter}
        />
      }
      summary={(shown) => (
        <Row>
          <Button disabled={action.busy || position === 0} onClick={loadOlder}>
            <LineIcon name="arrow-down" /> {t('adminTools.loadOlder')}
          </Button>
          <CopyButton label={t('adminTools.copyLog')} text={shown.map(({ raw }) => raw).join('\n')} />
          {t('adminTools.lineCount', { shown: shown.length, total: lines.length })}
        </Row>
      )}
      empty={t('adminTools.logEmpty')}
      noMatch={t('adminTools.logNoMatch')}
      label={t('adminTools.serverLog')}
      columns={(search) => columnsFor(t, search)}
      rowHeight={26}
      idOf={({ index }) => index}
      selection={selection}
      onSelect={select}
    >
      {chosen && <p className="admin-log-line is-selectable">{chosen.raw}</p>}
    </ServerTable>
  );
}
