import type { ComponentType } from 'react';

/** What the search can find on a page, as catalog keys. */
export interface Entry {
  label: string;
  hint?: string;
  group?: string;
}

export interface Page {
  /** Its texts are "settings.nav.ID", "settings.page.ID.title" and "settings.page.ID.description". */
  id: string;
  /** A path on a grid of 20 units. */
  icon: string;
  entries: Entry[];
  View: ComponentType;
}

export const settingKey = (name: string) => `orvane.settings.${name}`;

/** The entries of one group, its heading first. A row is a label, or a label and its hint. */
export function entriesOf(area: string, group: string, ...rows: (string | [string, string])[]): Entry[] {
  const key = (name: string) => `settings.${area}.${name}`;
  return [
    { label: key(group) },
    ...rows.map((row) => {
      const [label, hint] = [row].flat();
      return { label: key(label), hint: hint && key(hint), group: key(group) };
    }),
  ];
}

/** "Strength: {value}%" is shown and searched as "Strength". */
export function plainLabel(text: string): string {
  return text
    .replace(/\s*\{\w+\}%?\s*/g, ' ')
    .replace(/[:\s]+$/, '')
    .trim();
}
