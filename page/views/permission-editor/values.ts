// The permissions of one subject: how they are laid out, and what a change makes of them.
import type { AssignedPermission, PermissionChapter, PermissionInfo, PermissionSubject } from '../../contract';
import { wholeNumberIn } from '../../lib/numbers';

export const isSwitch = (name: string) => name.startsWith('b_');

export type Line =
  | { chapter: PermissionChapter; depth: number; assigned: number; count: number }
  | { chapter?: undefined; permission: PermissionInfo; depth: number };

const countIn = ({ permissions, children }: PermissionChapter, shown: ReadonlySet<string>): number =>
  children.reduce((sum, part) => sum + countIn(part, shown), permissions.filter(({ name }) => shown.has(name)).length);

/** The chapters that have something to show, each with its permissions and parts below it unless it is folded. */
export function linesOf(
  chapters: readonly PermissionChapter[],
  shown: ReadonlySet<string>,
  assigned: ReadonlyMap<string, AssignedPermission>,
  folded: ReadonlySet<string>,
  depth = 0,
): Line[] {
  return chapters.flatMap((chapter): Line[] => {
    const count = countIn(chapter, shown);
    if (count === 0) return [];
    const own = chapter.permissions.filter(({ name }) => shown.has(name));
    const head = { chapter, depth, count, assigned: own.filter(({ name }) => assigned.has(name)).length };
    if (folded.has(chapter.id)) return [head];
    const permissions = own.map((permission) => ({ permission, depth: depth + 1 }));
    return [head, ...permissions, ...linesOf(chapter.children, shown, assigned, folded, depth + 1)];
  });
}

export interface Change {
  name: string;
  mode: 'value' | 'grant';
  /** Null takes it away; left out, it stays as it is. */
  value?: number | null;
  negated?: boolean;
  skip?: boolean;
}

/** The permission as it is after the change; nothing when nothing of it is left. */
export function changed(entry: AssignedPermission | undefined, change: Change): AssignedPermission | undefined {
  const { name, mode, value } = change;
  const { granted, ...rest } = entry ?? { name, value: 0, negated: false, skip: false, granted: undefined };
  const withGrant = (power: number | undefined) => (power === undefined ? {} : { granted: power });
  if (mode === 'grant') return entry || value !== null ? { ...rest, ...withGrant(value ?? undefined) } : undefined;
  if (value === null)
    return granted === undefined ? undefined : { name, value: 0, negated: false, skip: false, granted };
  return {
    name,
    value: value ?? rest.value,
    negated: change.negated ?? rest.negated,
    skip: change.skip ?? rest.skip,
    ...withGrant(granted),
  };
}

/** What to send for it. */
export function commandFor(subject: PermissionSubject, entry: AssignedPermission | undefined, change: Change) {
  const { name, mode } = change;
  if (change.value === null) return { channel: 'permissions:remove-value', payload: { subject, name, mode } } as const;
  const { value, negated, skip, granted = 0 } = changed(entry, change)!;
  const payload =
    mode === 'grant' ? { subject, name, mode, value: granted } : { subject, name, mode, value, negated, skip };
  return { channel: 'permissions:set-value', payload } as const;
}

/** What was typed as a value: null for an emptied field, nothing for what is no number or none that servers can keep. */
export function typedValue(text: string): number | null | undefined {
  if (!text.trim()) return null;
  const value = wholeNumberIn(text);
  return value !== undefined && Math.abs(value) < 2 ** 32 ? value : undefined;
}
