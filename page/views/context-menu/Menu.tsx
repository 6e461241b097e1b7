import './context-menu.css';
import { type MouseEvent as ReactMouseEvent, useEffect, useLayoutEffect, useRef, useState } from 'react';
import type { MenuItem, MenuRequest } from '../../contract/context-menu';
import { useRowFocus } from '../../ui/row-focus';
import { besideEntry, insideWindow } from '../../ui/placement';
import { SpriteIcon } from '../../ui/SpriteIcon';
import { ServerIcon } from '../shared/ServerIcon';
import { activate, type Level, levelOf, openSubmenu, pick, pressKey, renewed, type Step, usable } from './levels';

export interface MenuProps extends MenuRequest {
  answer(id: string | null): void;
  /**
   * For a menu of a menu bar: it begins at `x` in reading direction, the arrow keys lead to its neighbours, and other
   * buttons mean something too.
   */
  bar?: {
    label: string;
    goSideways(by: 1 | -1): void;
    onOtherButton(id: string, click: ReactMouseEvent): void;
  };
}

/** How long an open submenu waits for the pointer that is on its way there, across other entries. */
const GRACE = 250;

export function Menu(menu: MenuProps) {
  const [levels, setLevels] = useState(() => [levelOf(menu.items)]);
  const [items, setItems] = useState(menu.items);
  if (items !== menu.items) {
    setItems(menu.items);
    setLevels(renewed(levels, menu.items));
  }
  const pointerAt = useRef(0);
  const waiting = useRef(0);
  const take = (step: Step) => (Array.isArray(step) ? setLevels(step) : menu.answer(step));

  // On the window, so that the menu has each key before a dialog beneath it.
  useLayoutEffect(() => {
    const listening = new AbortController();
    const { signal } = listening;
    const dismiss = () => menu.answer(null);
    const onKey = (event: KeyboardEvent) => {
      const step = pressKey(levels, event.key);
      // The push-to-talk key repeats while it is held, and must not pick what is under the pointer.
      if (step === undefined || event.defaultPrevented) return;
      event.preventDefault();
      event.stopPropagation();
      clearTimeout(waiting.current);
      if (step === levels && event.key.startsWith('Arrow')) menu.bar?.goSideways(event.key === 'ArrowLeft' ? -1 : 1);
      else take(step);
    };
    const own = menu.bar ? '.oyn-menu, [role="menubar"]' : '.oyn-menu';
    const onPress = ({ target }: MouseEvent) => (target as Element).closest?.(own) || dismiss();
    window.addEventListener('keydown', onKey, { capture: true, signal });
    window.addEventListener('mousedown', onPress, { capture: true, signal });
    window.addEventListener('blur', dismiss, { signal });
    window.addEventListener('resize', dismiss, { signal });
    return () => listening.abort();
  });

  function enter(depth: number, index: number, { clientX, currentTarget }: ReactMouseEvent): void {
    clearTimeout(waiting.current);
    const open = () => setLevels((now) => openSubmenu(activate(now, depth, index), true));
    const submenu = levels[depth + 1] && currentTarget.ownerDocument.querySelectorAll('.oyn-menu')[depth + 1];
    const way = submenu ? Math.sign(submenu.getBoundingClientRect().left - clientX) : 0;
    const isOnItsWay = way * (clientX - pointerAt.current) > 0;
    if (isOnItsWay) waiting.current = window.setTimeout(open, GRACE);
    else open();
  }

  return levels.map((level, depth) => (
    <MenuLevel
      key={depth === 0 ? '' : `${depth}-${levels[depth - 1].active}`}
      menu={menu}
      level={level}
      depth={depth}
      parentEntry={depth === 0 ? undefined : entryId(depth - 1, levels[depth - 1].active)}
      onEnter={(index, event) => enter(depth, index, event)}
      onPointer={(x) => (pointerAt.current = x)}
      onCovering={() => setLevels((now) => now.slice(0, depth))}
      onPick={(index) => {
        clearTimeout(waiting.current);
        take(pick(activate(levels, depth, index)));
      }}
    />
  ));
}

const entryId = (depth: number, index: number) => `oyn-menu-${depth}-${index}`;

