import { useEffect, useMemo, useState } from 'react';
import { orvaneInvoke } from '../../bridge';
import { isTakenFileNameError } from '../../bridge/errors';
import { t } from '../../i18n';
import { useStoredText, writeSetting } from '../../lib/settings';
import { BOT_CHANGED } from '../../store/told';
import { askConfirm, confirmRemoval } from '../../ui/confirm';
import { useWindowConnection } from '../../window/connection';
import { tell } from '../../window/tell';
import { useConnectionLoader } from '../../window/use-loader';
import {
  cleanEntries,
  type Entry,
  localFolderOf,
  localPath,
  NOTHING_SELECTED,
  safeLocalName,
  type Selection,
  validName,
} from './entries';
import { LATER, listed, useBatch } from './use-batch';
import { useChannelPassword } from './use-password';
import { ADDING, DELETING, DOWNLOADING, UPLOADING } from './works';

/** Without its path a dropped file is read by the page, which has no room for a film. */
const MAX_READ_BYTES = 32 * 1024 * 1024;
const DOWNLOAD_FOLDER_KEY = 'dvk2.fileBrowser.downloadDir';

export interface Channel {
  id: string;
  name: string;
}

export interface FilesOf {
  channel: Channel;
  /** Whose playlist takes the files; "" when the window is for the channel alone. */
  botId: string;
  botDatabaseId?: number;
}

function useDownloadFolder(): [string, (chosen: string) => void] {
  const folder = useStoredText(DOWNLOAD_FOLDER_KEY) ?? '';
  useEffect(() => {
    if (!folder) void orvaneInvoke('app:get-path', 'downloads').then((path) => writeSetting(DOWNLOAD_FOLDER_KEY, path));
  }, [folder]);
  return [folder, (chosen) => writeSetting(DOWNLOAD_FOLDER_KEY, chosen)];
}

const shownNameOf = ({ shownName }: Entry) => shownName;
const nameOfSource = (source: string | File) =>
  typeof source === 'string' ? source.split(/[/\\]/).at(-1)! : source.name;

/** They may be somebody else's. */
const mayReplace = (names: string[], signal: AbortSignal) =>
  askConfirm({
    title: t('common.replace'),
    message:
      names.length === 1
        ? t('channelFiles.replaceConfirm', { name: names[0] })
        : t('channelFiles.replaceSeveral', { count: names.length, names: listed(names) }),
    confirmLabel: t('common.replace'),
    danger: true,
    signal,
  });

