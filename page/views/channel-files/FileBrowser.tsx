import './channel-files.css';
import { type MouseEvent, useEffect, useMemo, useState } from 'react';
import { orvaneInvoke } from '../../bridge';
import { t, useI18n } from '../../i18n';
import { mainKeyOf } from '../../lib/keys';
import { useStoredText, writeSetting } from '../../lib/settings';
import { showFileMenu } from '../../menus/small-menus';
import { BOT_CHANGED } from '../../store/told';
import { EmptyState, Notice, Spinner } from '../../ui';
import { askConfirm, confirmRemoval } from '../../ui/confirm';
import { useWindowConnection } from '../../window/connection';
import { tell } from '../../window/tell';
import { useConnectionLoader } from '../../window/use-loader';
import { DropZone } from './DropZone';
import { EntryList, type View } from './EntryList';
import {
  cleanEntries,
  type Entry,
  insideFolder,
  localFolderOf,
  localPath,
  NOTHING_SELECTED,
  parentFolder,
  type Selection,
  safeLocalName,
  selectAt,
  shownEntries,
  validName,
} from './entries';
import { NewFolderField } from './NewFolderField';
import { Toolbar } from './Toolbar';
import { TransferBar } from './TransferBar';
import { useBatch } from './use-batch';
import { useChannelPassword } from './use-password';

/** Without its path a dropped file is read by the page, which has no room for a film. */
const MAX_READ_BYTES = 32 * 1024 * 1024;
const VIEW_KEY = 'orvane.fileBrowser.view';
const DOWNLOAD_FOLDER_KEY = 'dvk2.fileBrowser.downloadDir';

function useDownloadFolder(): [string, (chosenFile: string) => void] {
  const folder = useStoredText(DOWNLOAD_FOLDER_KEY) ?? '';
  useEffect(() => {
    if (!folder) void orvaneInvoke('app:get-path', 'downloads').then((path) => writeSetting(DOWNLOAD_FOLDER_KEY, path));
  }, [folder]);
  return [folder, (chosenFile) => writeSetting(DOWNLOAD_FOLDER_KEY, localFolderOf(chosenFile))];
}

export interface Channel {
  id: string;
  name: string;
}

interface Props {
  channel: Channel;
  /** Whose playlist takes the files; "" when the window is for the channel alone. */
  botId: string;
  botDatabaseId?: number;
}

