import { orvaneInvoke } from '../bridge';
import type { MenuItem, MenuRequest } from '../contract/context-menu';

export const separator: MenuItem = { type: 'separator' };

/** `icon` is a sprite's name without "client-". */
export function entry(id: string, label: string, icon?: string, more?: MenuItem): MenuItem {
  return { id, label, icon: icon ? `client-${icon}` : undefined, ...more };
}

export const checkbox = (id: string, label: string, checked: boolean, icon?: string): MenuItem =>
  entry(id, label, icon, { type: 'checkbox', checked });

export const only = (condition: unknown, ...items: MenuItem[]): MenuItem[] => (condition ? items : []);

/** The id of the chosen entry, or null. The signal closes the menu when what it is about is gone. */
export function showMenu(
  items: MenuItem[],
  x: number,
  y: number,
  signal: AbortSignal,
  more?: Pick<MenuRequest, 'title' | 'follow'>,
): Promise<string | null> {
  return orvaneInvoke('context-menu:show', { items, x, y, signal, ...more });
}
