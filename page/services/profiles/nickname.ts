import { orvaneInvoke } from '../../bridge';
import { t } from '../../i18n';
import { UNTIL_ANSWERED } from '../../lib/endings';
import { readText, writeSetting } from '../../lib/settings';
import { prompt, type PromptRequest } from '../../window/prompt';

export const LONGEST_NICKNAME = 30;
export const FALLBACK_NICKNAME = 'Another Orvane user';
const LAST_NICKNAME_KEY = 'orvane.client.lastNickname';

// What this program and its predecessors filled in for people who chose no name.
const PLACEHOLDERS = new Set(
  [
    '',
    FALLBACK_NICKNAME,
    'Orvane User',
    'Orvane Yorn',
    'Another Dralvenko user',
    'Dralven User',
    'Standard Identität',
    'Standart Identität',
    'Standard Identity',
    'Standart Identity',
    'Neue Identität',
    'New identity',
    'Importierte Identität',
    'Imported identity',
  ].map((name) => name.toLowerCase()),
);

export const isPlaceholderNickname = (name?: string | null) => PLACEHOLDERS.has(name?.trim().toLowerCase() ?? '');

export const firstRealNickname = (...names: (string | null | undefined)[]) =>
  names.find((name) => !isPlaceholderNickname(name))?.trim();

/** Empty when there is none. */
export const lastNickname = () => firstRealNickname(readText(LAST_NICKNAME_KEY)) ?? '';

export function rememberNickname(name: string): void {
  if (!isPlaceholderNickname(name)) writeSetting(LAST_NICKNAME_KEY, name.trim());
}

/** Nothing when the user cancels. */
export async function askNickname({ send, ...more }: Partial<PromptRequest> = {}): Promise<string | undefined> {
  const typed = await prompt({
    title: t('nicknamePrompt.title'),
    icon: 'client-change_nickname',
    message: t('nicknamePrompt.description'),
    label: t('nicknamePrompt.nickname'),
    placeholder: t('nicknamePrompt.placeholder'),
    maxLength: LONGEST_NICKNAME,
    async send(text, asked) {
      if (isPlaceholderNickname(text)) throw new Error(t('nicknamePrompt.errorRequired'));
      await send?.(text, asked);
    },
    signal: UNTIL_ANSWERED,
    ...more,
  });
  return typed?.trim() || undefined;
}

/** Remembers the nickname, and names the identity after it unless that has a real name. */
export async function applyNicknameToIdentity(nickname: string, identityId?: string): Promise<void> {
  if (isPlaceholderNickname(nickname)) throw new Error('Nickname required');
  rememberNickname(nickname);
  const id =
    identityId && !identityId.startsWith('forum-') ? identityId : (await orvaneInvoke('identity:get-active')).id;
  const all = await orvaneInvoke('identity:list');
  const identity = all.find((known) => known.id === id);
  // Two of one name could not be told apart.
  const isTaken = all.some(({ name }) => name === nickname.trim());
  if (identity && !isTaken && isPlaceholderNickname(identity.name))
    await orvaneInvoke('identity:rename', { id, name: nickname.trim() });
}
