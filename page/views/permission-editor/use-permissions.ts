import { useMemo, useRef, useState } from 'react';
import { errorText } from '../../bridge/errors';
import type { AssignedPermission, PermissionSubject } from '../../contract';
import { useI18n } from '../../i18n';
import { useConnectionLoader } from '../../window/use-loader';
import { useOnFocus, useSavedOnClose } from '../../window/use-window';
import { type Change, changed, commandFor } from './values';

const NOTHING: AssignedPermission[] = [];
const FIELDS = ['value', 'negated', 'skip', 'granted'] as const;

/** The subject's permissions. A change shows at once; when the server refuses it, its own values come back. */
export function usePermissions(subject: PermissionSubject | undefined, onError: (text: string) => void) {
  const { t } = useI18n();
  const savedOnClose = useSavedOnClose();
  const key = JSON.stringify(subject);
  const loaded = useConnectionLoader(
    (call) => (subject ? call('permissions:list-values', subject) : Promise.resolve(NOTHING)),
    [key],
    { emptiesOnFailure: true },
  );
  const { data = NOTHING, reload, connection } = loaded;
  useOnFocus(reload);
  // On top of what was loaded, and gone with it.
  const [edits, setEdits] = useState<{ of: AssignedPermission[]; entries: Map<string, AssignedPermission> }>();
  const [applying, setApplying] = useState<ReadonlySet<string>>(new Set());
  /** The newest change of each permission: the next one builds on what it has left there. */
  const newest = useRef(new Map<string, Promise<unknown>>());
  const values = useMemo(
    () => (edits?.of === data ? edits.entries : new Map(data.map((entry) => [entry.name, entry]))),
    [edits, data],
  );

  function mark(change: Change, isUnderWay: boolean): void {
    setApplying((old) => {
      const next = new Set(old);
      if (isUnderWay) next.add(`${change.mode}:${change.name}`);
      else next.delete(`${change.mode}:${change.name}`);
      return next;
    });
  }

  /** Answers what the permission was before. */
  async function send(change: Change, of: PermissionSubject): Promise<AssignedPermission | undefined> {
    // A value goes out with its flags, and a flag with its value: what the user leaves as it is may be another
    // administrator's by now.
    const carries = change.mode === 'value' && change.value !== null;
    const now = carries ? await connection.call('permissions:list-values', of) : [];
    const entry = carries ? now.find(({ name }) => name === change.name) : values.get(change.name);
    // A flag sets nothing that another administrator has taken away.
    if (change.value === undefined && !entry) throw new Error(t('permissions.goneMeanwhile', { name: change.name }));
    const { channel, payload } = commandFor(of, entry, change);
    await connection.call(channel, payload as never);
    return entry;
  }

  async function apply(change: Change): Promise<boolean> {
    if (!subject) return false;
    const entry = values.get(change.name);
    mark(change, true);
    onError('');
    setEdits((old) => {
      const entries = new Map(old?.of === data ? old.entries : values);
      const next = changed(entries.get(change.name), change);
      if (next) entries.set(change.name, next);
      else entries.delete(change.name);
      return { of: data, entries };
    });
    const before = newest.current.get(change.name) ?? Promise.resolve();
    const sent = savedOnClose(before.catch(() => {}).then(() => send(change, subject)));
    newest.current.set(change.name, sent);
    try {
      const replaced = await sent;
      const isAsShown = FIELDS.every((field) => replaced?.[field] === entry?.[field]);
      // Without its value or its grant, only the server knows whether the rest is still there. And what was being loaded
      // meanwhile may lack the change.
      if ((change.value === null && entry?.granted !== undefined) || loaded.loading || !isAsShown) await reload();
      return true;
    } catch (failure) {
      onError(errorText(failure));
      await reload();
      return false;
    } finally {
      mark(change, false);
    }
  }

  // While they are loaded anew, the old ones stay in use: whoever goes on with Tab would lose the field.
  return { ...loaded, loading: loaded.loading && !loaded.data, values, applying, apply };
}
