import './channel-files.css';
import { type MouseEvent, useLayoutEffect, useMemo, useState } from 'react';
import { filesIn, holdsFiles } from '../../bridge';
import { useI18n } from '../../i18n';
import { mainKeyOf } from '../../lib/keys';
import { showFileMenu } from '../../menus/small-menus';
import { EmptyState, Notice, Spinner } from '../../ui';
import { useDropTarget } from '../../ui/use-drop-target';
import { EntryList } from './EntryList';
import { type Entry, insideFolder, parentFolder, selectAt, shownEntries } from './entries';
import { NewFolderField } from './NewFolderField';
import { ProgressBar } from './ProgressBar';
import { Toolbar } from './Toolbar';
import { type FilesOf, useFiles } from './use-files';

export function FileBrowser(of: FilesOf) {
  const { t, intlLocale } = useI18n();
  const [search, setSearch] = useState('');
  const files = useFiles(of);
  const { folder, listing, entries, selection, setSelection, field, setField, busy, status, left } = files;
  const { botId, enter, download, remove, addToPlaylist } = files;

  const shown = useMemo(
    () => shownEntries(entries, field === 'search' ? search : '', !!botId, intlLocale),
    [entries, field, search, botId, intlLocale],
  );
  const selected = shown.filter(({ name }) => selection.names.has(name));
  const renaming = field === 'rename' ? selected[0]?.name : undefined;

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
    const chosen = await showFileMenu(can, clientX, clientY, left);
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
  // Not a moment after the entries show: the next key would act on those before.
  useLayoutEffect(() => {
    window.addEventListener('keydown', onKeyDown);
    return () => window.removeEventListener('keydown', onKeyDown);
  });

  const drop = useDropTarget(
    (data) => !botId && !busy && holdsFiles(data),
    'copy',
    (data) => {
      const dropped = filesIn(data);
      if (dropped.length > 0) void files.upload(dropped);
    },
  );

  // Where one may store files but not look, the list fails all the same.
  const problem = files.error || (!status && listing.error);
  return (
    <div className="file-browser-page yorn-layout">
      <Toolbar files={files} selected={selected} search={search} onSearch={setSearch} />
      {field === 'new-folder' && (
        <NewFolderField busy={busy} onCreate={files.createFolder} onCancel={() => setField(null)} />
      )}
      <div className="file-drop-zone" {...drop.handlers}>
        {shown.length > 0 ? (
          <EntryList files={files} entries={shown} renaming={renaming} onOpen={open} onContextMenu={showMenu} />
        ) : (
          <EmptyState icon={listing.loading && <Spinner />}>
            {listing.loading ? t('common.loading') : t(listing.error ? 'common.loadFailed' : 'channelFiles.noFiles')}
          </EmptyState>
        )}
        {drop.over && <div className="file-drop-overlay">{t('channelFiles.dropOverlay')}</div>}
      </div>
      <Notice kind="error">{problem}</Notice>
      <Notice kind="success">{status}</Notice>
      <ProgressBar key={files.batch?.index} batch={files.batch} />
      <Footer {...{ botId, shown }} downloadFolder={files.downloadFolder} selectedCount={selected.length} />
    </div>
  );
}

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
