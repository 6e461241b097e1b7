import { cancelWindow, orvaneInvoke } from '../../bridge';
import { t } from '../../i18n';
import { parentOf } from '../../services/tree/nodes';
import { BOT_CHANGED } from '../../store/told';
import { Button, EmptyState, FormButtons, Notice, Spacer, TextField, WindowLayout } from '../../ui';
import { useServerPlace, useWindowConnection } from '../../window/connection';
import { useDialogParams } from '../../window/dialogs';
import { useForm } from '../../window/drafts';
import { tell } from '../../window/tell';
import { useSending } from '../../window/use-sending';
import { useEscapeClosesWindow } from '../../window/use-window';

export default function AddSongWindow() {
  const { botId, botDatabaseId } = useDialogParams('bot-add-song');
  const { at, call } = useWindowConnection();
  const place = useServerPlace(['song', botId]);
  const [typed, setTyped] = useForm<string>(place, '');
  const url = typed.trim();
  const { busy, isSent, error, run, send, leave } = useSending({ place, about: url });
  useEscapeClosesWindow();

  if (!botId) return <EmptyState>{t('musicBot.noBot')}</EmptyState>;

  const add = () =>
    send(async (asked) => {
      await call('bot:add-song', { botId, botDatabaseId, url, ...asked });
      tell(BOT_CHANGED, null);
    });

  /** Those of the channel in which the bot is. */
  const chooseFiles = async () => {
    const isOpen = await run(async () => {
      const channel = parentOf(await call('connection:get-tree'), botId);
      if (!channel) return false;
      const files = { channelId: channel.id, channelName: channel.name, pickAudioForBotId: botId, botDatabaseId };
      await orvaneInvoke('app:open-channel-files-window', { ...files, ...at });
    });
    if (isOpen) await leave();
  };

  return (
    <WindowLayout
      onSubmit={add}
      footer={
        <>
          <Button disabled={busy} onClick={chooseFiles}>
            {t('musicBot.chooseFiles')}
          </Button>
          <Spacer />
          <FormButtons label={t('common.ok')} busy={busy} isSent={isSent} ready={url !== ''} onCancel={cancelWindow} />
        </>
      }
    >
      <TextField
        label={t('musicBot.addSongDescription')}
        placeholder="https://"
        autoFocus
        disabled={busy}
        value={typed}
        onChange={setTyped}
      />
      <Notice kind="error">{error}</Notice>
    </WindowLayout>
  );
}
