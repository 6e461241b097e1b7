import { useRef } from 'react';
import { classifyChannelSwitchError } from '../../bridge/errors';
import { useI18n } from '../../i18n';
import type { WindowConnection } from '../../window/connection';
import { prompt } from '../../window/prompt';

/** The channel's password: the user is asked for it once a server refuses without it. Each visit has its own. */
export function useChannelPassword(channel: string, { visit, left: signal }: WindowConnection) {
  const { t } = useI18n();
  const known = useRef<{ visit: string; password?: string }>({ visit });
  if (known.current.visit !== visit) known.current = { visit };

  async function withPassword<T>(work: (password?: string) => Promise<T>): Promise<T> {
    const here = known.current;
    for (;;) {
      try {
        return await work(here.password);
      } catch (error) {
        if (classifyChannelSwitchError(error).kind !== 'password' || known.current !== here) throw error;
        const typed = await prompt({
          title: t('channelPassword.title'),
          label: t('channelPassword.prompt', { channel }),
          message: here.password ? t('channelPassword.wrong') : undefined,
          type: 'password',
          signal,
        });
        here.password = typed || undefined;
        if (!typed) throw error;
      }
    }
  }
  return { password: () => known.current.password, withPassword };
}
