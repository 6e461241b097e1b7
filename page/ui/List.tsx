import { type KeyboardEvent, type MouseEvent, type ReactNode, useEffect, useId, useRef } from 'react';
import { classes } from './classes';
import { indexAfterKey } from './keys';
import { EmptyState } from './layout';
import { isOnRows, useRowFocus } from './row-focus';

interface Props<Item> {
  /** The name of the list for screen readers. */
  label: string;
  items: readonly Item[];
  idOf(item: Item): string;
  selectedId: string | null;
  onSelect(item: Item): void;
  /** Double click or Enter. */
  onOpen?(item: Item): void;
  onContextMenu?(item: Item, event: MouseEvent): void;
  empty?: ReactNode;
  className?: string;
  children(item: Item): ReactNode;
}

/** A scrolling list with one selected row. */
export function List<Item>({ items, idOf, selectedId, onSelect, onOpen, onContextMenu, ...props }: Props<Item>) {
  const id = useId();
  const list = useRef<HTMLDivElement>(null);
  const selected = items.findIndex((item) => idOf(item) === selectedId);
  useEffect(() => {
    document.getElementById(`${id}-${selected}`)?.scrollIntoView({ block: 'nearest' });
  }, [id, selected]);
  const focus = useRowFocus(list, selected >= 0 ? `${id}-${selected}` : undefined);

  function onKeyDown(event: KeyboardEvent) {
    if (!isOnRows(event)) return;
    const next = indexAfterKey(event, selected, items.length);
    if (next !== undefined) {
      if (next !== selected) onSelect(items[next]);
    } else if (event.key === 'Enter' && selected >= 0 && onOpen) onOpen(items[selected]);
    else return;
    event.preventDefault();
  }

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
      {items.map((item, index) => (
        <div
          key={idOf(item)}
          id={`${id}-${index}`}
          className={classes('yorn-list-row', index === selected && 'selected')}
          role="option"
          tabIndex={-1}
          aria-selected={index === selected}
          onClick={() => onSelect(item)}
          onDoubleClick={() => onOpen?.(item)}
          onContextMenu={(event) => onContextMenu?.(item, event)}
        >
          {props.children(item)}
        </div>
      ))}
    </div>
  );
}
