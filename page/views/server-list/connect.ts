import { orvaneInvoke } from '../../bridge';
import type { WeblistServer } from '../../contract';
import { t } from '../../i18n';
import { UNTIL_ANSWERED } from '../../lib/endings';
import { defaultIdentityId, isForumProfile } from '../../services/profiles/identities';
import { mainStore } from '../../store';
import { prompt } from '../../window/prompt';
import { addressOf } from './filter';

/** With the default profile. False when the user gave up. */
export async function connectTo(server: WeblistServer): Promise<boolean> {
  let password: string | null = '';
  if (server.has_password) {
    const label = t('serverList.passwordPrompt', { name: server.name });
    const question = { title: t('serverList.passwordTitle'), label, type: 'password', allowEmpty: true };
    password = await prompt({ ...question, signal: UNTIL_ANSWERED });
    if (password === null) return false;
  }
  const [forum, active, identities] = await Promise.all([
    orvaneInvoke('forum:get-identity').catch(() => null),
    orvaneInvoke('identity:get-active').catch(() => null),
    orvaneInvoke('identity:list').catch(() => []),
  ]);
  const preferred = defaultIdentityId() ?? active?.id;
  const useForumIdentity = isForumProfile(preferred, forum);
  const identity = (!useForumIdentity && identities.find(({ id }) => id === preferred)) || active;
  return mainStore().connect({
    address: addressOf(server),
    nickname: (useForumIdentity ? forum.username : identity?.name)?.trim() ?? '',
    password: password || undefined,
    identityId: identity?.id,
    useForumIdentity,
    newTab: false,
  });
}
