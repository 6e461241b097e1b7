import { useMemo, useState } from 'react';
import { errorText } from '../../bridge/errors';
import type { AssignedPermission, PermissionSubject } from '../../contract';
import { useConnectionLoader } from '../../window/use-loader';
import { type Change, changed, commandFor } from './values';

const NOTHING: AssignedPermission[] = [];

/** The subject's permissions. A change shows at once; when the server refuses it, its own values come back. */
export function usePermissions(subject: PermissionSubject | undefined, onError: (text: string) => void) {
  const key = JSON.stringify(subject);
  const loaded = useConnectionLoader(
    (call) => (subject ? call('permissions:list-values', subject) : Promise.resolve(NOTHING)),
    [key],
    { emptiesOnFailure: true },
  );
  const { data = NOTHING, reload, connection } = loaded;
  // On top of what was loaded, and gone with it.
  const [edits, setEdits] = useState<{ of: AssignedPermission[]; entries: Map<string, AssignedPermission> }>();
  const [applying, setApplying] = useState<ReadonlySet<string>>(new Set());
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

  async function apply(change: Change): Promise<boolean> {
    if (!subject) return false;
    const entry = values.get(change.name);
    const { channel, payload } = commandFor(subject, entry, change);
    mark(change, true);
    onError('');
    setEdits((old) => {
      const entries = new Map(old?.of === data ? old.entries : values);
      const next = changed(entries.get(change.name), change);
      if (next) entries.set(change.name, next);
      else entries.delete(change.name);
      return { of: data, entries };
    });
    try {
      await connection.call(channel, payload as never);
      // Without its value or its grant, only the server knows whether the rest is still there. And what was being loaded
      // meanwhile may lack the change.
      if ((change.value === null && entry?.granted !== undefined) || loaded.loading) await reload();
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
