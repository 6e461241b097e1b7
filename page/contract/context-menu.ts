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
  /** Whom or what it is about. It covers the row. */
  title?: string;
  items: MenuItem[];
  x?: number;
  y?: number;
  /** Closes it. */
  signal?: AbortSignal;
  /** Called once it is open, with what shows other items in it. */
  follow?(show: (items: MenuItem[]) => void): void;
}

declare module './calls' {
  interface Commands {
    'context-menu:show': { payload: MenuRequest; answer: string | null };
  }
}
