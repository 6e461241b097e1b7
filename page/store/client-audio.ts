// How each client is played here. The engine knows client ids, which pass to others; what is stored goes by unique id.
import { orvaneInvoke } from '../bridge';
import type { Person, TreeNode } from '../contract';
import { serverKeyOf } from '../lib/address';
import {
  type ClientAudio,
  DEFAULT_CLIENT_AUDIO,
  getClientAudio,
  loadClientAudio,
  normalizeClientAudio,
  sameClientAudio,
  saveClientAudio,
} from '../services/audio/client-audio';
import { contactBook, findContact, touchLastSeen } from '../services/contacts/contacts';
import * as nodes from '../services/tree/nodes';
import { hasRoute } from '../window/windows';
import { get, set } from './access';
import { showRequest } from './dialogs';

type Entry = ClientAudio & { uid?: string };

export const clientAudioSlice = {
  /** By client id. */
  clientAudio: {} as Record<string, Entry | undefined>,
  volumeDialogTarget: null as (Person & { nickname: string }) | null,

  setClientLocalAudio,
  openVolumeDialog: (volumeDialogTarget: Person & { nickname: string }): void => showRequest({ volumeDialogTarget }),
  clearVolumeDialog: (): void => set({ volumeDialogTarget: null }),
  applyContactLocalMute(uniqueId: string, muted: boolean): void {
    const node = nodes.findClientByUniqueId(get().tree, uniqueId);
    if (node) setClientLocalAudio(nodes.clientIdOf(node) ?? 0, { muted }, uniqueId);
    muteInBackground(uniqueId, muted);
  },
};

/** Nobody sets the volume of those who have left. */
export function closeVolumeOfGone(): void {
  const { tree, volumeDialogTarget } = get();
  if (volumeDialogTarget && !nodes.findPerson(tree, volumeDialogTarget)) set({ volumeDialogTarget: null });
}

/** What the engine was told, by connection and client id. It keeps that when a client leaves. */
const inEngine = new Map<string, Entry>();
const engineKey = (clientId: number, connectionId = get().activeConnectionId) => `${connectionId}/${clientId}`;

/** Whether the engine plays that person so by now. What it was told of the number's last owner doesn't hold for them. */
function isInEngine(key: string, uid: string | undefined, wanted: ClientAudio): boolean {
  const held = inEngine.get(key);
  return (held?.uid ?? uid) === uid && sameClientAudio(wanted, held ?? DEFAULT_CLIENT_AUDIO);
}

function tellEngine(clientId: number, { uid, ...audio }: Entry): void {
  inEngine.set(engineKey(clientId), { ...audio, uid });
  const { serverInfo, activeConnectionId } = get();
  const place = { serverKey: serverKeyOf(serverInfo) || undefined, connectionId: activeConnectionId ?? undefined };
  orvaneInvoke('voice:set-client-local-audio', { clientId, ...audio, uniqueId: uid, ...place }).catch(() => {});
}

/** What the main window last saw of each connection, also of the active one. */
const seen = new Map<string, { tree: TreeNode[]; serverUid?: string | null }>();

export function noteSeen(connectionId: string | null, news: { tree?: TreeNode[]; serverUid?: string | null }): void {
  if (connectionId) seen.set(connectionId, { tree: [], ...seen.get(connectionId), ...news });
}

export function forgetClosed(connections: { id: string }[]): void {
  for (const id of seen.keys()) if (!connections.some((connection) => connection.id === id)) seen.delete(id);
}

