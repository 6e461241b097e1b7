import { type KeyboardEvent, type ReactNode, useEffect, useId, useRef } from 'react';
import { classes } from './classes';
import { indexAfterKey } from './keys';
import { EmptyState } from './layout';
import { isOnRows, useRowFocus } from './row-focus';
import { useVisibleRows } from './visible-rows';

interface Props<Item> {
  /** The name of the list for screen readers. */
  label: string;
  items: readonly Item[];
  idOf(item: Item): string;
  selectedId: string | null;
  onSelect(item: Item): void;
  /** Double click or Enter. */
  onOpen?(item: Item): void;
  empty?: ReactNode;
  className?: string;
  /** All rows have this height, and only those in sight are drawn. */
  rowHeight?: number;
  children(item: Item): ReactNode;
}

/** A scrolling list with one selected row. */
export function List<Item>({ items, idOf, selectedId, onSelect, onOpen, rowHeight, ...props }: Props<Item>) {
  const id = useId();
  const list = useRef<HTMLDivElement>(null);
  const selected = items.findIndex((item) => idOf(item) === selectedId);
  useEffect(() => {
    document.getElementById(`${id}-${selected}`)?.scrollIntoView({ block: 'nearest' });
  }, [id, selected]);
  const focus = useRowFocus(list, selected >= 0 ? `${id}-${selected}` : undefined);

  // With rows of any height there is nothing to follow, and scrolling draws nothing anew.
  const visible = useVisibleRows(list, rowHeight ? items.length : 0, rowHeight ?? Infinity);
  const drawn = !rowHeight
    ? items.map((_, index) => index)
    : selected < 0 || visible.includes(selected)
      ? visible
      : [...visible, selected]; // it may hold the focus

  function onKeyDown(event: KeyboardEvent) {
    if (!isOnRows(event)) return;
    const next = indexAfterKey(event, selected, items.length);
    if (next !== undefined) {
      if (next !== selected) onSelect(items[next]);
    } else if (event.key === 'Enter' && selected >= 0 && onOpen) onOpen(items[selected]);
    else return;
    event.preventDefault();
  }

  const rows = drawn.map((index) => {
    const item = items[index];
    return (
      <div
        key={idOf(item)}
        id={`${id}-${index}`}
        className={classes('yorn-list-row yorn-choosable', index === selected && 'selected')}
        style={rowHeight ? { top: index * rowHeight, height: rowHeight } : undefined}
        role="option"
        tabIndex={-1}
        aria-selected={index === selected}
        aria-posinset={index + 1}
        aria-setsize={items.length}
        onClick={() => onSelect(item)}
        onDoubleClick={() => onOpen?.(item)}
      >
        {props.children(item)}
      </div>
    );
  });

  return (
    <div
      ref={list}
      className={classes('yorn-list', props.className)}
      // A list box without an option says nothing.
      role={items.length > 0 ? 'listbox' : 'group'}
      aria-label={props.label}
      aria-describedby={items.length > 0 ? undefined : `${id}-empty`}
      {...focus}
      onKeyDown={onKeyDown}
    >
      {items.length === 0 && props.empty && (
        <EmptyState>
          <span id={`${id}-empty`}>{props.empty}</span>
        </EmptyState>
      )}
      {rowHeight ? (
        <div className="yorn-list-all" style={{ height: items.length * rowHeight }}>
          {rows}
        </div>
      ) : (
        rows
      )}
    </div>
  );
}
