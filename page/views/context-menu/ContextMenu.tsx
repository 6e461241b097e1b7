import './context-menu.css';
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { create } from 'zustand';
import { answerInPage, IPC_CHANNELS, orvaneInvoke } from '../../bridge';
import type { MenuItem, MenuRequest } from '../../contract/context-menu';
import { besideEntry, insideWindow } from '../../ui/placement';
import { SpriteIcon } from '../../ui/SpriteIcon';
import { activate, type Level, levelOf, openSubmenu, pick, pressKey, type Step, usable } from './levels';

interface Shown extends MenuRequest {
  serial: number;
  answer: (id: string | null) => void;
}

const useShown = create<{ menu: Shown | null }>(() => ({ menu: null }));
let menusShown = 0;

answerInPage(IPC_CHANNELS.contextMenu.show, (request) => {
  useShown.getState().menu?.answer(null);
  return new Promise((resolve) => {
    const answer = (id: string | null) => {
      useShown.setState({ menu: null });
      resolve(id);
    };
    if (levelOf(request.items).items.length === 0) resolve(null);
    else useShown.setState({ menu: { ...request, serial: ++menusShown, answer } });
  });
});

/** Draws the menus that views ask for with "context-menu:show". */
export function ContextMenuHost() {
  const { menu } = useShown();
  return menu && <ContextMenu key={menu.serial} menu={menu} />;
}

function ContextMenu({ menu }: { menu: Shown }) {
  const [levels, setLevels] = useState(() => [levelOf(menu.items)]);
  const take = (step: Step) => (Array.isArray(step) ? setLevels(step) : menu.answer(step));

  // On the window, so that the menu has each key before a dialog beneath it.
  useLayoutEffect(() => {
    const listening = new AbortController();
    const { signal } = listening;
    const dismiss = () => menu.answer(null);
    const onKey = (event: KeyboardEvent) => {
      const step = pressKey(levels, event.key);
      if (step === undefined) return;
      event.preventDefault();
      event.stopPropagation();
      take(step);
    };
    const onPress = ({ target }: MouseEvent) => (target as Element).closest?.('.oyn-menu') || dismiss();
    window.addEventListener('keydown', onKey, { capture: true, signal });
    window.addEventListener('mousedown', onPress, { capture: true, signal });
    window.addEventListener('blur', dismiss, { signal });
    window.addEventListener('resize', dismiss, { signal });
    return () => listening.abort();
  });

  return levels.map((level, depth) => (
    <MenuLevel
      key={depth === 0 ? '' : `${depth}-${levels[depth - 1].active}`}
      menu={menu}
      level={level}
      depth={depth}
      parentEntry={depth === 0 ? undefined : entryId(depth - 1, levels[depth - 1].active)}
      onEnter={(index) => take(openSubmenu(activate(levels, depth, index)))}
      onPick={(index) => take(pick(activate(levels, depth, index)))}
    />
  ));
}

const entryId = (depth: number, index: number) => `oyn-menu-${depth}-${index}`;

interface LevelProps {
  menu: Shown;
  level: Level;
  depth: number;
  parentEntry?: string;
  onEnter: (index: number) => void;
  onPick: (index: number) => void;
}

function MenuLevel({ menu, level, depth, parentEntry, onEnter, onPick }: LevelProps) {
  const box = useRef<HTMLDivElement>(null);

  useLayoutEffect(() => {
    const element = box.current!;
    const size = element.getBoundingClientRect();
    const { left, top } = parentEntry
      ? besideEntry(document.getElementById(parentEntry)!.getBoundingClientRect(), size)
      : insideWindow({ left: Math.round(menu.x ?? 0), top: Math.round(menu.y ?? 0) }, size);
    Object.assign(element.style, { left: `${left}px`, top: `${top}px` });

    const before = document.activeElement as HTMLElement | null;
    element.focus();
    return () => before?.focus({ preventScroll: true });
  }, [menu, parentEntry]);

  useEffect(() => {
    document.getElementById(entryId(depth, level.active))?.scrollIntoView?.({ block: 'nearest' });
  }, [depth, level.active]);

  return (
    <div
      ref={box}
      className="oyn-menu"
      role="menu"
      tabIndex={-1}
      aria-labelledby={parentEntry}
      aria-activedescendant={level.active < 0 ? undefined : entryId(depth, level.active)}
      onContextMenu={(event) => event.preventDefault()}
    >
      {level.items.map((item, index) =>
        item.type === 'separator' ? (
          <div key={index} className="oyn-menu-separator" role="separator" />
        ) : (
          <div
            key={index}
            id={entryId(depth, index)}
            className={`oyn-menu-item${!usable(item) ? ' is-disabled' : index === level.active ? ' is-active' : ''}`}
            role={item.type === 'checkbox' ? 'menuitemcheckbox' : 'menuitem'}
            aria-checked={item.type === 'checkbox' ? Boolean(item.checked) : undefined}
            aria-disabled={!usable(item) || undefined}
            aria-haspopup={item.submenu ? 'menu' : undefined}
            onMouseEnter={() => onEnter(index)}
            onClick={() => onPick(index)}
          >
            <Entry item={item} />
          </div>
        ),
      )}
    </div>
  );
}

function Entry({ item }: { item: MenuItem }) {
  const [label, shortcut] = item.label!.split('\t');
  return (
    <>
      <span className="oyn-menu-icon">
        <EntryIcon item={item} />
      </span>
      <span className="oyn-menu-label">{label}</span>
      {shortcut && <span className="oyn-menu-shortcut">{shortcut}</span>}
      {item.type === 'checkbox' && (
        <span className="oyn-menu-check" aria-hidden>
          {item.checked && '✓'}
        </span>
      )}
      {item.submenu && <span aria-hidden>›</span>}
    </>
  );
}

interface ResolvedIcon {
  status?: string;
  url?: string | null;
  spriteId?: string | null;
}

function EntryIcon({ item: { icon, iconDataUrl, iconId = 0, serverUniqueId } }: { item: MenuItem }) {
  const [resolved, setResolved] = useState<ResolvedIcon>({});
  useEffect(() => {
    if (icon || iconDataUrl || iconId <= 0) return;
    orvaneInvoke(IPC_CHANNELS.icons.resolve, { iconId, serverUniqueId } as never).then(
      (answer) => (answer as ResolvedIcon | null)?.status === 'loaded' && setResolved(answer as ResolvedIcon),
      () => {},
    );
  }, [icon, iconDataUrl, iconId, serverUniqueId]);

  const sprite = iconDataUrl ? undefined : (icon ?? resolved.spriteId);
  const picture = iconDataUrl ?? resolved.url;
  return sprite ? <SpriteIcon id={sprite} /> : picture && <img src={picture} alt="" />;
}
