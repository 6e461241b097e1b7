import { closeWindow, orvaneInvoke } from '../../bridge';
import { useI18n } from '../../i18n';
import { parentOf } from '../../services/tree/nodes';
import { BOT_CHANGED } from '../../store/told';
import { Button, EmptyState, FormButtons, Notice, Spacer, TextField, WindowLayout } from '../../ui';
import { useServerDraft, useWindowConnection } from '../../window/connection';
import { useDialogParams } from '../../window/dialogs';
import { useAction } from '../../window/use-action';
import { tell } from '../../window/tell';
import { useCloseWhenDone, useEscapeClosesWindow } from '../../window/use-window';

export default function AddSongWindow() {
  const { t } = useI18n();
  const { botId, botDatabaseId } = useDialogParams('bot-add-song');
  const { at, call } = useWindowConnection();
  const { busy, error, run } = useAction();
  const [typed, setTyped] = useServerDraft<string>(['song', botId], '');
  const url = typed.trim();
  const closeWhenDone = useCloseWhenDone();
  useEscapeClosesWindow();

  if (!botId) return <EmptyState>{t('musicBot.noBot')}</EmptyState>;

  async function submit() {
    if (!url || !botId || !(await run(() => call('bot:add-song', { botId, botDatabaseId, url })))) return;
    setTyped('');
    tell(BOT_CHANGED, null);
    await closeWhenDone();
  }

  /** Those of the channel in which the bot is. */
  async function chooseFiles() {
    const channel = botId && parentOf(await call('connection:get-tree'), botId);
    if (!channel) return;
    await orvaneInvoke('app:open-channel-files-window', {
      channelId: channel.id,
      channelName: channel.name,
      pickAudioForBotId: botId,
      botDatabaseId,
      ...at,
    });
    await closeWhenDone();
  }

  function cancel() {
    setTyped('');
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
          <FormButtons label={t('common.ok')} busy={busy} ready={url !== ''} onCancel={cancel} />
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
      <Notice kind="error">{error}</Notice>
    </WindowLayout>
  );
}
