// Joining, moving, poking, kicking and banning, with the requests that their dialogs show.
import { orvaneInvoke } from '../bridge';
import { classifyChannelSwitchError, errorText } from '../bridge/errors';
import type { MoveChannelsRequest, PokeReceived, TreeNode } from '../contract';
import { t } from '../i18n';
import {
  channelLabel,
  findClient,
  findNode,
  hasFlag,
  ownChannelId,
  positiveInteger,
  uniqueIdOf,
} from '../services/tree/nodes';
import { prompt, type PromptRequest } from '../window/prompt';
import { get, sameConnection, set } from './access';
import { showRequest } from './dialogs';
import { pushError, pushLocalEvent, showToast } from './event-log';
import { selectNode } from './selection';

export interface ClientTarget {
  clientId: number;
  nickname: string;
}

export interface KickRequest extends ClientTarget {
  /** 4 from the channel, 5 from the server. */
  reasonId: 4 | 5;
  connectionId: string | null;
}

export interface BanRequest {
  clientId?: number;
  uniqueId?: string;
  nickname: string;
  connectionId: string | null;
}

export type BanKinds = Record<'uid' | 'ip' | 'hwid' | 'name', boolean>;

export const MAX_REASON = 255;

const NO_REQUESTS = {
  channelPasswordRequest: null as { channelId: string; channelName: string } | null,
  pokeSendTarget: null as ClientTarget | null,
  kickRequest: null as KickRequest | null,
  banRequest: null as BanRequest | null,
};

export const moderationSlice = {
  ...NO_REQUESTS,
  /** Newest first; filled only when the poke window fails to open. */
  receivedPokes: [] as PokeReceived[],

  openPokeSend: (pokeSendTarget: ClientTarget): void => showRequest({ pokeSendTarget }),
  openKickRequest: (request: Omit<KickRequest, 'connectionId'>): void =>
    showRequest({ kickRequest: { ...request, connectionId: get().activeConnectionId } }),
  openBanRequest: (request: Omit<BanRequest, 'connectionId'>): void =>
    showRequest({ banRequest: { ...request, connectionId: get().activeConnectionId } }),
  clearChannelPasswordRequest: (): void => set({ channelPasswordRequest: null }),
  clearPokeSendTarget: (): void => set({ pokeSendTarget: null }),
  clearKickRequest: (): void => set({ kickRequest: null }),
  clearBanRequest: (): void => set({ banRequest: null }),
  clearReceivedPokes: (): void => set({ receivedPokes: [] }),

  joinChannel,
  moveClientsToChannel,

  async moveChannelsInTree(ids: string[], targetChannelId: string, mode: MoveChannelsRequest['mode']): Promise<void> {
    const channelIds = [...new Set(ids)].filter((id) => id.startsWith('ch-'));
    if (channelIds.length === 0 || !targetChannelId.startsWith('ch-')) return;
    await orvaneInvoke('connection:move-channels', { channelIds, targetChannelId, mode }).catch((error) =>
      pushError(errorText(error) || t('event.channelMoveFailed')),
    );
  },

  confirmKickRequest(reason: string): Promise<void> {
    return confirm('kickRequest', ({ clientId, reasonId }, connectionId) =>
      orvaneInvoke('connection:kick-client', { clientId, reasonId, reason: reason.slice(0, MAX_REASON), connectionId }),
    );
  },

  confirmBanRequest(reason: string, durationSeconds: number, kinds?: BanKinds): Promise<void> {
    return confirm('banRequest', async ({ clientId, uniqueId, nickname }, connectionId) => {
      const ban = {
        reason: reason.slice(0, MAX_REASON),
        durationSeconds: Math.max(0, Math.ceil(durationSeconds) || 0),
        connectionId,
      };
      const flags = kinds && { banUid: kinds.uid, banIp: kinds.ip, banHwid: kinds.hwid, banName: kinds.name };
      if (clientId && clientId > 0) {
        const answer = await orvaneInvoke('connection:ban-client', { clientId, ...ban, ...flags });
        tellMissing(nickname, answer.missing);
        return;
      }
      if (!uniqueId) throw new Error(t('event.banNoUniqueId'));
      await orvaneInvoke('connection:add-ban', { uid: uniqueId, ...ban });
    });
  },
};

/** Servers keep some of what a ban goes by to themselves; then the client can come back with another identity. */
function tellMissing(name: string, missing: readonly string[]): void {
  const kinds = missing.map((kind) => t(`moderation.banKind.${kind}`)).join(', ');
  if (kinds) pushLocalEvent(t('moderation.bannedPartly', { name, kinds }), 'warn');
}

