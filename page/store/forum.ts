import { orvaneInvoke } from '../bridge';
import type { ForumIdentity } from '../contract';
import { get, set } from './access';

export const forumSlice = {
  forumIdentity: null as ForumIdentity | null,
  /** Changes with the identity, so that views load their badges anew. */
  forumBadgesRevision: 0,

  async loginForum(username: string, password: string): Promise<void> {
    set({ forumIdentity: await orvaneInvoke('forum:login', { username, password }) });
  },
};

export function takeForumIdentity(identity: ForumIdentity | null): void {
  set({ forumIdentity: identity ?? null, forumBadgesRevision: Date.now() });
}

/** An event brings them. */
const syncBadges = () => orvaneInvoke('forum:sync-badges').catch(() => null);

export async function loadForumIdentity(): Promise<void> {
  set({ forumIdentity: await orvaneInvoke('forum:get-identity').catch(() => null) });
  if (get().forumIdentity) void syncBadges();
}