export function FileBrowser({ channel, botId, botDatabaseId }: Props) {
  const { t, intlLocale } = useI18n();
  const [folder, setFolder] = useState('/');
  const view: View = useStoredText(VIEW_KEY) === 'list' ? 'list' : 'grid';
  const [selection, setSelection] = useState<Selection>(NOTHING_SELECTED);
  const [field, setField] = useState<'search' | 'new-folder' | 'rename' | null>(null);
  const [search, setSearch] = useState('');
  const [downloadFolder, rememberDownloadFolder] = useDownloadFolder();
  const { busy, error, setError, status, setStatus, batch, begin, each } = useBatch();
  const connection = useWindowConnection();
  const { password, withPassword } = useChannelPassword(channel.name, connection);
  const listing = useConnectionLoader(
    (call) =>
      withPassword((password) =>
        call('connection:list-channel-files', { channelId: channel.id, path: folder, password }),
      ),
    [channel.id, folder],
    { emptiesOnFailure: true },
  );
  const { call } = listing.connection;

  const entries = useMemo(() => cleanEntries(listing.data ?? []), [listing.data]);
  const shown = useMemo(
    () => shownEntries(entries, field === 'search' ? search : '', !!botId, intlLocale),
    [entries, field, search, botId, intlLocale],
  );
  const selected = shown.filter(({ name }) => selection.names.has(name));
  const renaming = field === 'rename' ? selected[0]?.name : undefined;

  const placeOf = ({ name, path }: Entry) => ({ channelId: channel.id, path: path || folder, name });
  const summary = (done: Entry[] | string[], one: string, several: string) => {
    if (done.length > 0) setStatus(done.length === 1 ? one : several);
  };

  function enter(path: string) {
    setSelection(NOTHING_SELECTED);
    setField(null);
    setError('');
    setStatus('');
    if (path === folder) void listing.reload();
    else setFolder(path);
  }

  async function downloadOne(entry: Entry) {
    const destinationPath = await orvaneInvoke('app:show-save-dialog', {
      title: t('channelFiles.saveFileTitle'),
      defaultPath: localPath(downloadFolder, safeLocalName(entry.shownName)),
    });
    if (!destinationPath) return false;
    rememberDownloadFolder(destinationPath);
    await call('connection:download-channel-file', { ...placeOf(entry), destinationPath, password: password() });
  }

  const download = (files: Entry[]) =>
    begin(async () => {
      const done = await each(files, downloadOne, ({ shownName }, problem) =>
        files.length === 1 ? problem : t('channelFiles.downloadFailed', { name: shownName, error: problem }),
      );
      summary(
        done,
        t('channelFiles.downloadStatus', { name: done[0]?.shownName }),
        t('channelFiles.downloadedMultiple', { count: done.length }),
      );
    });

  const nameOf = (source: string | File) => (typeof source === 'string' ? source.split(/[/\\]/).at(-1)! : source.name);

  async function uploadOne(source: string | File) {
    if (
      listing.data?.some(({ name }) => name === nameOf(source)) &&
      !(await mayReplace(nameOf(source), connection.left))
    )
      return false;
    const place = { channelId: channel.id, path: folder, password: password() };
    if (typeof source === 'string') {
      return call('connection:upload-channel-file', { ...place, sourcePath: source });
    }
    if (source.size > MAX_READ_BYTES) throw new Error(t('channelFiles.tooLargeToDrop'));
    const data = new Uint8Array(await source.arrayBuffer());
    return call('connection:upload-channel-file', { ...place, name: source.name, data });
  }

  /** Each is the path of a local file, or a file that was dropped here. */
  const upload = (sources: (string | File)[]) =>
    begin(async () => {
      const done = await each(sources, uploadOne, (source, problem) =>
        t('channelFiles.uploadFailed', { name: nameOf(source), error: problem }),
      );
      setSelection(NOTHING_SELECTED);
      await listing.reload();
      summary(
        done.map(nameOf),
        t('channelFiles.uploadedSingle', { name: done.map(nameOf)[0] }),
        t('channelFiles.uploadedMultiple', { count: done.length }),
      );
    });

  async function chooseUploads() {
    const title = t('channelFiles.uploadFilesTitle');
    const paths = await orvaneInvoke('app:show-open-dialog', { title, multiSelections: true });
    if (Array.isArray(paths) && paths.length > 0) await upload(paths);
  }

  function createFolder(typed: string) {
    const name = validName(typed);
    if (!name) return setError(t('channelFiles.invalidName'));
    return begin(async () => {
      const place = { channelId: channel.id, path: folder, password: password() };
      await call('connection:create-channel-folder', { ...place, name });
      setField(null);
      setStatus(t('channelFiles.folderCreated', { name }));
      await listing.reload();
    });
  }

  async function rename(entry: Entry, typed: string): Promise<boolean> {
    const newName = validName(typed);
    if (!newName) {
      setError(t('channelFiles.invalidName'));
      return false;
    }
    const renamed =
      newName === entry.shownName ||
      (await begin(async () => {
        await call('connection:rename-channel-file', { ...placeOf(entry), newName, password: password() });
        setStatus(t('channelFiles.renamed', { oldName: entry.shownName, newName }));
        setSelection({ names: new Set([newName]), anchor: newName });
        await listing.reload();
      }));
    if (renamed) setField(null);
    return renamed;
  }

  async function remove(doomed: Entry[]) {
    const [{ shownName: name }, count] = [doomed[0], doomed.length];
    const message =
      count === 1
        ? t('channelFiles.deleteConfirmSingle', { name })
        : t('channelFiles.deleteConfirmMultiple', { count });
    if (!(await confirmRemoval(message, connection.left))) return;
    await begin(async () => {
      const done = await each(
        doomed,
        (entry) => call('connection:delete-channel-file', { ...placeOf(entry), password: password() }),
        ({ shownName }, problem) => t('channelFiles.deleteFailed', { name: shownName, error: problem }),
      );
      const gone = new Set(done.map((entry) => entry.name));
      setSelection(({ names }) => ({ names: new Set([...names].filter((left) => !gone.has(left))) }));
      await listing.reload();
      summary(
        done,
        t('channelFiles.deletedSingle', { name: done[0]?.shownName }),
        t('channelFiles.deletedMultiple', { count: done.length }),
      );
    });
  }

  function addToPlaylist(chosen: Entry[]) {
    const songs = chosen.filter(({ kind }) => kind === 'music');
    if (songs.length === 0) return setError(t('channelFiles.noAudioSelected'));
    return begin(async () => {
      const done = await each(
        songs,
        (entry) => call('bot:add-file-song', { botId, botDatabaseId, ...placeOf(entry) }),
        ({ shownName }, problem) => t('channelFiles.addFailed', { name: shownName, error: problem }),
      );
      if (done.length > 0) tell(BOT_CHANGED, null);
      summary(
        done,
        t('channelFiles.addedSingle', { name: done[0]?.shownName }),
        t('channelFiles.addedMultiple', { count: done.length }),
      );
    });
  }

  function open(entry: Entry) {
    if (entry.kind === 'folder') return enter(insideFolder(folder, entry.name));
    return botId ? addToPlaylist([entry]) : download([entry]);
  }

  async function showMenu(entry: Entry, { clientX, clientY }: MouseEvent) {
    if (busy) return;
    const isSelected = selection.names.has(entry.name);
    const targets = isSelected ? selected : [entry];
    if (!isSelected) setSelection(selectAt(selection, shown, entry.name, {}));
    const single = targets.length === 1;
    const can = {
      open: single && entry.kind === 'folder',
      download: !botId && targets.every(({ kind }) => kind !== 'folder'),
      rename: !botId && single,
      delete: !botId,
      addToPlaylist: !!botId && single && entry.kind === 'music',
    };
    const act: Record<string, () => unknown> = {
      'file.open': () => open(entry),
      'file.download': () => download(targets),
      'file.rename': () => setField('rename'),
      'file.delete': () => remove(targets),
      'file.addToPlaylist': () => addToPlaylist(targets),
    };
    const chosen = await showFileMenu(can, clientX, clientY, connection.left);
    if (chosen) await act[chosen]?.();
  }

  function onKeyDown(event: KeyboardEvent) {
    const inField = (event.target as Element).closest?.(
      'input, textarea, select, [role="dialog"], [role="alertdialog"]',
    );
    if (inField || busy || event.defaultPrevented) return;
    const selectAll = (event.ctrlKey || event.metaKey) && mainKeyOf(event) === 'a';
    if (selectAll) setSelection({ names: new Set(shown.map(({ name }) => name)), anchor: shown[0]?.name });
    else if (event.key === 'Delete' && !botId && selected.length > 0) void remove(selected);
    else if (event.key === 'F2' && !botId && selected.length === 1) setField('rename');
    else if (event.key === 'Backspace' && folder !== '/') enter(parentFolder(folder));
    else if (event.key !== 'Enter' || (event.target as Element).closest?.('button')) return;
    else if (selected.length === 1 && (selected[0].kind === 'folder' || !botId)) void open(selected[0]);
    else if (botId && selected.length > 0) void addToPlaylist(selected);
    else return;
    event.preventDefault();
  }
  useEffect(() => {
    window.addEventListener('keydown', onKeyDown);
    return () => window.removeEventListener('keydown', onKeyDown);
  });

  const toggle = (wanted: typeof field) => setField(field === wanted ? null : wanted);
  const problem = error || listing.error;
  return (
    <div className="file-browser-page">
      <Toolbar
        {...{ channel, botId, folder, selected, view, busy, field, search }}
        onFolder={enter}
        onView={(chosen) => writeSetting(VIEW_KEY, chosen)}
        onSearch={setSearch}
        onToggle={toggle}
        onUpload={chooseUploads}
        onDownload={() => download(selected.filter(({ kind }) => kind !== 'folder'))}
        onDelete={() => remove(selected)}
        onAdd={() => addToPlaylist(selected)}
      />
      {field === 'new-folder' && <NewFolderField busy={busy} onCreate={createFolder} onCancel={() => setField(null)} />}
      <DropZone disabled={!!botId || busy} onDrop={upload}>
        {shown.length > 0 ? (
          <EntryList
            label={t('channelFiles.windowTitle', { channel: channel.name })}
            {...{ view, entries: shown, selection, renaming, disabled: busy }}
            onSelect={setSelection}
            onOpen={open}
            onContextMenu={showMenu}
            onRename={rename}
            onRenameEnd={() => setField(null)}
          />
        ) : (
          <EmptyState icon={listing.loading && <Spinner />}>
            {listing.loading ? t('common.loading') : t(listing.error ? 'common.loadFailed' : 'channelFiles.noFiles')}
          </EmptyState>
        )}
      </DropZone>
      {problem ? <Notice kind="error">{problem}</Notice> : status && <Notice kind="success">{status}</Notice>}
      <TransferBar batch={batch} />
      <Footer {...{ botId, shown, downloadFolder }} selectedCount={selected.length} />
    </div>
  );
}

