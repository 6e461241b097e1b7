import './table.css';
import {
  type CSSProperties,
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
  memo,
  useEffect,
  useId,
  useMemo,
  useRef,
  useState,
} from 'react';
import { compareValues } from '../lib/compare';
import { mainKeyOf } from '../lib/keys';
import { formatPlainly } from './amounts';
import { classes } from './classes';
import { indexAfterKey } from './keys';
import { isOnRows, useRowFocus } from './row-focus';
import { lineOf } from './texts';
import { useVisibleRows } from './visible-rows';

export interface Column<Row> {
  id: string;
  label: string;
  /** Only screen readers are told the label: the head is as narrow as a button. */
  labelUnseen?: boolean;
  /** A grid track, such as "90px" or "minmax(0, 2fr)". */
  width?: string;
  /** What it is sorted by. Without it the column can't be sorted. */
  value?(row: Row): string | number;
  /** Without it the value stands in the cell. */
  cell?(row: Row): ReactNode;
  /** The cell holds what somebody wrote, or a name of the server's: it keeps the direction of its words. */
  ownDirection?: boolean;
  /** For figures: set at the end of the cell. */
  atEnd?: boolean;
  /** Left out where the table is narrow. */
  extra?: boolean;
  /** The first click on its head sorts from the highest. */
  descendsFirst?: boolean;
}

/** For a small button in each row. Only screen readers are told its label. */
export const buttonColumn = <Row,>(id: string, label: string, cell: Column<Row>['cell']): Column<Row> => ({
  ...{ id, label, cell },
  labelUnseen: true,
  width: '28px',
});

interface Sorting {
  column: string;
  descending: boolean;
}

interface Groups<Row> {
  of(row: Row): string | number;
  titleOf(rows: readonly Row[]): string;
}

export interface TableProps<Row, Id extends string | number> {
  /** The name of the table for screen readers. */
  label: string;
  columns: readonly Column<Row>[];
  /** Rows that are equal in the sorted column keep this order, in both directions. */
  rows: readonly Row[];
  idOf(row: Row): Id;
  /** The table keeps it itself where nobody else asks for it. */
  selection?: readonly Id[];
  onSelect?(ids: Id[]): void;
  /** Lets Shift, Control and Ctrl+A choose several rows. */
  multiple?: boolean;
  /** Double click or Enter. */
  onOpen?(row: Row): void;
  /** The row under the pointer is chosen by then. */
  onContextMenu?(row: Row, event: MouseEvent): void;
  /** Sorted by this column until a head is clicked. */
  sortedBy?: Sorting;
  /** Rows of one group stand below its title, and the groups in the order of their titles. */
  groups?: Groups<Row>;
  classOf?(row: Row): string | false | undefined;
  /** All rows have this height: only those in sight are drawn. */
  rowHeight?: number;
}

type Line<Row> =
  { group: string | number; title: string; at?: undefined } | { group?: undefined; row: Row; at: number };

function sorted<Row>(rows: readonly Row[], column: Column<Row> | undefined, descending: boolean): readonly Row[] {
  const value = column?.value;
  if (!value) return rows;
  const keyed = rows.map((row) => ({ row, key: value(row) }));
  return keyed.sort((a, b) => compareValues(a.key, b.key) * (descending ? -1 : 1)).map(({ row }) => row);
}

function grouped<Row>(rows: readonly Row[], groups?: Groups<Row>): Line<Row>[] {
  if (!groups) return rows.map((row, at) => ({ row, at }));
  const byGroup = new Map<string | number, Row[]>();
  for (const row of rows) byGroup.set(groups.of(row), [...(byGroup.get(groups.of(row)) ?? []), row]);
  let at = 0;
  return [...byGroup]
    .map(([group, members]) => ({ group, title: groups.titleOf(members), members }))
    .sort((one, other) => compareValues(one.title, other.title))
    .flatMap(({ members, ...head }) => [head, ...members.map((row) => ({ row, at: at++ }))]);
}

