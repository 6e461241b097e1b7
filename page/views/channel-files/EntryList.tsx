import { type KeyboardEvent, type MouseEvent, useEffect, useId, useLayoutEffect, useRef, useState } from 'react';
import { useI18n } from '../../i18n';
import { useStoredText, writeSetting } from '../../lib/settings';
import { classes, formatBytes, indexAfterKey, lineOf, SIZE_RULES } from '../../ui';
import { isOnRows, useRowFocus } from '../../ui/row-focus';
import { SpriteIcon } from '../../ui/SpriteIcon';
import { type Entry, extensionOf, LONGEST_NAME, selectAt, timeText } from './entries';
import type { Files } from './use-files';

const VIEW_KEY = 'orvane.fileBrowser.view';
export const useView = () => (useStoredText(VIEW_KEY) === 'list' ? 'list' : 'grid');
export const chooseView = (view: ReturnType<typeof useView>) => writeSetting(VIEW_KEY, view);

interface Props {
  files: Files;
  /** Those that the search leaves. */
  entries: Entry[];
  /** The name of the entry that is being renamed. */
  renaming?: string;
  onOpen(entry: Entry): void;
  onContextMenu(entry: Entry, event: MouseEvent): void;
}

const ICONS = { folder: 'client-folder', music: 'client-music', archive: 'client-archive', file: 'client-file' };

/** How many tiles stand in a row. */
function columnsOf(list: HTMLElement): number {
  const tiles = [...list.querySelectorAll<HTMLElement>('[role="option"]')];
  const second = tiles.findIndex((tile) => tile.offsetTop !== tiles[0].offsetTop);
  return second === -1 ? tiles.length : second;
}

export function EntryList({ files, entries, renaming, onOpen, onContextMenu }: Props) {
  const { t } = useI18n();
  const view = useView();
  const { selection, setSelection, busy } = files;
  const id = useId();
  const list = useRef<HTMLDivElement>(null);
  const clicks = useRef({ name: '', count: 0 });
  const current = entries.findIndex((entry) => entry.name === selection.anchor);

  useEffect(() => {
    document.getElementById(`${id}-${current}`)?.scrollIntoView?.({ block: 'nearest' });
  }, [id, current]);
  const focus = useRowFocus(list, current >= 0 ? `${id}-${current}` : undefined);

  // What had the focus may have gone with it: the folder that was left, or the field for a new name.
  useEffect(() => {
    if (!renaming && document.activeElement === document.body) list.current?.focus();
  }, [renaming]);

  function onKeyDown(event: KeyboardEvent<HTMLElement>) {
    if (!isOnRows(event) || busy || event.ctrlKey || event.metaKey) return;
    let next = indexAfterKey(event, current, entries.length);
    if (view === 'grid') {
      const columns = columnsOf(event.currentTarget);
      const rows: Record<string, number> = { ArrowUp: -columns, ArrowDown: columns };
      next = rows[event.key] ? current + rows[event.key] : indexAfterKey(event, current, entries.length, 'horizontal');
      if (current === -1 && next !== undefined) next = 0;
    }
    if (next === undefined) return;
    event.preventDefault();
    if (entries[next]) setSelection(selectAt(selection, entries, entries[next].name, {}));
  }

  function click(entry: Entry, event: MouseEvent) {
    if (busy || renaming === entry.name) return;
    const { detail, ctrlKey, metaKey, shiftKey } = event;
    const goesOn = detail > 1 && clicks.current.name === entry.name;
    clicks.current = { name: entry.name, count: goesOn ? clicks.current.count + 1 : 1 };
    // Soon after those that have opened the folder, the web view counts on, and tells of no double click.
    if (clicks.current.count === 2 && detail > 2) return onOpen(entry);
    setSelection(selectAt(selection, entries, entry.name, { toggle: ctrlKey || metaKey, range: shiftKey }));
  }

  function typeText({ kind, name }: Entry): string {
    if (kind === 'folder') return t('channelFiles.folder');
    const extension = extensionOf(name);
    return t('channelFiles.file') + (extension && ` (.${extension})`);
  }

  return (
    <div
      ref={list}
      className={classes('file-entries', `is-${view}`)}
      role="listbox"
      aria-multiselectable
      aria-label={t('channelFiles.windowTitle', { channel: files.channel.name })}
      aria-disabled={busy}
      onKeyDown={onKeyDown}
      {...focus}
    >
      {view === 'list' && (
        <div className="file-head" aria-hidden>
          <span>{t('channelFiles.column.name')}</span>
          <span>{t('channelFiles.column.size')}</span>
          <span>{t('channelFiles.column.type')}</span>
          <span>{t('channelFiles.column.modified')}</span>
        </div>
      )}
      {entries.map((entry, index) => (
        <div
          // The web view would keep the height that a tile had.
          key={`${view}/${entry.name}`}
          id={`${id}-${index}`}
          className={classes('file-entry yorn-choosable', selection.names.has(entry.name) && 'selected')}
          role="option"
          tabIndex={-1}
          aria-selected={selection.names.has(entry.name)}
          title={entry.shownName}
          onClick={(event) => click(entry, event)}
          onDoubleClick={() => busy || renaming === entry.name || onOpen(entry)}
          onContextMenu={(event) => onContextMenu(entry, event)}
        >
          <SpriteIcon id={ICONS[entry.kind]} size={view === 'grid' ? 28 : 16} />
          {renaming === entry.name ? (
            <RenameField entry={entry} files={files} />
          ) : (
            <span className="file-name" dir="auto">
              {lineOf(entry.shownName)}
            </span>
          )}
          {view === 'list' && (
            <>
              <span dir="auto">{entry.kind === 'folder' ? '' : formatBytes(entry.size, SIZE_RULES.file)}</span>
              <span>{typeText(entry)}</span>
              <span>{timeText(entry.datetime)}</span>
            </>
          )}
        </div>
      ))}
    </div>
  );
}

function RenameField({ entry, files }: { entry: Entry; files: Files }) {
  const { t } = useI18n();
  const [name, setName] = useState(entry.shownName);
  const field = useRef<HTMLInputElement>(null);
  // Leaving the field commits too, and it is left on Enter and on Escape as well.
  const settled = useRef(false);

  useLayoutEffect(() => {
    const stem = entry.kind === 'folder' ? 0 : entry.shownName.lastIndexOf('.');
    field.current?.focus();
    field.current?.setSelectionRange(0, stem > 0 ? stem : entry.shownName.length);
  }, [entry]);

  async function commit() {
    if (settled.current) return;
    settled.current = true;
    if (!(await files.rename(entry, name))) settled.current = false;
  }

  return (
    <input
      ref={field}
      className="yorn-input"
      aria-label={t('channelFiles.renameTitle')}
      spellCheck={false}
      maxLength={LONGEST_NAME}
      value={name}
      onChange={(event) => setName(event.target.value.replace(/[/\\]/g, ''))}
      onBlur={commit}
      onKeyDown={(event) => {
        if (event.key === 'Enter') void commit();
        if (event.key !== 'Escape') return;
        event.preventDefault();
        settled.current = true;
        files.setField(null);
      }}
    />
  );
}