/** The file may be somebody else's. */
const mayReplace = (name: string, signal: AbortSignal) =>
  askConfirm({
    title: t('common.replace'),
    message: t('channelFiles.replaceConfirm', { name }),
    confirmLabel: t('common.replace'),
    danger: true,
    signal,
  });

function Footer(props: { botId: string; shown: Entry[]; downloadFolder: string; selectedCount: number }) {
  const { t } = useI18n();
  const folders = props.shown.filter(({ kind }) => kind === 'folder').length;
  const files = props.shown.length - folders;
  const count = {
    folders,
    files,
    selected: props.selectedCount > 0 ? t('channelFiles.selectedCount', { count: props.selectedCount }) : '',
  };
  const what = folders > 0 && files > 0 ? 'countFoldersAndFiles' : folders > 0 ? 'countFolders' : 'countFiles';
  return (
    <footer className="file-footer">
      <span>{props.botId ? t('channelFiles.pickHint') : t('channelFiles.footerShortcuts')}</span>
      {!props.botId && (
        <span className="yorn-ellipsis" dir="auto" title={props.downloadFolder}>
          {t('channelFiles.footerDownloads', { dir: props.downloadFolder || '—' })}
        </span>
      )}
      <span className="file-count">{t(`channelFiles.${what}`, count)}</span>
    </footer>
  );
}
