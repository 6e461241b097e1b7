import type { WeblistServer } from '../../contract';
import { t } from '../../i18n';
import { UNTIL_ANSWERED } from '../../lib/endings';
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
  const place = { address: addressOf(server), nickname: '', password: password || undefined };
  return mainStore().connectBookmark(place, { newTab: false });
}
