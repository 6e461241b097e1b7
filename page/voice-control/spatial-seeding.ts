import { orvaneFollow, orvaneInvoke } from '../bridge';
import type { SpatialState } from '../contract';
import { clientIdOf, clientNodes, hasFlag, nicknameOf } from '../services/tree/nodes';
import { mainStore, useMainStore } from '../store';

/** While spatial audio is on, the engine is told who is there, so that everybody gets a place. */
export function startSpatialSeeding(): (() => void)[] {
  let active = false;
  let sent = '';

  function seed(): void {
    const { tree, treeFromCache, activeConnectionId } = mainStore();
    if (!active || treeFromCache || tree.length === 0) return;
    const clients = clientNodes(tree)
      .filter((node) => !hasFlag(node, 'self') && clientIdOf(node))
      .map((node) => ({ clientId: clientIdOf(node)!, nickname: nicknameOf(node) }))
      .sort((a, b) => a.clientId - b.clientId);
    const signature = JSON.stringify([activeConnectionId, clients]);
    if (signature === sent) return;
    sent = signature;
    orvaneInvoke('voice:set-spatial-state', { seed: true, prune: true, clients }).catch(() => {});
  }

  function follow(state: SpatialState | null): void {
    active = Boolean(state?.enabled && !state.pluginLocked);
    if (!active) sent = '';
    seed();
  }

  return [
    orvaneFollow('voice:on-spatial-changed', ['voice:get-spatial-state'], follow),
    useMainStore.subscribe((now, before) => now.tree !== before.tree && seed()),
    () => follow(null),
  ];
}
