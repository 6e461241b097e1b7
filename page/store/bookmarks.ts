// Bookmarks and connect links: both choose an identity and a nickname, then connect.
import { orvaneInvoke } from '../bridge';
import { errorText } from '../bridge/errors';
import type { Bookmark, ConnectionTabInfo, ConnectLink, SaveBookmark, TreeNode } from '../contract';
import { t } from '../i18n';
import { isSameAddress } from '../lib/address';
import { randomText } from '../lib/numbers';
import { writeSetting } from '../lib/settings';
import { DEFAULT_IDENTITY_KEY, defaultIdentityId, isForumProfile } from '../services/profiles/identities';
import { FALLBACK_NICKNAME, firstRealNickname, lastNickname } from '../services/profiles/nickname';
import { channelNodes, nicknameOf, ownNode, pathTo } from '../services/tree/nodes';
import { openDialog } from '../window/dialogs';
import { get, isAnywhere, isConnected, isUp, set, visitOf } from './access';
import { askForNickname, connect, statusTextOf } from './connection';
import { pushError, pushLocalEvent, showToast } from './event-log';

/** Its storage event tells the other windows to load the list anew. */
export const BOOKMARKS_CHANGED_KEY = 'orvane.bookmarksChanged';

export const bookmarksSlice = {
  bookmarks: [] as Bookmark[],

  async reloadBookmarks(): Promise<void> {
    set({ bookmarks: await orvaneInvoke('bookmarks:list') });
  },
  async saveBookmark(bookmark: SaveBookmark): Promise<void> {
    takeBookmarks(await orvaneInvoke('bookmarks:save', bookmark));
  },
  async deleteBookmark(id: string): Promise<void> {
    takeBookmarks(await orvaneInvoke('bookmarks:delete', id));
  },
  addCurrentServerBookmark,
  connectBookmark,
  applyConnectUrl,
};

/** The list as a change in this window left it. */
export function takeBookmarks(bookmarks: Bookmark[]): void {
  set({ bookmarks });
  writeSetting(BOOKMARKS_CHANGED_KEY, randomText(8));
}

const isForumIdentity = (id: string | undefined) => isForumProfile(id, get().forumIdentity);

async function addCurrentServerBookmark(): Promise<void> {
  const { serverInfo, tree, bookmarks: before, saveBookmark, connections, activeConnectionId, forumIdentity } = get();
  if (!serverInfo) return showToast(t('event.bookmarkNoServer'));
  const own = ownNode(tree);
  const tab = connections.find(({ id }) => id === activeConnectionId);
  await saveBookmark({
    label: serverInfo.name || serverInfo.address,
    address: serverInfo.address,
    nickname: own ? nicknameOf(own) : FALLBACK_NICKNAME,
    identityId: tab?.identity,
    useForumIdentity: isForumIdentity(defaultIdentityId()) && tab?.nickname === forumIdentity?.username,
  });
  const added = get().bookmarks.find(({ id }) => !before.some((old) => old.id === id));
  const text = t('event.bookmarkAdded', { name: added?.label ?? serverInfo.name });
  pushLocalEvent(text);
  showToast(text);
}

async function chooseIdentity(wish: Pick<Bookmark, 'identityId' | 'useForumIdentity'>) {
  const [active, all] = await Promise.all([orvaneInvoke('identity:get-active'), orvaneInvoke('identity:list')]);
  // Who keeps an identity for a server doesn't want to be known there by another one.
  if (wish.identityId && !isForumIdentity(wish.identityId) && !all.some(({ id }) => id === wish.identityId))
    throw new Error(`${t('bookmarks.identityId')}: ${t('common.choiceGone')}`);
  const wanted = wish.identityId || defaultIdentityId() || active.id;
  // Connecting makes an identity the active one, which must not turn it into everybody else's default.
  if (wish.identityId && !defaultIdentityId()) writeSetting(DEFAULT_IDENTITY_KEY, active.id);
  const useForumIdentity = get().forumIdentity !== null && (wish.useForumIdentity ?? isForumIdentity(wanted));
  const identity = (!useForumIdentity && all.find(({ id }) => id === wanted)) || active;
  // Whoever entered under one identity with another one's name would be known by everybody as both.
  const isOfAnother = (name?: string | null) =>
    name !== identity.name && all.some((other) => other.name === name?.trim());
  const nameAmong = (...names: (string | null | undefined)[]) =>
    firstRealNickname(...names.filter((name) => useForumIdentity || !isOfAnother(name)), identity.name);
  return { identity, useForumIdentity, nameAmong };
}