/** The folder that is shown, what is chosen in it, and what can be done there. */
export function useFiles(of: FilesOf) {
  const { channel, botId, botDatabaseId } = of;
  const [folder, setFolder] = useState('/');
  const [selection, setSelection] = useState<Selection>(NOTHING_SELECTED);
  const [field, setField] = useState<'search' | 'new-folder' | 'rename' | null>(null);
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

  const here = () => ({ channelId: channel.id, path: folder, password: password() });
  const placeOf = ({ name, path }: Entry) => ({ channelId: channel.id, path: path || folder, name });

  function enter(path: string) {
    setSelection(NOTHING_SELECTED);
    setField(null);
    setError('');
    setStatus('');
    if (path === folder) void listing.reload();
    else setFolder(path);
  }

  function deselect(done: Entry[]) {
    const gone = new Set(done.map(({ name }) => name));
    setSelection(({ names }) => ({ names: new Set([...names].filter((left) => !gone.has(left))) }));
  }

  /** One is asked for by its name, several by their folder, where none takes another file's place. */
  async function placesFor(files: Entry[]) {
    const pathIn = (parent: string, { shownName }: Entry) => localPath(parent, safeLocalName(shownName));
    if (files.length === 1) {
      const defaultPath = pathIn(downloadFolder, files[0]);
      const place = await call('app:show-download-dialog', { title: t('channelFiles.saveFileTitle'), defaultPath });
      return place ? [place] : [];
    }
    const title = t('channelFiles.saveFilesTitle', { count: files.length });
    const folder = await call('app:show-open-dialog', { title, defaultPath: downloadFolder, directory: true });
    if (typeof folder !== 'string') return [];
    return files.map((file) => ({ destinationPath: pathIn(folder, file), replaces: false }));
  }

  function download(files: Entry[]) {
    const work = files.length === 1 ? { ...DOWNLOADING, failure: (_: string, error: string) => error } : DOWNLOADING;
    return begin(async () => {
      const places = await placesFor(files);
      if (places.length === 0) return false;
      rememberDownloadFolder(localFolderOf(places[0].destinationPath));
      const done = await each(work, files, shownNameOf, (file) =>
        call('connection:download-channel-file', {
          ...placeOf(file),
          ...places[files.indexOf(file)],
          password: password(),
        }),
      );
      if (done.length < files.length) deselect(done); // the same button tries the others again
    });
  }

  /** Each is the path of a local file, or a file that was dropped here. */
  async function uploadEach(sources: (string | File)[]) {
    const place = here();
    // Where nobody may look, the server itself says which names are taken.
    const inFolder = await call('connection:list-channel-files', place).catch(() => []);
    const taken = new Set(inFolder.map(({ name }) => name));
    const isTaken = (source: string | File) => taken.has(nameOfSource(source));
    const known = sources.filter(isTaken);
    // What somebody else has stored since.
    const late: (string | File)[] = [];
    const answers = new Map<string | File, Promise<boolean>>();

    function askAbout(files: (string | File)[]) {
      const answer = mayReplace(files.map(nameOfSource), connection.left);
      for (const file of files) answers.set(file, answer);
    }

    async function uploadOne(source: string | File) {
      if (late.includes(source) && !answers.has(source)) askAbout(late);
      const answer = answers.get(source);
      if (answer && !(await answer)) {
        if (sources.length === 1) return false;
        throw new Error(t('channelFiles.notReplaced'));
      }
      try {
        await send(source, { ...place, replaces: answer !== undefined });
      } catch (error) {
        if (answer || !isTakenFileNameError(error)) throw error;
        late.push(source);
        return LATER;
      }
    }

    if (known.length > 0) askAbout(known);
    // What is new needn't wait for the answer.
    const queue = [...sources.filter((source) => !isTaken(source)), ...known];
    await each(UPLOADING, queue, nameOfSource, uploadOne);
    setSelection(NOTHING_SELECTED);
    await listing.reload();
  }

  async function send(source: string | File, place: ReturnType<typeof here> & { replaces: boolean }) {
    if (typeof source === 'string') return call('connection:upload-channel-file', { ...place, sourcePath: source });
    if (source.size > MAX_READ_BYTES) throw new Error(t('channelFiles.tooLargeToDrop'));
    const data = new Uint8Array(await source.arrayBuffer());
    return call('connection:upload-channel-file', { ...place, name: source.name, data });
  }

  const upload = (sources: (string | File)[]) => begin(() => uploadEach(sources));

  const chooseUploads = () =>
    begin(async () => {
      const title = t('channelFiles.uploadFilesTitle');
      const paths = await call('app:show-open-dialog', { title, multiSelections: true });
      if (Array.isArray(paths) && paths.length > 0) await uploadEach(paths);
    });

  function createFolder(typed: string) {
    const name = validName(typed);
    if (!name) return setError(t('channelFiles.invalidName'));
    return begin(async () => {
      await call('connection:create-channel-folder', { ...here(), name });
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
    const [{ shownName: name, kind }, ...others] = doomed;
    const message = others.length
      ? t('channelFiles.deleteConfirmMultiple', { count: doomed.length })
      : t(kind === 'folder' ? 'channelFiles.deleteConfirmFolder' : 'channelFiles.deleteConfirmSingle', { name });
    if (!(await confirmRemoval(message, connection.left))) return;
    const removeOne = (entry: Entry) =>
      call('connection:delete-channel-file', { ...placeOf(entry), password: password() });
    await begin(async () => {
      deselect(await each(DELETING, doomed, shownNameOf, removeOne));
      await listing.reload();
    });
  }

  function addToPlaylist(chosen: Entry[]) {
    const songs = chosen.filter(({ kind }) => kind === 'music');
    if (songs.length === 0) return setError(t('channelFiles.noAudioSelected'));
    const addOne = (song: Entry) => call('bot:add-file-song', { botId, botDatabaseId, ...placeOf(song) });
    return begin(async () => {
      if ((await each(ADDING, songs, shownNameOf, addOne)).length > 0) tell(BOT_CHANGED, null);
    });
  }

  return {
    ...of,
    ...{ folder, listing, entries, selection, setSelection, field, setField, downloadFolder },
    ...{ busy, error, status, batch, left: connection.left },
    ...{ enter, download, upload, chooseUploads, createFolder, rename, remove, addToPlaylist },
  };
}

export type Files = ReturnType<typeof useFiles>;