function Head<Row>({ column, sorting, onSort }: { column: Column<Row>; sorting?: Sorting; onSort(to: Sorting): void }) {
  const direction = sorting?.column === column.id ? (sorting.descending ? 'descending' : 'ascending') : 'none';
  const descendsNext = direction === 'none' ? Boolean(column.descendsFirst) : direction === 'ascending';
  const label = (
    <span className={column.labelUnseen ? 'yorn-screen-reader-only' : 'yorn-ellipsis'}>{column.label}</span>
  );
  return (
    <div
      role="columnheader"
      aria-sort={column.value && direction}
      className={classes(column.atEnd && 'is-at-end', column.extra && 'is-extra', `is-${direction}`)}
    >
      {column.value ? (
        <button type="button" onClick={() => onSort({ column: column.id, descending: descendsNext })}>
          {label}
        </button>
      ) : (
        label
      )}
    </div>
  );
}

const written = (value?: string | number) => (typeof value === 'number' ? formatPlainly(value) : value);
const inOneLine = (content: ReactNode) => (typeof content === 'string' ? lineOf(content) : content);

/** While the table only scrolls, the columns are the same, and rows that stay aren't drawn again. */
const Cells = memo(({ columns, row, rowId }: { columns: readonly Column<never>[]; row: unknown; rowId: string }) =>
  columns.map(({ id, cell, value, atEnd, extra, ownDirection }) => (
    <div
      key={id}
      id={`${rowId}-${id}`}
      role="gridcell"
      className={classes(atEnd && 'is-at-end', extra && 'is-extra')}
      dir={cell && !ownDirection ? undefined : 'auto'}
    >
      {inOneLine(cell ? cell(row as never) : written(value?.(row as never)))}
    </div>
  )),
) as <Row>(props: { columns: readonly Column<Row>[]; row: Row; rowId: string }) => ReactNode;

