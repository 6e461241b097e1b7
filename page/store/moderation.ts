// Joining, moving, poking, kicking and banning, with the requests that their dialogs show.
import { CLOSED, orvaneInvoke } from '../bridge';
import { classifyChannelSwitchError, errorText, isOwnAddressError } from '../bridge/errors';
import type { Asked, MoveChannelsRequest, Person, PokeReceived, TreeNode, Visit } from '../contract';
import { t } from '../i18n';
import { channelLabel, findNode, findPerson, hasFlag, ownChannelId, parentOf, personOf } from '../services/tree/nodes';
import { askConfirm } from '../ui/confirm';
import { prompt, type PromptRequest } from '../window/prompt';
import { hasRoute } from '../window/windows';
import { get, here, isShown, sameConnection, set } from './access';
import { showRequest } from './dialogs';
import { endAllAboutServer, serverLeft } from './endings';
import { pushError, pushLocalEvent, showToast } from './event-log';
import { selectNode } from './selection';

/** Somebody on a certain server. */
export interface ClientTarget extends Person {
  nickname: string;
  at: Visit;
}

export interface KickRequest extends ClientTarget {
  /** 4 from the channel, 5 from the server. */
  reasonId: 4 | 5;
  /** In which they were seen. */
  channelId?: string | null;
}

/** Without the number for somebody who wasn't there when it was opened. */
export type BanRequest = Omit<ClientTarget, 'clientId'> & Partial<Person>;

export type BanKinds = Record<'uid' | 'ip' | 'hwid' | 'name', boolean>;

export const MAX_REASON = 255;

const NO_REQUESTS = {
  pokeSendTarget: null as ClientTarget | null,
  kickRequest: null as KickRequest | null,
  banRequest: null as BanRequest | null,
};

export const moderationSlice = {
  ...NO_REQUESTS,
  /** Newest first; filled only when the poke window fails to open. */
  receivedPokes: [] as PokeReceived[],

  openPokeSend: (pokeSendTarget: ClientTarget): void => showRequest({ pokeSendTarget }),
  openKickRequest: (kickRequest: KickRequest): void => showRequest({ kickRequest }),
  openBanRequest: (banRequest: BanRequest): void => showRequest({ banRequest }),
  clearPokeSendTarget: (): void => set({ pokeSendTarget: null }),
  clearKickRequest: (): void => set({ kickRequest: null }),
  clearBanRequest: (): void => set({ banRequest: null }),
  clearReceivedPokes: (): void => set({ receivedPokes: [] }),

  joinChannel,
  moveClientsToChannel,

  async moveChannelsInTree(ids: string[], targetChannelId: string, mode: MoveChannelsRequest['mode']): Promise<void> {
    const channelIds = [...new Set(ids)].filter((id) => id.startsWith('ch-'));
    if (channelIds.length === 0 || !targetChannelId.startsWith('ch-')) return;
    const { tree } = get();
    const nameOf = (id?: string) => channelLabel(findNode(tree, id)!);
    const from = channelIds.map((id) => placeOf(tree, id));
    try {
      await orvaneInvoke('connection:move-channels', { channelIds, targetChannelId, mode, ...here() });
    } catch (error) {
      return pushError(errorText(error) || t('event.channelMoveFailed'));
    }
    const to = t(`event.place.${mode}`, { name: nameOf(targetChannelId) });
    for (const [at, id] of channelIds.entries())
      pushLocalEvent(t('event.channelMoved', { name: nameOf(id), from: from[at], to }));
  },

  async confirmKickRequest(reason: string, asked?: Asked): Promise<void> {
    const { at, channelId, ...request } = get().kickRequest!;
    await orvaneInvoke('connection:kick-client', {
      ...request,
      ...(request.reasonId === 4 && channelId && { channelId }),
      reason: reason.slice(0, MAX_REASON),
      ...at,
      ...asked,
    });
  },

  async confirmBanRequest(reason: string, durationSeconds: number, kinds: BanKinds, asked?: Asked): Promise<void> {
    const { clientId = 0, clientUniqueId, nickname, at } = get().banRequest!;
    if (!clientId && !clientUniqueId) throw new Error(t('event.banNoUniqueId'));
    const ban = {
      ...{ clientId, clientUniqueId, nickname },
      reason: reason.slice(0, MAX_REASON),
      durationSeconds: Math.max(0, Math.ceil(durationSeconds) || 0),
      ...{ banUid: kinds.uid, banIp: kinds.ip, banHwid: kinds.hwid, banName: kinds.name },
      ...at,
      ...asked,
    };
    const answer = await sparingOwnAddress(
      (more) => orvaneInvoke('connection:ban-client', { ...ban, ...more }),
      t('moderation.ownAddress', { name: nickname }),
      serverLeft(),
    );
    tellMissing(nickname, answer.missing);
  },
};

