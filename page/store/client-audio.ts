// How each client is played here. The engine knows client ids, which pass to others; what is stored goes by unique id.
import { orvaneInvoke } from '../bridge';
import { serverKeyOf } from '../lib/address';
import {
  type ClientAudio,
  DEFAULT_CLIENT_AUDIO,
  loadClientAudio,
  normalizeClientAudio,
  sameClientAudio,
  saveClientAudio,
} from '../services/audio/client-audio';
import {
  clientIdOf,
  clientNodes,
  findClient,
  findClientByUniqueId,
  positiveInteger,
  uniqueIdOf,
} from '../services/tree/nodes';
import { hasRoute } from '../window/windows';
import { get, set } from './access';

type Entry = ClientAudio & { uid?: string };

export const clientAudioSlice = {
  /** By client id. */
  clientAudio: {} as Record<string, Entry | undefined>,
  volumeDialogTarget: null as { clientId: number; nickname: string; uniqueId?: string } | null,

  setClientLocalAudio,
  openVolumeDialog: (volumeDialogTarget: { clientId: number; nickname: string; uniqueId?: string }): void =>
    set({ volumeDialogTarget }),
  clearVolumeDialog: (): void => set({ volumeDialogTarget: null }),
  applyContactLocalMute(uniqueId: string, muted: boolean): void {
    const node = findClientByUniqueId(get().tree, uniqueId);
    if (node) setClientLocalAudio(clientIdOf(node) ?? 0, { muted }, uniqueId);
  },
};

/** What the engine holds other than its defaults, by connection and client id. It keeps that when a client leaves. */
const inEngine = new Map<string, ClientAudio>();
const engineKey = (clientId: number) => `${get().activeConnectionId}/${clientId}`;

function tellEngine(clientId: number, { uid, ...audio }: Entry): void {
  inEngine.set(engineKey(clientId), audio);
  const { serverInfo, activeConnectionId } = get();
  const place = { serverKey: serverKeyOf(serverInfo) || undefined, connectionId: activeConnectionId ?? undefined };
  orvaneInvoke('voice:set-client-local-audio', { clientId, ...audio, uniqueId: uid, ...place }).catch(() => {});
}

export function setClientLocalAudio(clientId: number, patch: Partial<ClientAudio>, uniqueId?: string | null): void {
  if (!positiveInteger(clientId)) return;
  const { clientAudio, tree, serverInfo } = get();
  const uid = uniqueId || uniqueIdOf(findClient(tree, clientId)) || clientAudio[clientId]?.uid;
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
  for (const node of clientNodes(tree)) {
    const clientId = clientIdOf(node);
    if (!clientId) continue;
    const uid = uniqueIdOf(node);
    const entry = entryFor(uid, anew && uid ? undefined : old[clientId], stored);
    if (entry) clientAudio[clientId] = entry;
    const wanted = entry ?? DEFAULT_CLIENT_AUDIO;
    const held = inEngine.get(engineKey(clientId)) ?? DEFAULT_CLIENT_AUDIO;
    if (!sameClientAudio(wanted, held) && !hasRoute()) tellEngine(clientId, wanted);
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
