// The default profile is the page's own choice: an identity, or the forum account. The back end has its active identity.
import type { ForumIdentity } from '../../contract';
import { readText, writeSetting } from '../../lib/settings';

export const DEFAULT_IDENTITY_KEY = 'orvane.settings.profiles.defaultId';

export const defaultIdentityId = () => readText(DEFAULT_IDENTITY_KEY)?.trim() || undefined;

/** Connecting makes an identity the active one, which must not turn it into the one for all other servers. */
export function keepDefaultIdentity(activeId: string): void {
  if (!defaultIdentityId()) writeSetting(DEFAULT_IDENTITY_KEY, activeId);
}

/** What stands for the forum account where an identity's id is expected. */
export const forumProfileId = (account: ForumIdentity) => `forum-${account.userId}`;

export const isForumProfile = (id: string | undefined, account: ForumIdentity | null): account is ForumIdentity =>
  account !== null && id === forumProfileId(account);
