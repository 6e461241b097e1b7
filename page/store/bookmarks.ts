// Bookmarks and connect links: both choose an identity and a nickname, then connect.
import { orvaneInvoke } from '../bridge';
import { errorText } from '../bridge/errors';
import type { Bookmark, ConnectLink, SaveBookmark } from '../contract';
import { t } from '../i18n';
import { randomText } from '../lib/numbers';
import { writeSetting } from '../lib/settings';
import { defaultIdentityId, isForumProfile, keepDefaultIdentity } from '../services/profiles/identities';
import { FALLBACK_NICKNAME, firstRealNickname, lastNickname } from '../services/profiles/nickname';
import { nicknameOf, ownNode } from '../services/tree/nodes';
import { get, isAnywhere, set } from './access';
import { askForNickname, connect, statusTextOf } from './connection';
import { pushError, pushLocalEvent, showToast } from './event-log';
import { goTo, tabAt } from './go-to';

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
  keepDefaultIdentity(active.id);
  const isKnown = (id?: string) => isForumIdentity(id) || all.some((identity) => identity.id === id);
  const isGone = Boolean(wish.identityId) && !isKnown(wish.identityId);
  const wanted = (!isGone && wish.identityId) || defaultIdentityId();
  const useForumIdentity = get().forumIdentity !== null && (wish.useForumIdentity ?? isForumIdentity(wanted));
  const identity = (!useForumIdentity && all.find(({ id }) => id === wanted)) || active;
  if (isGone) pushLocalEvent(t('event.identityGone', { name: identity.name }), 'warn');
  // Whoever entered under one identity with another one's name, unasked, would be known by everybody as both.
  const last = all.some(({ name }) => name === lastNickname()) ? '' : lastNickname();
  const forumName = useForumIdentity ? get().forumIdentity?.username : undefined;
  return { identity, useForumIdentity, guessedName: firstRealNickname(forumName, identity.name, last) };
}

/** False when the user cancels. Whoever is there already is led to their tab. */
async function connectBookmark(
  bookmark: Omit<Bookmark, 'id' | 'label'>,
  { newTab, atStartup }: { newTab?: boolean; atStartup?: boolean } = {},
): Promise<boolean> {
  const { identity, useForumIdentity, guessedName } = await chooseIdentity(bookmark);
  const there = newTab ? undefined : tabAt(bookmark.address, identity.id);
  // One that is being tried again is tried at once.
  if (there && there.state !== 'reconnecting') return goTo(there.id, bookmark).then(() => true);
  const nickname = useForumIdentity
    ? bookmark.nickname || guessedName || ''
    : (firstRealNickname(bookmark.nickname) ?? guessedName ?? (await askForNickname(identity.id)));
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
    connectionId: there?.id,
    waitsForServer: atStartup || there !== undefined, // one that is restarting goes on being tried
    skipNicknamePrompt: true,
  });
}

export async function applyConnectUrl(link: ConnectLink | null): Promise<void> {
  if (!link?.address) return;
  const tab = tabAt(link.address);
  if (tab) return goTo(tab.id, link);
  set({ statusText: t('status.connectingTo', { address: link.address }) });
  try {
    const { identity, useForumIdentity, guessedName } = await chooseIdentity({});
    const known = firstRealNickname(link.nickname) ?? guessedName;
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
