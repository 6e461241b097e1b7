import { useState } from 'react';
import { t } from '../../i18n';
import { UNTIL_ANSWERED } from '../../lib/endings';
import { useSoundPacks } from '../../services/sounds/use-sound-packs';
import {
  createSoundPackFolder,
  deleteImportedSoundPack,
  importSoundPack,
  openSoundPackFolder,
  playSound,
} from '../../store/sounds';
import { Button, EmptyState, matchesSearch, Notice, Row, SearchField } from '../../ui';
import { confirmRemoval } from '../../ui/confirm';
import { prompt } from '../../window/prompt';
import { entriesOf, type Page } from './page';
import { Group, SwitchRow } from './rows';
import { SoundPackSelect } from './SoundPackSelect';
import { useOperation } from './use-operation';

const EVENTS = [
  'sound.test',
  'sound.egg',
  'away_activated',
  'away_deactivated',
  'microphone.muted',
  'microphone.activated',
  'sound.muted',
  'sound.activated',
  'connection.connected',
  'connection.disconnected',
  'connection.disconnected.timeout',
  'connection.refused',
  'connection.banned',
  'server.edited',
  'server.edited.self',
  'server.kicked',
  'channel.created',
  'channel.moved',
  'channel.joined',
  'channel.kicked',
  'channel.edited',
  'channel.edited.self',
  'channel.deleted',
  'user.moved',
  'user.moved.self',
  'user.joined',
  'user.left',
  'user.poked.self',
  'message.received',
  'message.sent',
  'whisper.received',
  'file.download.finished',
  'file.upload.finished',
];

function PackGroup() {
  const text = (name: string) => t(`settings.sounds.${name}`);
  const { selected, active } = useSoundPacks();
  const { busy, doing, error, run } = useOperation();
  const isImported = active?.source === 'imported';

  async function create() {
    const initialValue = text('createFolderDefault');
    const label = text('createFolderPrompt');
    const question = { title: text('createFolderTitle'), label, initialValue, allowEmpty: true };
    const name = await prompt({ ...question, signal: UNTIL_ANSWERED });
    if (name === null) return;
    await run('create', text('createFolderFailed'), () => createSoundPackFolder(name.trim() || initialValue));
  }

  async function remove() {
    if (!(await confirmRemoval(t('settings.sounds.deleteConfirm', { name: active!.name }), UNTIL_ANSWERED))) return;
    await run('delete', text('deleteFailed'), () => deleteImportedSoundPack(selected));
  }

  async function importAndPlay() {
    await importSoundPack();
    await playSound('sound.test');
  }

  return (
    <Group title={text('packTitle')} description={text('packDescription')}>
      <SoundPackSelect
        label={text('activePack')}
        hint={isImported ? `${active!.name} ${text('importedSuffix')}` : undefined}
      />
      <Row className="is-wrapping">
        <Button onClick={() => playSound('sound.test')}>{text('playTest')}</Button>
        <Button disabled={busy} onClick={() => run('open', text('openFolderFailed'), openSoundPackFolder)}>
          {text('openFolder')}
        </Button>
        <Button disabled={busy} onClick={create}>
          {text('createFolder')}
        </Button>
        <Button disabled={busy} onClick={() => run('import', text('importFailed'), importAndPlay)}>
          {doing === 'import' ? text('pleaseWait') : text('importTs3')}
        </Button>
        {isImported && (
          <Button disabled={busy} onClick={remove}>
            {text('deleteFolder')}
          </Button>
        )}
      </Row>
      <p className="yorn-hint">{text('tip')}</p>
      <Notice kind="error">{error}</Notice>
    </Group>
  );
}

function SoundsPage() {
  const text = (name: string) => t(`settings.sounds.${name}`);
  const [filter, setFilter] = useState('');
  const shown = EVENTS.filter((event) => matchesSearch(filter, event));
  return (
    <>
      <PackGroup />
      <Group title={text('listTitle')} description={text('listDescription')}>
        <SearchField label={text('searchPlaceholder')} value={filter} onChange={setFilter} />
        {shown.length === 0 && <EmptyState>{text('empty')}</EmptyState>}
        <div className="settings-sounds">
          {shown.map((event) => (
            <Button key={event} variant="quiet" onClick={() => playSound(event)}>
              <span className="yorn-ellipsis yorn-spacer" dir="auto">
                {event}
              </span>{' '}
              <span aria-hidden>▶</span>
            </Button>
          ))}
        </div>
      </Group>
      <Group title={text('playback')}>
        <SwitchRow setting="sounds.overlap" fallback={false} label={text('overlap')} hint={text('overlapHint')} />
        <p className="yorn-hint">{text('deafSuppressHint')}</p>
      </Group>
    </>
  );
}

export const soundsPage: Page = {
  id: 'sounds',
  icon: 'M8 15.5V4.5l8-2v11M8 15.5a2.2 2.2 0 1 1-4.4 0 2.2 2.2 0 0 1 4.4 0zM16 13.5a2.2 2.2 0 1 1-4.4 0 2.2 2.2 0 0 1 4.4 0z',
  entries: [
    ...entriesOf('sounds', 'packTitle', 'activePack', 'playTest', 'openFolder', 'createFolder', 'importTs3'),
    ...entriesOf('sounds', 'listTitle'),
    ...entriesOf('sounds', 'playback', ['overlap', 'overlapHint']),
  ],
  View: SoundsPage,
};
