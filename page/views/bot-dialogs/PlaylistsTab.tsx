import { useEffect, useState } from 'react';
import type { PlaylistEntry } from '../../contract';
import { t } from '../../i18n';
import { databaseIdIn } from '../../services/permissions/database-id';
import { Button, List, ListState, Notice, Row, Segmented, Stack, TextArea, TextField } from '../../ui';
import { askConfirm } from '../../ui/confirm';
import { type ConnectionCall, useServerDraft } from '../../window/connection';
import { sendFrom } from '../../window/drafts';
import { useAction } from '../../window/use-action';
import { useConnectionLoader } from '../../window/use-loader';
import { PermissionPane } from './PermissionPane';

const text = (value: unknown) => (typeof value === 'string' ? value : '');

const nameOf = ({ title, id }: PlaylistEntry) => title || `#${id}`;

/** All playlists of the server. At first the bot's own is chosen. */
export function PlaylistsTab({ botDatabaseId }: { botDatabaseId?: number }) {
  const loaded = useConnectionLoader((call) => call('bot:playlist-list'));
  const { busy, error, run } = useAction();
  const [chosen, setChosen] = useState<number>();
  const [page, setPage] = useState<'details' | 'permissions'>('details');
  const { call } = loaded.connection;
  const playlists = loaded.data ?? [];
  const own = playlists.find((playlist) => playlist.botDatabaseId === botDatabaseId);
  const playlist = playlists.find(({ id }) => id === chosen) ?? own ?? playlists.at(0);

  const create = () =>
    run(async () => {
      const id = await call('bot:playlist-create');
      await loaded.reload();
      setChosen(id);
    });

  return (
    <div className="bot-playlists">
      <Stack>
        <ListState of={loaded} count={playlists.length} empty={t('musicBot.noPlaylists')}>
          <List
            label={t('musicBot.playlistsTab')}
            items={playlists}
            idOf={({ id }) => `${id}`}
            selectedId={playlist ? `${playlist.id}` : null}
            onSelect={({ id }) => setChosen(id)}
          >
            {nameOf}
          </List>
        </ListState>
        <Button disabled={busy} onClick={create}>
          {t('musicBot.createPlaylist')}
        </Button>
        <Notice kind="error">{error}</Notice>
      </Stack>
      {playlist && (
        <Stack>
          <Segmented
            label={t('musicBot.playlistsTab')}
            value={page}
            options={[
              { value: 'details', label: t('musicBot.playlistDetails') },
              { value: 'permissions', label: t('musicBot.permissionsTab') },
            ]}
            onChange={setPage}
          />
          {page === 'details' ? (
            <Details key={playlist.id} playlist={playlist} onChanged={loaded.reload} />
          ) : (
            <PermissionPane
              key={playlist.id}
              subject={playlist.id}
              load={(ask, client) => loadPermissions(ask, playlist.id, client)}
              listClients={(ask) => ask('bot:playlist-permission-clients', { playlistId: playlist.id })}
              set={(ask, change) => ask('bot:playlist-set-permission', { playlistId: playlist.id, ...change })}
            />
          )}
        </Stack>
      )}
    </div>
  );
}

async function loadPermissions(call: ConnectionCall, playlistId: number, typed: string) {
  const clientId = /^\d*$/.test(typed)
    ? Number(typed) || undefined
    : databaseIdIn(await call('permissions:resolve-client-database-id', { uniqueId: typed }));
  const permissions = await call('bot:playlist-permissions', { playlistId, clientDatabaseId: clientId });
  return { ...permissions, clientId };
}

function Details({ playlist, onChanged }: { playlist: PlaylistEntry; onChanged(): Promise<void> }) {
  const playlistId = playlist.id;
  const listed = playlist.title ?? '';
  const { data, error, connection } = useConnectionLoader(
    async (call) => {
      const info = await call('bot:playlist-info', { playlistId });
      return { title: text(info.playlist_title) || listed, description: text(info.playlist_description) };
    },
    [playlistId],
  );
  const draft = useServerDraft(['playlist', playlistId], { title: listed, description: '' });
  const { receive, value, set, changes } = draft;
  const action = useAction('', { holdsWindow: true });

  useEffect(() => {
    if (data) receive(data);
  }, [receive, data]);

  async function send() {
    const wanted = { playlistId, seen: listed, ...changes, title: changes.title?.trim() };
    await connection.call('bot:playlist-edit', wanted);
    draft.saved(changes);
  }

  const save = () => action.run(() => sendFrom(draft.place, send)).finally(onChanged); // also when it has another title by now

  async function remove() {
    const question = { title: nameOf(playlist), message: t('musicBot.deletePlaylistConfirm'), signal: connection.left };
    if (!(await askConfirm({ ...question, confirmLabel: t('common.delete'), danger: true }))) return;
    await action.run(async () => {
      await connection.call('bot:playlist-delete', { playlistId, seen: listed });
      await onChanged();
    });
  }

  return (
    <>
      <TextField
        label={t('musicBot.playlistTitle')}
        maxLength={128}
        disabled={action.busy}
        value={value.title}
        onChange={(title) => set({ title })}
      />
      <TextArea
        label={t('musicBot.playlistDescription')}
        maxLength={1024}
        rows={5}
        disabled={action.busy}
        value={value.description}
        onChange={(description) => set({ description })}
      />
      <Notice kind="error">{action.error || error}</Notice>
      <Row>
        <Button variant="primary" disabled={action.busy || !draft.changed || !value.title.trim()} onClick={save}>
          {t('common.save')}
        </Button>
        <Button variant="danger" disabled={action.busy} onClick={remove}>
          {t('common.delete')}
        </Button>
      </Row>
    </>
  );
}
