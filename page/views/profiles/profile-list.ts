import { orvaneInvoke } from '../../bridge';
import type { ClientIdentity, ForumIdentity } from '../../contract';
import { forumProfileId } from '../../services/profiles/identities';
import { topic } from '../../window/tell';
import { useLoader } from '../../window/use-loader';
import { useOnFocus } from '../../window/use-window';

/** An identity, or the forum account. */
export interface Profile {
  id: string;
  name: string;
  valid: boolean;
  identity?: ClientIdentity;
  forum?: ForumIdentity;
}

/** With the new identity's id. */
export const IDENTITY_CREATED = topic<string>('identity-created');

async function fetchProfiles() {
  const identities = await orvaneInvoke('identity:list');
  const active = await orvaneInvoke('identity:get-active');
  const forum = await orvaneInvoke('forum:get-identity');
  const profiles: Profile[] = identities.map((identity) => ({
    id: identity.id,
    name: identity.name,
    valid: identity.hasPrivateKey !== false && Boolean(identity.uniqueId),
    identity,
  }));
  if (forum) profiles.push({ id: forumProfileId(forum), name: forum.username, valid: forum.verified, forum });
  return { profiles, activeId: active.id };
}

/** Loads again whenever the window gets the focus: identities are made in another one. */
export function useProfiles() {
  const loaded = useLoader(fetchProfiles);
  useOnFocus(loaded.reload);
  return loaded;
}