/** Asks first when the ban would lock the user out too. */
export async function sparingOwnAddress<Answer>(
  ban: (more?: { banOwnAddress: true }) => Promise<Answer>,
  message: string,
  signal: AbortSignal,
): Promise<Answer> {
  try {
    return await ban();
  } catch (error) {
    if (!isOwnAddressError(error)) throw error;
  }
  const isWanted = await askConfirm({ title: t('moderation.ownBanTitle'), message, danger: true, signal });
  if (!isWanted) throw new Error(t('moderation.ownAddressKept'));
  return ban({ banOwnAddress: true });
}

/** So that a move by mistake can be taken back. */
function placeOf(tree: TreeNode[], id: string): string {
  const parent = parentOf(tree, id);
  const siblings = (parent?.children ?? []).filter(({ type }) => type === 'channel' || type === 'spacer');
  const at = siblings.findIndex((sibling) => sibling.id === id);
  const [mode, beside] =
    at > 0 ? ['after', siblings[at - 1]] : parent?.type === 'server' ? ['before', siblings[1]] : ['child', parent];
  return beside ? t(`event.place.${mode}`, { name: channelLabel(beside) }) : '';
}

/** Servers keep some of what a ban goes by to themselves; then the client can come back with another identity. */
function tellMissing(name: string, missing: readonly string[]): void {
  const kinds = missing.map((kind) => t(`moderation.banKind.${kind}`)).join(', ');
  if (kinds) pushLocalEvent(t('moderation.bannedPartly', { name, kinds }), 'warn');
}

/** A prompt about something on the active server: it is cancelled when that is lost or another becomes active. */
export function promptForConnection(request: Omit<PromptRequest, 'signal'>): Promise<string | null> {
  return prompt({ ...request, signal: serverLeft() });
}

/** Client and channel ids mean something else on another server, and after a reconnection. */
export function dropRequests(): void {
  endAllAboutServer();
  set({ ...NO_REQUESTS, volumeDialogTarget: null });
}
// The page of a window may outlive it, and opened again the window begins anew.
window.addEventListener(CLOSED, () => hasRoute() && dropRequests());

function explained(error: unknown) {
  const { kind, key } = classifyChannelSwitchError(error);
  return { kind, message: key ? t(key) : errorText(error) };
}

function reportSwitchFailure(error: unknown): void {
  const { kind, message } = explained(error);
  if (kind === 'other') pushError(message);
  else showToast(message);
}

const askForPassword = (channel: string, more?: Partial<PromptRequest>) =>
  promptForConnection({
    title: t('channelPassword.title'),
    icon: 'client-channel_private',
    label: t('channelPassword.prompt', { channel }),
    type: 'password',
    ...more,
  });

/** Throws only when a password was given, for the prompt that asked for it. */
async function joinChannel(channelId: string, password?: string, asked?: Asked): Promise<void> {
  const { tree } = get();
  const channel = findNode(tree, channelId);
  const channelName = channel ? channelLabel(channel) : channelId;
  const ask = () =>
    void askForPassword(channelName, {
      submitLabel: t('channelPassword.join'),
      about: channelName,
      send: (typed, asked) => joinChannel(channelId, typed, asked),
    });
  const isThere = ownChannelId(tree) === channelId;
  if (!password && !isThere && hasFlag(channel, 'password')) return ask();
  const stillHere = sameConnection();
  // Not with the answer: that may come when the user has long turned to something else.
  void selectNode(channelId, 'channel');
  // Also for who is there already: the back end knows whether they are on their way to somewhere else.
  try {
    await orvaneInvoke('connection:join-channel', { channelId, password, ...here(), ...asked });
  } catch (error) {
    const { kind, message } = explained(error);
    if (password) throw new Error(message || t('channelPassword.joinFailed'));
    return kind === 'password' && stillHere() ? ask() : reportSwitchFailure(error);
  }
}

async function moveClientsToChannel(people: Person[], channelId: string, at: Visit): Promise<void> {
  if (people.length === 0) return;
  const channel = findNode(get().tree, channelId);
  // Then they are to stay, wherever an earlier move would have led.
  const areThere = people.every((person) => findPerson(get().tree, person)?.parentId === channelId);
  const needsPassword = !areThere && hasFlag(channel, 'password');
  const password = needsPassword ? await askForPassword(channelLabel(channel!)) : undefined;
  if (password === null) return;
  const marked = get().selectedNodeIds.flatMap((id) => personOf(findNode(get().tree, id)!) ?? []);
  if (!areThere) set({ selectedNodeIds: [] });
  try {
    if (people.length === 1) {
      await orvaneInvoke('connection:move-client', { ...people[0], channelId, password, ...at });
    } else {
      const clientIds = people.map(({ clientId }) => clientId);
      await orvaneInvoke('connection:move-clients', { clientIds, people, channelId, password, ...at });
      if (!areThere) pushLocalEvent(t('event.clientsMoved', { count: people.length }));
    }
  } catch (error) {
    reportSwitchFailure(error);
    // Who has left meanwhile may have handed their number on to a newcomer.
    const { tree, selectedNodeIds } = get();
    if (selectedNodeIds.length === 0 && isShown(at))
      set({ selectedNodeIds: marked.flatMap((person) => findPerson(tree, person)?.id ?? []) });
  }
}
