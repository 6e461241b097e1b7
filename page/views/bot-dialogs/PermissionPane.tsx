import { useRef, useState } from 'react';
import { errorText } from '../../bridge/errors';
import { t } from '../../i18n';
import { wholeNumberIn } from '../../lib/numbers';
import { Button, CommitField, Form, ListState, Notice, Row, TextField } from '../../ui';
import type { ConnectionCall } from '../../window/connection';
import { useAction } from '../../window/use-action';
import { useConnectionLoader } from '../../window/use-loader';
import { useSavedOnClose } from '../../window/use-window';

type Values = Record<string, number>;

export interface Permissions {
  general: Values;
  /** The client that was asked about. */
  clientId?: number;
  client?: Values;
}

interface PermissionChange {
  permission: string;
  value: number | null;
  clientDatabaseId?: number;
}

interface Props {
  /** What the permissions are of. */
  subject: string | number;
  /** Of a bot with its playlist, or of a playlist alone. */
  ofBot?: boolean;
  load(call: ConnectionCall, client: string): Promise<Permissions>;
  listClients(call: ConnectionCall): Promise<number[]>;
  set(call: ConnectionCall, change: PermissionChange): Promise<unknown>;
}

// Label, the power that is needed, and the power that a client has. A row with the label alone is a heading.
const ROWS: [label: string, needed?: string, own?: string][] = [
  ['botPermissions'],
  ['renameBot', 'i_client_music_needed_rename_power', 'i_client_music_rename_power'],
  ['modifyBotPerms', 'i_client_music_needed_modify_power', 'i_client_music_modify_power'],
  ['deleteBot', 'i_client_music_needed_delete_power', 'i_client_music_delete_power'],
  ['playlistPermissions'],
  ['viewSongs', 'i_playlist_needed_view_power', 'i_playlist_view_power'],
  ['editPlaylistSettings', 'i_playlist_needed_modify_power', 'i_playlist_modify_power'],
  ['viewPlaylistPerms', '', ''],
  ['editPlaylistPerms', 'i_playlist_needed_permission_modify_power', 'i_playlist_permission_modify_power'],
  ['addSong', 'i_playlist_song_needed_add_power', 'i_playlist_song_add_power'],
  ['moveSong', 'i_playlist_song_needed_move_power', 'i_playlist_song_move_power'],
  ['removeSong', 'i_playlist_song_needed_remove_power', 'i_playlist_song_remove_power'],
];

export function PermissionPane({ subject, ofBot, load, listClients, set }: Props) {
  const [typed, setTyped] = useState('');
  const [client, setClient] = useState('');
  const [clients, setClients] = useState<number[]>();
  const loaded = useConnectionLoader((call) => load(call, client), [subject, client]);
  const { busy, error, run } = useAction();
  const [refusal, setRefusal] = useState('');
  const savedOnClose = useSavedOnClose();
  const lastChange = useRef<Promise<unknown>>(Promise.resolve());
  const { call } = loaded.connection;
  const { general = {}, clientId, client: own = {} } = loaded.data ?? {};
  const rows = ofBot ? ROWS : ROWS.filter(([, needed]) => needed?.startsWith('i_playlist_'));

  function choose(wanted: string) {
    setTyped(wanted);
    if (wanted.trim() === client) void loaded.reload();
    else setClient(wanted.trim());
  }

  /** The old value shows until the server has taken the new one. */
  function change(permission: string, old: number | undefined, typed: string, clientDatabaseId?: number) {
    const value = typed.trim() === '' ? null : wholeNumberIn(typed);
    if (value === undefined || value === (old ?? null)) return false;
    setRefusal('');
    // One after the other: whoever goes on to the next cell types there already.
    const before = lastChange.current.catch(() => {});
    const sent = savedOnClose(before.then(() => set(call, { permission, value, clientDatabaseId })));
    lastChange.current = sent;
    void sent
      .catch((failure) => setRefusal(errorText(failure)))
      .then(() => (lastChange.current === sent ? loaded.reload() : undefined));
    return false;
  }

  const cell = (permission: string | undefined, values: Values, label: string, of?: number) => (
    <td>
      {permission && (
        <CommitField
          aria-label={`${label}: ${permission}`}
          inputMode="numeric"
          value={`${values[permission] ?? ''}`}
          onCommit={(typed) => change(permission, values[permission], typed, of)}
        />
      )}
    </td>
  );

  return (
    <div className="bot-permissions yorn-stack">
      <Form className="yorn-row" onSubmit={() => choose(typed)}>
        <TextField
          label={t('musicBot.perm.searchClient')}
          placeholder={t('musicBot.perm.searchPlaceholder')}
          value={typed}
          onChange={setTyped}
        />
        <Button type="submit" disabled={loaded.loading}>
          {t('musicBot.search')}
        </Button>
        <Button disabled={busy} onClick={() => run(async () => setClients(await listClients(call)))}>
          {t('musicBot.listClients')}
        </Button>
      </Form>
      {clients && (
        <Row className="is-wrapping">
          {clients.length === 0 && <span className="yorn-hint">{t('musicBot.noClientsWithPermissions')}</span>}
          {clients.map((id) => (
            <Button key={id} variant="quiet" onClick={() => choose(`${id}`)}>
              #{id}
            </Button>
          ))}
        </Row>
      )}
      <Notice kind="error">{error || refusal || (loaded.data && loaded.error)}</Notice>
      <ListState of={loaded} count={loaded.data ? 1 : 0} empty="">
        <table>
          <thead>
            <tr>
              <th>{t('musicBot.perm.permissionColumn')}</th>
              <th>{t('musicBot.perm.requiredValue')}</th>
              {clientId !== undefined && <th>{t('musicBot.perm.clientColumn', { id: clientId })}</th>}
            </tr>
          </thead>
          <tbody>
            {rows.map(([name, needed, power]) =>
              needed === undefined ? (
                <tr key={name}>
                  <th colSpan={3}>{t(`musicBot.perm.${name}`)}</th>
                </tr>
              ) : (
                <tr key={name}>
                  <td>{t(`musicBot.perm.${name}`)}</td>
                  {cell(needed, general, t('musicBot.perm.requiredValue'))}
                  {clientId !== undefined &&
                    cell(power, own, t('musicBot.perm.clientColumn', { id: clientId }), clientId)}
                </tr>
              ),
            )}
          </tbody>
        </table>
      </ListState>
    </div>
  );
}
