import { useEffect, useState } from 'react';
import { closeWindow, orvaneInvoke } from '../../bridge';
import { useI18n } from '../../i18n';
import { parentOf } from '../../services/tree/nodes';
import { BOT_CHANGED } from '../../store/told';
import { Button, EmptyState, Notice, Spacer, TextField, WindowLayout } from '../../ui';
import { useWindowConnection } from '../../window/connection';
import { useDialogParams } from '../../window/dialogs';
import { useAction } from '../../window/use-action';
import { tell } from '../../window/tell';
import { useEscapeClosesWindow } from '../../window/use-window';

export default function AddSongWindow() {
  const { t } = useI18n();
  const params = useDialogParams('bot-add-song');
  const { id: connectionId, call } = useWindowConnection();
  const { busy, error, setError, run } = useAction();
  const [typed, setTyped] = useState('');
  const { botId } = params;
  const url = typed.trim();
  useEscapeClosesWindow();

  useEffect(() => {
    setTyped('');
    setError('');
  }, [params, setError]);

  if (!botId) return <EmptyState>{t('musicBot.noBot')}</EmptyState>;

  async function submit() {
    if (!url || !botId || !(await run(() => call('bot:add-song', { botId, url })))) return;
    tell(BOT_CHANGED, null);
    void closeWindow();
  }

  /** Those of the channel in which the bot is. */
  async function chooseFiles() {
    const channel = botId && parentOf(await call('connection:get-tree'), botId);
    if (!channel || !connectionId) return;
    await orvaneInvoke('app:open-channel-files-window', {
      channelId: channel.id,
      channelName: channel.name,
      pickAudioForBotId: botId,
      connectionId,
    });
    void closeWindow();
  }

  return (
    <WindowLayout
      onSubmit={submit}
      footer={
        <>
          <Button disabled={busy} onClick={() => run(chooseFiles)}>
            {t('musicBot.chooseFiles')}
          </Button>
          <Spacer />
          <Button onClick={() => void closeWindow()}>{t('common.cancel')}</Button>
          <Button type="submit" variant="primary" disabled={busy || !url}>
            {t('common.ok')}
          </Button>
        </>
      }
    >
      <TextField
        label={t('musicBot.addSongDescription')}
        placeholder="https://"
        autoFocus
        value={typed}
        onChange={setTyped}
      />
      {error && <Notice kind="error">{error}</Notice>}
    </WindowLayout>
  );
}