async function confirm<Field extends 'kickRequest' | 'banRequest'>(
  field: Field,
  send: (request: NonNullable<(typeof NO_REQUESTS)[Field]>, connectionId?: string) => Promise<unknown>,
): Promise<void> {
  const request = (get() as typeof NO_REQUESTS)[field];
  try {
    if (request && request.connectionId === get().activeConnectionId)
      await send(request, request.connectionId ?? undefined);
  } catch (error) {
    pushError(error);
    throw error;
  }
  // It is written anew when its client leaves, as one who was banned does before the answer is there.
  const now = (get() as typeof NO_REQUESTS)[field];
  if (now?.nickname === request?.nickname && now?.connectionId === request?.connectionId) set({ [field]: null });
}

let activeConnectionLeft = new AbortController();

/** A prompt about something on the active server: it is cancelled when that is lost or another becomes active. */
export function promptForConnection(request: PromptRequest): Promise<string | null> {
  return prompt({ ...request, signal: activeConnectionLeft.signal });
}

/** Client and channel ids mean something else on another server, and after a reconnection. */
export function dropRequests(): void {
  activeConnectionLeft.abort();
  activeConnectionLeft = new AbortController();
  set({ ...NO_REQUESTS, volumeDialogTarget: null });
}

/** When somebody has left, a newcomer may get the same client id. */
export function dropRequestsAboutGone(old: TreeNode[]): void {
  const { tree, kickRequest, pokeSendTarget, volumeDialogTarget, banRequest } = get();
  const whoWas = (clientId?: number) => uniqueIdOf(findClient(old, clientId));
  const isGone = (about: { clientId?: number } | null) =>
    about?.clientId !== undefined && whoWas(about.clientId) !== uniqueIdOf(findClient(tree, about.clientId));
  if (isGone(kickRequest)) set({ kickRequest: null });
  if (isGone(pokeSendTarget)) set({ pokeSendTarget: null });
  if (isGone(volumeDialogTarget)) set({ volumeDialogTarget: null });
  if (banRequest && isGone(banRequest)) {
    const { clientId, ...request } = banRequest;
    set({ banRequest: { ...request, uniqueId: whoWas(clientId) ?? request.uniqueId } });
  }
}

function explained(error: unknown) {
  const { kind, key } = classifyChannelSwitchError(error);
  return { kind, message: key ? t(key) : errorText(error) };
}

function reportSwitchFailure(error: unknown): void {
  const { kind, message } = explained(error);
  if (kind === 'other') pushError(message);
  else showToast(message);
}

/** Throws only when a password was given, for the dialog that asked for it. */
async function joinChannel(channelId: string, password?: string): Promise<void> {
  const { tree, selectedNodeId } = get();
  const channel = findNode(tree, channelId);
  const channelName = channel ? channelLabel(channel) : channelId;
  const askForPassword = () => set({ channelPasswordRequest: { channelId, channelName } });
  const isThere = ownChannelId(tree) === channelId;
  if (!password && !isThere && hasFlag(channel, 'password')) return askForPassword();
  const stillHere = sameConnection();
  // Not with the answer: that may come when the user has long turned to something else.
  if (selectedNodeId !== channelId) void selectNode(channelId, 'channel');
  if (isThere) return;
  try {
    await orvaneInvoke('connection:join-channel', { channelId, password });
  } catch (error) {
    const { kind, message } = explained(error);
    if (password) throw new Error(message);
    return kind === 'password' && stillHere() ? askForPassword() : reportSwitchFailure(error);
  }
  if (stillHere() && get().channelPasswordRequest?.channelId === channelId) set({ channelPasswordRequest: null });
}

async function moveClientsToChannel(ids: number[], channelId: string, givenPassword?: string): Promise<void> {
  const clientIds = [...new Set(ids)].filter(positiveInteger);
  if (clientIds.length === 0) return;
  const channel = findNode(get().tree, channelId);
  const password =
    givenPassword || !hasFlag(channel, 'password')
      ? givenPassword
      : await promptForConnection({
          title: t('channelPassword.title'),
          label: t('channelPassword.prompt', { channel: channel && channelLabel(channel) }),
          type: 'password',
        });
  if (password === null) return;
  set({ selectedNodeIds: [] });
  try {
    if (clientIds.length === 1) {
      await orvaneInvoke('connection:move-client', { clientId: clientIds[0], channelId, password });
    } else {
      await orvaneInvoke('connection:move-clients', { clientIds, channelId, password });
      pushLocalEvent(t('event.clientsMoved', { count: clientIds.length }));
    }
  } catch (error) {
    reportSwitchFailure(error);
  }
}
