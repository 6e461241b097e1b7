import { useEffect, useState } from 'react';
import { errorText } from '../../bridge/errors';
import type { BotSettings } from '../../contract';
import { t } from '../../i18n';
import { wholeNumberIn } from '../../lib/numbers';
import { LONGEST_NICKNAME } from '../../services/profiles/nickname';
import { BOT_CHANGED } from '../../store/told';
import { Button, Card, Checkbox, CommitField, Field, ListState, Notice, Select } from '../../ui';
import { useConnectionLoader } from '../../window/use-loader';
import { tell } from '../../window/tell';
import { useSavedOnClose } from '../../window/use-window';

const REPLAY_MODES = ['normal', 'looped', 'singleLooped', 'shuffle'];

/** Every change is shown and sent at once. */
export function SettingsTab({ botId, botDatabaseId }: { botId: string; botDatabaseId?: number }) {
  const loaded = useConnectionLoader((call) => call('bot:get-settings', { botId, botDatabaseId }), [botId]);
  const [changed, setChanged] = useState<Partial<BotSettings>>({});
  const [error, setError] = useState('');
  const savedOnClose = useSavedOnClose();
  const settings = loaded.data && { ...loaded.data, ...changed };

  // What comes anew is how it is now, perhaps since another administrator has changed it.
  useEffect(() => setChanged({}), [loaded.data]);

  async function change(patch: Partial<BotSettings>) {
    setChanged((old) => ({ ...old, ...patch }));
    setError('');
    try {
      await savedOnClose(loaded.connection.call('bot:edit-settings', { botId, botDatabaseId, ...patch }));
      tell(BOT_CHANGED, null);
    } catch (failure) {
      await reload();
      setError(errorText(failure));
    }
  }

  async function reload() {
    await loaded.reload();
    setChanged({});
    setError('');
  }

  const flag = (name: 'channelCommander' | 'prioritySpeaker' | 'deletePlayed' | 'notifySongChange') => (
    <Checkbox
      label={t(`musicBot.${name}`)}
      checked={settings?.[name] ?? false}
      onChange={(on) => void change({ [name]: on })}
    />
  );

  return (
    <ListState of={loaded} count={settings ? 1 : 0} empty="">
      {settings && (
        <div className="bot-settings">
          <Card title={t('musicBot.musicBotHeading')}>
            <Field label={t('common.name')}>
              {(wiring) => (
                <CommitField
                  {...wiring}
                  maxLength={LONGEST_NICKNAME}
                  value={settings.name}
                  onCommit={(typed) => {
                    const name = typed.trim();
                    if (!name) return false;
                    if (name !== settings.name) void change({ name });
                  }}
                />
              )}
            </Field>
            {flag('channelCommander')}
            {flag('prioritySpeaker')}
          </Card>
          <Card title={t('musicBot.replayHeading')}>
            <Select
              label={t('musicBot.replayMode')}
              value={`${settings.replayMode}`}
              options={REPLAY_MODES.map((mode, at) => ({ value: `${at}`, label: t(`musicBot.replayMode.${mode}`) }))}
              onChange={(mode) => void change({ replayMode: Number(mode) })}
            />
            <Field label={t('musicBot.maxPlaylistSize')}>
              {(wiring) => (
                <CommitField
                  {...wiring}
                  type="number"
                  min={0}
                  value={`${settings.maxPlaylistSize}`}
                  onCommit={(typed) => {
                    const size = wholeNumberIn(typed);
                    if (size === undefined) return false;
                    void change({ maxPlaylistSize: Math.max(0, size) });
                  }}
                />
              )}
            </Field>
            {flag('deletePlayed')}
            {flag('notifySongChange')}
          </Card>
          <Notice kind="error">{error || loaded.error}</Notice>
          <Button disabled={loaded.loading} onClick={reload}>
            {loaded.loading ? t('common.loading') : t('musicBot.reload')}
          </Button>
        </div>
      )}
    </ListState>
  );
}