/** Of somebody who is on that server or about to enter it, the tab in front before any other. */
function tabAt(address: string, identityId?: string): ConnectionTabInfo | undefined {
  const { connections, activeConnectionId } = get();
  const isTheirs = ({ identity }: ConnectionTabInfo) => (identityId ?? identity) === identity;
  const there = connections.filter((tab) => isUp(tab) && isTheirs(tab) && isSameAddress(tab.address, address));
  return there.find(({ id }) => id === activeConnectionId) ?? there.at(0);
}

/** False when the user cancels. Whoever is there already is led to their tab. */
async function connectBookmark(
  bookmark: Omit<Bookmark, 'id' | 'label'>,
  { newTab, atStartup }: { newTab?: boolean; atStartup?: boolean } = {},
): Promise<boolean> {
  const { identity, useForumIdentity, nameAmong } = await chooseIdentity(bookmark).catch((error) => {
    if (!atStartup) void openDialog('favorites', { focus: (bookmark as Bookmark).id });
    throw error;
  });
  const there = newTab ? undefined : tabAt(bookmark.address, identity.id);
  if (there) await get().setActiveConnection(there.id);
  if (there) return true;
  const nickname = useForumIdentity
    ? bookmark.nickname
    : (nameAmong(bookmark.nickname) ?? nameAmong(lastNickname()) ?? (await askForNickname(identity.id)));
  if (nickname === undefined) return false;
  const { address, password, defaultChannel, channelPassword } = bookmark;
  return connect({
    address,
    nickname,
    password,
    identityId: identity.id,
    useForumIdentity,
    defaultChannel,
    channelPassword,
    newTab,
    atStartup,
    skipNicknamePrompt: true,
  });
}

/** By the names from the top, or by "/" or "ch-" and a number. */
function channelNamed(wanted: string): TreeNode | undefined {
  const { tree } = get();
  const id = wanted.replace(/^\/(?=\d+$)/, 'ch-');
  const pathOf = (node: TreeNode) =>
    pathTo(tree, node.id)
      .filter(({ type }) => type === 'channel')
      .map(({ name }) => name);
  return channelNodes(tree).find((node) => node.id === id || pathOf(node).join('/') === wanted);
}

async function goTo(connectionId: string, link: ConnectLink): Promise<void> {
  const { defaultChannel, channelPassword, privilegeKey } = link;
  await get().setActiveConnection(connectionId);
  if (privilegeKey) await openDialog('privilege-key-use', { token: privilegeKey, ...visitOf(connectionId) });
  const channel = defaultChannel && channelNamed(defaultChannel);
  if (channel) await get().joinChannel(channel.id, channelPassword ?? undefined);
  else if (defaultChannel && isConnected()) pushError(t('event.channelMissing'), defaultChannel);
}

export async function applyConnectUrl(link: ConnectLink | null): Promise<void> {
  if (!link?.address) return;
  const tab = tabAt(link.address);
  if (tab) return goTo(tab.id, link).catch(pushError);
  set({ statusText: t('status.connectingTo', { address: link.address }) });
  try {
    const { identity, useForumIdentity, nameAmong } = await chooseIdentity({});
    const forumName = useForumIdentity ? get().forumIdentity?.username : undefined;
    const known = firstRealNickname(link.nickname, forumName) ?? nameAmong() ?? nameAmong(lastNickname());
    const nickname = known ?? (useForumIdentity ? '' : await askForNickname(identity.id));
    if (nickname === undefined) return set({ statusText: statusTextOf(get().connectionState) });
    // `connect` reports its own failure.
    await connect({
      address: link.address,
      nickname,
      password: link.password ?? undefined,
      defaultChannel: link.defaultChannel ?? undefined,
      channelPassword: link.channelPassword ?? undefined,
      privilegeKey: link.privilegeKey ?? undefined,
      identityId: identity.id,
      useForumIdentity,
      newTab: isAnywhere(get()),
      skipNicknamePrompt: true,
      forgetsNickname: nickname === link.nickname?.trim(), // the link's author chose it, not the user
    }).catch(() => set({ statusText: t('status.deepLinkFailed') }));
  } catch (error) {
    set({ statusText: t('status.deepLinkFailed') });
    pushError(error);
  }
}

export async function connectStartupBookmarks(): Promise<void> {
  const due = await orvaneInvoke('app:consume-startup-auto-connect').catch(() => false);
  if (due !== true || get().connectionState !== 'disconnected') return;
  for (const [place, bookmark] of get()
    .bookmarks.filter(({ connectOnStartup }) => connectOnStartup)
    .entries()) {
    await connectBookmark(bookmark, { newTab: place > 0, atStartup: true }).catch((error) =>
      pushLocalEvent(`${bookmark.label}: ${errorText(error)}`, 'error'),
    );
  }
}