/** The engine mixes all connections, so what is stored for somebody also holds on those in the background. */
export function applyInBackground(connectionId: string, news: { tree?: TreeNode[]; serverUid?: string | null }): void {
  const before = seen.get(connectionId)?.tree ?? [];
  noteSeen(connectionId, news);
  const { tree, serverUid } = seen.get(connectionId)!;
  const [stored, book] = [loadClientAudio(serverUid), contactBook()];
  if (!serverUid || stored.size + book.size + inEngine.size === 0) return;
  for (const node of nodes.clientNodes(tree)) {
    const [clientId, uniqueId] = [nodes.clientIdOf(node), nodes.uniqueIdOf(node)];
    if (!clientId || !uniqueId || nodes.hasFlag(node, 'self')) continue;
    let wanted = stored.get(uniqueId) ?? DEFAULT_CLIENT_AUDIO;
    const isNew = nodes.uniqueIdOf(nodes.findNode(before, node.id)) !== uniqueId;
    const contact = isNew && findContact(uniqueId, book);
    if (contact) touchLastSeen([{ uniqueId, nickname: nodes.nicknameOf(node) }], tree[0].name);
    if (contact && contact.ignore.mute && !wanted.muted) {
      wanted = { ...wanted, muted: true };
      saveClientAudio(serverUid, uniqueId, wanted);
    }
    const key = engineKey(clientId, connectionId);
    if (isInEngine(key, uniqueId, wanted)) continue;
    inEngine.set(key, { ...wanted, uid: uniqueId });
    orvaneInvoke('voice:set-client-local-audio', { clientId, ...wanted, uniqueId, connectionId }).catch(() => {});
  }
}

function muteInBackground(uniqueId: string, muted: boolean): void {
  for (const [connectionId, { tree, serverUid }] of seen) {
    if (connectionId === get().activeConnectionId || !nodes.findClientByUniqueId(tree, uniqueId)) continue;
    const stored = getClientAudio(serverUid, uniqueId) ?? DEFAULT_CLIENT_AUDIO;
    saveClientAudio(serverUid, uniqueId, { ...stored, muted });
    applyInBackground(connectionId, {});
  }
}

/** With the unique id it holds for that person alone, whoever has got the number meanwhile. */
export function setClientLocalAudio(id: number, patch: Partial<ClientAudio>, uniqueId?: string | null): void {
  const { clientAudio, tree, serverInfo } = get();
  const node = uniqueId ? nodes.findPerson(tree, { clientId: id, clientUniqueId: uniqueId }) : undefined;
  const clientId = nodes.positiveInteger(node ? nodes.clientIdOf(node) : id);
  const isAnothers = uniqueId && !node && nodes.findClient(tree, id) !== undefined;
  if (!clientId || isAnothers) return;
  const uid = uniqueId || nodes.uniqueIdOf(nodes.findClient(tree, clientId)) || clientAudio[clientId]?.uid;
  const entry = { ...normalizeClientAudio({ ...clientAudio[clientId], ...patch }), ...(uid && { uid }) };
  set({ clientAudio: { ...clientAudio, [clientId]: entry } });
  tellEngine(clientId, entry);
  if (uid) saveClientAudio(serverInfo?.uniqueId, uid, entry);
}

/** `anew` lets what is stored win over the entries: the server became known, or another window wrote. */
export function recomputeClientAudio({ anew = false } = {}): void {
  const { clientAudio: old, tree, treeFromCache, serverInfo } = get();
  if (treeFromCache) return;
  const stored = loadClientAudio(serverInfo?.uniqueId);
  if (stored.size + inEngine.size + Object.keys(old).length === 0) return;
  const clientAudio: typeof old = {};
  for (const node of nodes.clientNodes(tree)) {
    const clientId = nodes.clientIdOf(node);
    if (!clientId) continue;
    const uid = nodes.uniqueIdOf(node);
    const entry = entryFor(uid, anew && uid ? undefined : old[clientId], stored);
    if (entry) clientAudio[clientId] = entry;
    const wanted = entry ?? DEFAULT_CLIENT_AUDIO;
    if (!isInEngine(engineKey(clientId), uid, wanted) && !hasRoute()) tellEngine(clientId, { ...wanted, uid });
  }
  if (JSON.stringify(clientAudio) !== JSON.stringify(old)) set({ clientAudio });
}

function entryFor(
  uid: string | undefined,
  old: Entry | undefined,
  stored: Map<string, ClientAudio>,
): Entry | undefined {
  if (!uid) return old;
  if (old && (old.uid ?? uid) === uid) return old.uid ? old : { ...old, uid };
  return stored.has(uid) ? { ...stored.get(uid)!, uid } : undefined;
}