interface LevelProps {
  menu: MenuProps;
  level: Level;
  depth: number;
  parentEntry?: string;
  onEnter: (index: number, event: ReactMouseEvent) => void;
  onPointer: (x: number) => void;
  /** Opened on the pointer's way, it would lie on the entries beside which it has no room. A click opens it there. */
  onCovering: () => void;
  onPick: (index: number) => void;
}

function MenuLevel({ menu, level, depth, parentEntry, onEnter, onPointer, onCovering, onPick }: LevelProps) {
  const box = useRef<HTMLDivElement>(null);
  const onBar = Boolean(menu.bar);
  const focus = useRowFocus(box, level.active < 0 ? undefined : entryId(depth, level.active));
  const title = depth === 0 ? menu.title : undefined;

  useLayoutEffect(() => {
    const element = box.current!;
    element.style.maxHeight = '';
    const size = element.getBoundingClientRect();
    const before = onBar && document.dir === 'rtl' ? size.width : 0;
    const place: ReturnType<typeof besideEntry> = parentEntry
      ? besideEntry(document.getElementById(parentEntry)!.getBoundingClientRect(), size)
      : insideWindow({ left: Math.round((menu.x ?? 0) - before), top: Math.round(menu.y ?? 0) }, size);
    if (place.height && level.hovered) return onCovering();
    const maxHeight = place.height ? `${place.height}px` : '';
    Object.assign(element.style, { left: `${place.left}px`, top: `${place.top}px`, maxHeight });
  }, [menu.x, menu.y, onBar, parentEntry, level.items]);

  useLayoutEffect(() => {
    const focused = document.activeElement as HTMLElement | null;
    box.current!.focus();
    return () => focused?.focus({ preventScroll: true });
  }, []);

  useEffect(() => {
    document.getElementById(entryId(depth, level.active))?.scrollIntoView?.({ block: 'nearest' });
  }, [depth, level.active]);

  return (
    <div
      ref={box}
      className="oyn-menu"
      role="menu"
      aria-label={title ?? (depth === 0 ? menu.bar?.label : undefined)}
      aria-labelledby={parentEntry}
      {...focus}
      onContextMenu={(event) => event.preventDefault()}
      onMouseMove={({ clientX }) => onPointer(clientX)}
    >
      {title && (
        <div className="oyn-menu-title" role="presentation" dir="auto">
          {title}
        </div>
      )}
      {level.items.map((item, index) =>
        item.type === 'separator' ? (
          <div key={index} className="oyn-menu-separator" role="separator" />
        ) : (
          <div
            key={index}
            id={entryId(depth, index)}
            className={`oyn-menu-item${!usable(item) ? ' is-disabled' : index === level.active ? ' is-active' : ''}`}
            role={item.type === 'checkbox' ? 'menuitemcheckbox' : 'menuitem'}
            tabIndex={-1}
            aria-checked={item.type === 'checkbox' ? Boolean(item.checked) : undefined}
            aria-disabled={!usable(item) || undefined}
            aria-haspopup={item.submenu ? 'menu' : undefined}
            onMouseEnter={(event) => onEnter(index, event)}
            onClick={() => onPick(index)}
            onMouseUp={(click) => click.button > 0 && usable(item) && menu.bar?.onOtherButton(item.id ?? '', click)}
          >
            <Entry item={item} />
          </div>
        ),
      )}
    </div>
  );
}

function Entry({ item }: { item: MenuItem }) {
  const { icon, iconDataUrl, iconId, serverUniqueId } = item;
  const [label, shortcut] = item.label!.split('\t');
  return (
    <>
      <span className="oyn-menu-icon">
        {icon && !iconDataUrl ? (
          <SpriteIcon id={icon} />
        ) : (
          <ServerIcon url={iconDataUrl} {...{ iconId, serverUniqueId }} />
        )}
      </span>
      <span className="oyn-menu-label">
        <bdi>{label}</bdi>
      </span>
      {shortcut && (
        <span className="oyn-menu-shortcut">
          <bdi>{shortcut}</bdi>
        </span>
      )}
      {item.type === 'checkbox' && (
        <span className="oyn-menu-check" aria-hidden>
          {item.checked && '✓'}
        </span>
      )}
      {item.submenu && <span aria-hidden>›</span>}
    </>
  );
}
