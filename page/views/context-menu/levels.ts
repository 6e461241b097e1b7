import type { MenuItem } from '../../contract/context-menu';
import { keysOutAndIn } from '../../ui/keys';

/** A menu, or one of its open submenus. */
export interface Level {
  items: MenuItem[];
  /** -1 while no item is active. */
  active: number;
  /** Opened by the pointer in passing, so it must not cover the entries that are still ahead. */
  hovered?: boolean;
}

/** The levels that are open afterwards, or the menu's answer. */
export type Step = Level[] | string | null;

export const usable = (item?: MenuItem): item is MenuItem =>
  item !== undefined && item.type !== 'separator' && item.enabled !== false;

/** Without items that have no label, and without separators that separate nothing. */
export function levelOf(given: MenuItem[] = []): Level {
  const items: MenuItem[] = [];
  for (const item of given) {
    const kept = item.type === 'separator' ? items.length > 0 && items.at(-1)!.type !== 'separator' : item.label;
    if (kept) items.push(item);
  }
  if (items.at(-1)?.type === 'separator') items.pop();
  return { items, active: -1 };
}

/** With other items: what was open and active stays so, as far as it is still there. */
export function renewed(levels: Level[], given: MenuItem[]): Level[] {
  const now: Level[] = [];
  let items: MenuItem[] | undefined = given;
  for (const { items: before, active, hovered } of levels) {
    if (!items) break;
    const level: Level = { ...levelOf(items), hovered };
    const nameOf = (item?: MenuItem) => item && (item.id ?? item.label);
    level.active = active < 0 ? -1 : level.items.findIndex((item) => nameOf(item) === nameOf(before[active]));
    now.push(level);
    items = level.items[level.active]?.submenu;
  }
  return now;
}

/** Closes all deeper levels. */
export function activate(levels: Level[], depth: number, active: number): Level[] {
  return [...levels.slice(0, depth), { ...levels[depth], active }];
}

function activeItem(levels: Level[]): MenuItem | undefined {
  const { items, active } = levels.at(-1)!;
  return usable(items[active]) ? items[active] : undefined;
}

export function openSubmenu(levels: Level[], hovered = false): Level[] {
  const submenu = levelOf(activeItem(levels)?.submenu);
  return submenu.items.length > 0 ? [...levels, { ...submenu, hovered }] : levels;
}

export function pick(levels: Level[]): Step {
  const item = activeItem(levels);
  return !item || item.submenu ? openSubmenu(levels) : (item.id ?? null);
}

/** Down, or up; from where nothing is active, to the first entry on this way. */
function move(levels: Level[], by: 1 | -1, from = levels.at(-1)!.active): Level[] {
  const stops = levels.at(-1)!.items.flatMap((item, index) => (usable(item) ? [index] : []));
  if (by < 0) stops.reverse();
  return activate(levels, levels.length - 1, stops[(stops.indexOf(from) + 1) % stops.length] ?? -1);
}

/** Undefined for a key that menus don't know. */
export function pressKey(levels: Level[], key: string): Step | undefined {
  const outer = levels.length > 1 ? levels.slice(0, -1) : null;
  const [out, into] = keysOutAndIn();
  switch (key) {
    case 'Escape':
      return outer;
    // These would take the focus elsewhere and leave the menu standing.
    case 'Tab':
    case 'F10':
      return null;
    case out:
      return outer ?? levels;
    case into:
      return openSubmenu(levels);
    case 'ArrowDown':
      return move(levels, 1);
    case 'ArrowUp':
      return move(levels, -1);
    case 'Home':
      return move(levels, 1, -1);
    case 'End':
      return move(levels, -1, -1);
    case 'Enter':
    case ' ':
      return pick(levels);
  }
}