/** Rows in columns. The arrow keys choose a row; Tab goes on to the heads, which sort. */
export function Table<Row, Id extends string | number>({
  label,
  columns,
  rows,
  idOf,
  multiple,
  onOpen,
  onContextMenu,
  sortedBy,
  groups,
  classOf,
  rowHeight = 34,
  ...choice
}: TableProps<Row, Id>) {
  const [own, setOwn] = useState<readonly Id[]>([]);
  const { selection = own, onSelect = setOwn } = choice;
  const id = useId();
  const scroller = useRef<HTMLDivElement>(null);
  const [sorting, setSorting] = useState(sortedBy);
  const anchor = useRef<Id>();
  const column = columns.find((candidate) => candidate.id === sorting?.column);
  const lines = useMemo(
    () => grouped(sorted(rows, column, sorting?.descending ?? false), groups),
    // Columns and groupings are written anew with every drawing, and mean the same.
    [rows, column?.id, sorting, !groups],
  );
  const shown = useMemo(() => lines.flatMap((line) => (line.group === undefined ? [line.row] : [])), [lines]);
  const chosen = new Set(selection);
  const current = shown.findIndex((row) => idOf(row) === selection.at(-1));
  const currentLine = lines.findIndex(({ at }) => at !== undefined && at === current);

  useEffect(() => {
    const element = scroller.current!;
    if (currentLine < 0) return;
    // The heads stay above the rows and hide what is scrolled below them.
    const head = element.querySelector<HTMLElement>('.yorn-table-head')!.offsetHeight;
    const lowest = (currentLine + 1) * rowHeight + head - element.clientHeight;
    element.scrollTop = Math.max(Math.min(element.scrollTop, currentLine * rowHeight), lowest);
  }, [currentLine, rowHeight]);

  function choose(at: number, { shiftKey, ctrlKey }: { shiftKey: boolean; ctrlKey: boolean }): void {
    const clicked = idOf(shown[at]);
    const from = shown.findIndex((row) => idOf(row) === anchor.current);
    if (multiple && shiftKey && from >= 0) {
      const range = shown.slice(Math.min(from, at), Math.max(from, at) + 1).map(idOf);
      return onSelect([...range.filter((one) => one !== clicked), clicked]);
    }
    anchor.current = clicked;
    if (!multiple || !ctrlKey) return onSelect([clicked]);
    const others = selection.filter((one) => one !== clicked);
    onSelect(others.length < selection.length ? others : [...others, clicked]);
  }

  function onKeyDown(event: KeyboardEvent): void {
    if (!isOnRows(event)) return;
    const page = Math.max(1, Math.floor(scroller.current!.clientHeight / rowHeight) - 2);
    const paged = { PageUp: current - page, PageDown: current + page }[event.key];
    const next =
      paged === undefined
        ? indexAfterKey(event, current, shown.length)
        : Math.max(0, Math.min(paged, shown.length - 1));
    if (next !== undefined && shown.length > 0) choose(next, { shiftKey: event.shiftKey, ctrlKey: false });
    else if (event.key === 'Enter' && current >= 0 && onOpen) onOpen(shown[current]);
    else if (multiple && event.ctrlKey && mainKeyOf(event) === 'a') onSelect(shown.map(idOf));
    else return;
    event.preventDefault();
  }

  function openMenu(event: MouseEvent): void {
    const place = (event.target as Element).closest<HTMLElement>('[data-at]')?.dataset.at;
    const at = place === undefined ? current : Number(place);
    if (at < 0 || !onContextMenu) return;
    event.preventDefault(); // or the menu key opens the web view's own one too
    if (!chosen.has(idOf(shown[at]))) onSelect([idOf(shown[at])]);
    onContextMenu(shown[at], event);
  }

  const tracks = (some: readonly Column<Row>[]) => some.map(({ width = 'minmax(0, 1fr)' }) => width).join(' ');
  const allTracks = {
    '--tracks': tracks(columns),
    '--few-tracks': tracks(columns.filter(({ extra }) => !extra)),
  } as CSSProperties;
  const visible = useVisibleRows(scroller, lines.length, rowHeight);
  // The current row may hold the focus, however far it is scrolled away.
  const drawn = currentLine < 0 || visible.includes(currentLine) ? visible : [...visible, currentLine];
  const focus = useRowFocus(scroller, current >= 0 ? `${id}-${current}` : undefined);
  return (
    <div
      ref={scroller}
      className="yorn-table"
      role="grid"
      style={allTracks}
      aria-label={label}
      aria-rowcount={shown.length + 1}
      aria-multiselectable={multiple}
      {...focus}
      onKeyDown={onKeyDown}
      onContextMenu={openMenu}
    >
      <div className="yorn-table-head" role="row">
        {columns.map((one) => (
          <Head key={one.id} column={one} sorting={sorting} onSort={setSorting} />
        ))}
      </div>
      <div className="yorn-table-rows" role="rowgroup" style={{ height: lines.length * rowHeight }}>
        {drawn.map((place) => {
          const line = lines[place];
          const position = { top: place * rowHeight, height: rowHeight };
          if (line.group !== undefined)
            return (
              <div key={`group ${line.group}`} className="yorn-table-group" role="row" style={position}>
                <strong role="gridcell">{line.title}</strong>
              </div>
            );
          const { row, at } = line;
          const selected = chosen.has(idOf(row));
          return (
            <div
              key={idOf(row)}
              id={`${id}-${at}`}
              className={classes('yorn-table-row', selected && 'selected', classOf?.(row))}
              role="row"
              tabIndex={-1}
              // Else the web view has no name for a row, and screen readers none to say.
              aria-labelledby={columns.map((one) => `${id}-${at}-${one.id}`).join(' ')}
              aria-selected={selected}
              aria-rowindex={at + 2}
              data-at={at}
              style={position}
              onClick={(event) => choose(at, event)}
              onDoubleClick={() => onOpen?.(row)}
            >
              <Cells columns={columns} row={row} rowId={`${id}-${at}`} />
            </div>
          );
        })}
      </div>
    </div>
  );
}
