import { useEffect, useMemo, useRef, useState } from 'react';
import { databaseIdIn } from '../../services/permissions/database-id';
import { channelLabel, channelNodes, channelNumberOf, pathTo } from '../../services/tree/nodes';
import { GROUP_IN_MAKING } from '../../store/told';
import { hasModal } from '../../ui/Modal';
import { isInTextField } from '../../voice-control/writing';
import { useConnectionEvent, useTree } from '../../window/connection';
import { useOpening } from '../../window/route';
import { onTold } from '../../window/tell';
import { useAction } from '../../window/use-action';
import { useConnectionLoader } from '../../window/use-loader';
import { type EditorTab, groupTargetOf, hasChannel, hasClient, openedOn, type Selection, subjectOf } from './subjects';
import { useOnFocus } from '../../window/use-window';

function useChannels() {
  const tree = useTree();
  return useMemo(
    () =>
      channelNodes(tree).flatMap((node) => {
        const id = channelNumberOf(node.id);
        const depth = pathTo(tree, node.id).filter(({ type }) => type === 'channel').length - 1;
        return id ? [{ id, name: channelLabel(node), depth }] : [];
      }),
    [tree],
  );
}

/** Whose permissions the editor shows: those that it was opened on, then what the user chooses. */
export function useSubject() {
  const opening = useOpening();
  const [opened] = useState(() => openedOn(opening.query));
  const [tab, setTab] = useState<EditorTab>(opened.tab);
  const [selection, setSelection] = useState<Selection>(opened.selection);
  const [showsMembers, setShowsMembers] = useState(false);
  const { busy, error, setError, run } = useAction();

  const target = groupTargetOf(tab);
  const groups = useConnectionLoader(
    (call) => (target ? call('permissions:list-groups', { target, live: true }) : Promise.resolve([])),
    [target],
  );
  const { call, connected } = groups.connection;
  const channels = useChannels();

  // At first the first one is shown. It stays when another one gets its place or when it is gone: whoever is about to
  // change something would change it there.
  const groupId = target && groups.data && (selection.groupId ?? groups.data[0]?.id);
  const channelId = hasChannel(tab) ? (selection.channelId ?? channels[0]?.id) : undefined;
  useEffect(() => {
    if (groupId || channelId) setSelection((old) => ({ ...old, groupId, channelId }));
  }, [groupId, channelId]);
  const subject = subjectOf(tab, { ...selection, groupId, channelId });
  const group = groups.data?.find(({ id }) => id === groupId);
  const channel = channels.find(({ id }) => id === channelId);
  const isGone = Boolean((groupId && !group) || (channelId && channels.length > 0 && !channel));

  function choose(next: EditorTab) {
    setTab(next);
    setSelection({});
    setError('');
    setShowsMembers(false);
  }

  async function loadClient(ids: { clientDatabaseId?: number; clientId?: number }) {
    await run(async () => {
      const { clientDatabaseId, clientId } = ids;
      const id = clientDatabaseId ?? databaseIdIn(await call('permissions:resolve-client-database-id', { clientId }));
      setSelection((old) => ({ ...old, clientDatabaseId: id }));
    });
  }

  // Opened again on the same one, the editor shows it again, wherever the user has gone since. For another one it is
  // made anew.
  const [wanted, setWanted] = useState(opened.clientId);
  useEffect(() => {
    if (opened.tab !== tab) choose(opened.tab);
    if (Object.values(opened.selection).some(Boolean)) setSelection(opened.selection);
    setWanted(opened.clientId);
  }, [opening]);

  // Asked once: after a lost connection the client's id may be somebody else's.
  useEffect(() => {
    if (!connected || !wanted) return;
    setWanted(undefined);
    void loadClient({ clientId: wanted });
  }, [connected, wanted]);

  // The editor turns to a new group at once. Whoever went on here till then would change the rights of that one.
  const [madeOn, setMadeOn] = useState<string | null>(null);
  useEffect(() => onTold(GROUP_IN_MAKING, setMadeOn), []);
  const isClosed = madeOn !== null && madeOn === groups.connection.id;

  /** The group that was shown when its user went to name one, or to make a new one. */
  const left = useRef<number>();
  const noteLeft = () => void (left.current = groupId);

  useOnFocus(groups.reload);
  useConnectionEvent('permissions:on-groups-changed', ({ target: changed, reason, groupId: id }) => {
    if (changed !== target) return;
    // What is typed or asked at the moment is about the group that is shown.
    const isInUse = isInTextField() || hasModal();
    if (id && ['create', 'copy', 'rename'].includes(reason) && !isInUse)
      setSelection((old) => (old.groupId === (left.current ?? old.groupId) ? { ...old, groupId: id } : old));
    void groups.reload();
  });

  const awaitsClient = !subject && hasClient(tab) && (busy || wanted !== undefined);
  return {
    ...{ tab, choose, target, groups, channels, group, channel, groupId, channelId, subject, isGone, awaitsClient },
    ...{ selection, setSelection, noteLeft, loadClient, showsMembers, setShowsMembers, error, setError, run, isClosed },
    busy: busy || isClosed,
  };
}

export type Subject = ReturnType<typeof useSubject>;
