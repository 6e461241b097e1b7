// The editor's working copy of a bookmark.
import type { Bookmark, ForumIdentity, SaveBookmark } from '../../contract';
import { defaultIdentityId, forumProfileId, isForumProfile } from '../../services/profiles/identities';
import { FALLBACK_NICKNAME } from '../../services/profiles/nickname';

export function draftOf(bookmark: Omit<Bookmark, 'id'>, forum: ForumIdentity | null) {
  return {
    label: bookmark.label,
    address: bookmark.address,
    nickname: bookmark.nickname,
    password: (bookmark.password ?? '') as string | null,
    defaultChannel: bookmark.defaultChannel ?? '',
    channelPassword: (bookmark.channelPassword ?? '') as string | null,
    identityId: bookmark.useForumIdentity && forum ? forumProfileId(forum) : (bookmark.identityId ?? ''),
    connectOnStartup: bookmark.connectOnStartup === true,
  };
}

export type Draft = ReturnType<typeof draftOf>;

export function newDraft(label: string, forum: ForumIdentity | null): Draft {
  const identityId = defaultIdentityId() ?? (forum ? forumProfileId(forum) : '');
  return draftOf({ label, address: '', nickname: forum?.username ?? FALLBACK_NICKNAME, identityId }, forum);
}

/** Not while it lacks a password that was typed and lost. */
export const canBeSaved = ({ label, address, password, channelPassword }: Draft) =>
  label.trim() !== '' && address.trim() !== '' && password !== null && channelPassword !== null;

/** Emptied fields go as null: the back end keeps what is left out. */
export function recordOf(draft: Draft, stored: Bookmark | undefined, forum: ForumIdentity | null): SaveBookmark {
  // Signed out, the form can't show the wish for the forum identity, and must not drop it unseen.
  const keepsForumWish = !forum && draft.identityId === (stored?.identityId ?? '');
  return {
    id: stored?.id,
    label: draft.label.trim(),
    address: draft.address.trim(),
    nickname: draft.nickname.trim() || FALLBACK_NICKNAME,
    password: draft.password || null,
    defaultChannel: draft.defaultChannel || null,
    channelPassword: draft.channelPassword || null,
    identityId: draft.identityId || null,
    useForumIdentity: keepsForumWish ? undefined : isForumProfile(draft.identityId, forum) || null,
    connectOnStartup: draft.connectOnStartup,
  };
}
