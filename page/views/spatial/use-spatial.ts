import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { orvaneInvoke, orvaneOn } from '../../bridge';
import type { Payload, SpatialClient, SpatialState, TreeNode } from '../../contract';
import { orderedSender } from '../../lib/ordered-sender';
import { clientIdOf, clientNodes, hasFlag, nicknameOf } from '../../services/tree/nodes';
import { placeOfPose } from './room';

type Request = Payload<'voice:set-spatial-state'>;

const NOBODY: SpatialState = { enabled: false, pluginLocked: false, clients: [] };

/**
 * The others' names by number. It is the same map until somebody comes, goes or is renamed: a tree comes anew with every
 * change of anything in it, on a large server ten times a second.
 */
function useNames(tree: TreeNode[]): Map<number, string> {
  const kept = useRef(new Map<number, string>());
  return useMemo(() => {
    const others = clientNodes(tree).filter((node) => !hasFlag(node, 'self') && clientIdOf(node));
    const names = new Map(others.map((node) => [clientIdOf(node)!, nicknameOf(node)]));
    const isSame = names.size === kept.current.size && [...names].every(([id, name]) => kept.current.get(id) === name);
    if (!isSame) kept.current = names;
    return kept.current;
  }, [tree]);
}

/** Where everybody is. A client who is dragged follows the pointer, not the answers that come behind it. */
export function useSpatial(tree: TreeNode[]) {
  const [state, setState] = useState(NOBODY);
  /** Requests that are under way, and moves that wait for their turn. What comes before their answers is outdated. */
  const unanswered = useRef(0);

  const counted = useCallback(async (asked: Promise<unknown>) => {
    unanswered.current++;
    await asked.finally(() => unanswered.current--);
  }, []);
  const send = useCallback(async (request: Request) => {
    const answer = await orvaneInvoke('voice:set-spatial-state', request).catch(() => null);
    if (answer && unanswered.current <= 1) setState(answer);
  }, []);
  const sendMove = useMemo(() => orderedSender((request: Request) => send(request)), [send]);

  useEffect(() => orvaneOn('voice:on-spatial-changed', (changed) => unanswered.current === 0 && setState(changed)), []);

  const names = useNames(tree);
  useEffect(() => {
    let current = true;
    void (async () => {
      const known = await orvaneInvoke('voice:get-spatial-state').catch(() => null);
      if (!known || !current) return;
      if (unanswered.current === 0) setState(known);
      const placed = new Set(known.clients.map(({ clientId }) => clientId));
      const missing = [...names].filter(([clientId]) => !placed.has(clientId));
      if (missing.length === 0 || known.pluginLocked) return;
      // Places are remembered by nickname, which the tree shows with groups and messages around it.
      const clients = missing.map(([clientId, nickname]) => ({ clientId, nickname, uiX: 0, uiZ: 0 }));
      await counted(send({ seed: true, clients }));
    })();
    return () => {
      current = false;
    };
    // A plugin that lets go of the room leaves it empty.
  }, [names, state.pluginLocked, send, counted]);

  const clients = useMemo(
    () =>
      state.clients
        .filter(({ clientId }) => names.size === 0 || names.has(clientId))
        .map((client) => ({
          ...client,
          ...placeOfPose(client, state.listener),
          nickname: client.nickname || names.get(client.clientId) || `${client.clientId}`,
        })),
    [state, names],
  );

  const move = useCallback(
    (client: Pick<SpatialClient, 'clientId' | 'uiX' | 'uiZ'>) => {
      const moved = (old: SpatialClient) => (old.clientId === client.clientId ? { ...old, ...client } : old);
      setState((before) => ({ ...before, clients: before.clients.map(moved) }));
      void counted(sendMove({ clients: [client] }));
    },
    [counted, sendMove],
  );

  return { ...state, clients, send: (request: Request) => counted(send(request)), move };
}
