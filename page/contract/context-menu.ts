export interface MenuItem {
  /** What the menu answers when the item is picked. */
  id?: string;
  /** What follows a tab is the shortcut. */
  label?: string;
  type?: 'separator' | 'checkbox';
  enabled?: boolean;
  checked?: boolean;
  icon?: string;
  iconDataUrl?: string;
  iconId?: number;
  serverUniqueId?: string;
  submenu?: MenuItem[];
}

export interface MenuRequest {
  items: MenuItem[];
  x?: number;
  y?: number;
}

declare module './calls' {
  interface Commands {
    'context-menu:show': { payload: MenuRequest; answer: string | null };
  }
}
