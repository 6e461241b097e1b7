import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { orvaneInvoke, orvaneOn } from '../../bridge';
import type { Payload, SpatialClient, SpatialState, TreeNode } from '../../contract';
import { orderedSender } from '../../lib/ordered-sender';
import { clientIdOf, clientNodes, hasFlag, nicknameOf } from '../../services/tree/nodes';
import { placeOfPose } from './room';

type Request = Payload<'voice:set-spatial-state'>;

const NOBODY: SpatialState = { enabled: false, pluginLocked: false, clients: [] };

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

  const others = useMemo(() => clientNodes(tree).filter((node) => !hasFlag(node, 'self') && clientIdOf(node)), [tree]);
  const signature = others.map((node) => `${node.id} ${nicknameOf(node)}`).join('\n');
  useEffect(() => {
    let current = true;
    void (async () => {
      const known = await orvaneInvoke('voice:get-spatial-state').catch(() => null);
      if (!known || !current) return;
      if (unanswered.current === 0) setState(known);
      const missing = others.filter((node) => !known.clients.some(({ clientId }) => clientId === clientIdOf(node)));
      if (missing.length === 0 || known.pluginLocked) return;
      // Places are remembered by nickname, which the tree shows with groups and messages around it.
      const clients = missing.map((node) => {
        return { clientId: clientIdOf(node)!, nickname: nicknameOf(node), uiX: 0, uiZ: 0 };
      });
      await counted(send({ seed: true, clients }));
    })();
    return () => {
      current = false;
    };
    // The signature stands for the others: a tree comes anew with every change of anything in it. A plugin that lets go
    // of the room leaves it empty.
  }, [signature, state.pluginLocked, send, counted]);

  const names = new Map(others.map((node) => [clientIdOf(node)!, nicknameOf(node)]));
  const clients = state.clients
    .filter(({ clientId }) => names.size === 0 || names.has(clientId))
    .map((client) => ({
      ...client,
      ...placeOfPose(client, state.listener),
      nickname: client.nickname || names.get(client.clientId) || `${client.clientId}`,
    }));

  function move(client: Pick<SpatialClient, 'clientId' | 'uiX' | 'uiZ'>) {
    const moved = state.clients.map((old) => (old.clientId === client.clientId ? { ...old, ...client } : old));
    setState({ ...state, clients: moved });
    void counted(sendMove({ clients: [client] }));
  }

  return { ...state, clients, send: (request: Request) => counted(send(request)), move };
}
