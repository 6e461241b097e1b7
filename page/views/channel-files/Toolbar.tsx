import { useEffect, useState } from 'react';
import { orvaneInvoke } from '../../bridge';
import { useI18n } from '../../i18n';
import { findNode } from '../../services/tree/nodes';
import { IconButton, SearchField, Spacer } from '../../ui';
import { SpriteIcon } from '../../ui/SpriteIcon';
import { useTree, useWindowConnection } from '../../window/connection';
import { queryOf } from '../../window/route';
import { ChannelSelect } from '../shared/ChannelSelect';
import type { View } from './EntryList';
import { type Entry, parentFolder, typedFolder } from './entries';
import type { Channel } from './use-files';

type Field = 'search' | 'new-folder' | 'rename';

interface Props {
  channel: Channel;
  botId: string;
  folder: string;
  selected: Entry[];
  view: View;
  busy: boolean;
  field: Field | null;
  search: string;
  onFolder(typed: string): void;
  onView(view: View): void;
  onSearch(text: string): void;
  onToggle(field: Field): void;
  onUpload(): void;
  onDownload(): void;
  onDelete(): void;
  onAdd(): void;
}

export function Toolbar({ channel, botId, folder, selected, view, busy, field, search, ...props }: Props) {
  const { t } = useI18n();
  const tool = (icon: string, key: string, onClick: () => void, disabled = false, pressed?: boolean) => (
    <IconButton label={t(key)} disabled={busy || disabled} pressed={pressed} onClick={onClick}>
      <SpriteIcon id={`client-${icon}`} size={18} />
    </IconButton>
  );
  return (
    <>
      <div className="file-tools">
        <ChannelChoice channel={channel} botId={botId} disabled={busy} />
        {tool('folder_up', 'channelFiles.parentDir', () => props.onFolder(parentFolder(folder)), folder === '/')}
        {tool('file_home', 'channelFiles.root', () => props.onFolder('/'), folder === '/')}
        <PathField folder={folder} disabled={busy} onFolder={props.onFolder} />
        {tool('file_refresh', 'infoPanel.refresh', () => props.onFolder(folder))}
      </div>
      <div className="file-tools">
        {botId ? (
          tool('add', 'channelFiles.addToPlaylistTitle', props.onAdd, !selected.some(({ kind }) => kind === 'music'))
        ) : (
          <>
            {tool('upload', 'channelFiles.uploadTitle', props.onUpload)}
            {tool(
              'download',
              'channelFiles.downloadTitle',
              props.onDownload,
              !selected.some(({ kind }) => kind !== 'folder'),
            )}
            {tool(
              'add_folder',
              'channelFiles.newFolder',
              () => props.onToggle('new-folder'),
              false,
              field === 'new-folder',
            )}
            {tool(
              'edit',
              'channelFiles.renameTitle',
              () => props.onToggle('rename'),
              selected.length !== 1 && field !== 'rename',
              field === 'rename',
            )}
            {tool('delete', 'common.delete', props.onDelete, selected.length === 0)}
          </>
        )}
        <Spacer />
        {field === 'search' && (
          <SearchField label={t('channelFiles.search')} value={search} onChange={props.onSearch} />
        )}
        {tool('find', 'channelFiles.search', () => props.onToggle('search'), false, field === 'search')}
        {tool('iconsview', 'channelFiles.gridViewTitle', () => props.onView('grid'), false, view === 'grid')}
        {tool('listview', 'channelFiles.listView', () => props.onView('list'), false, view === 'list')}
      </div>
    </>
  );
}

/** Opens this window on another channel. */
function ChannelChoice({ channel, botId, disabled }: { channel: Channel; botId: string; disabled: boolean }) {
  const { t } = useI18n();
  const { at } = useWindowConnection();
  const tree = useTree();
  const goTo = (channelId: string) =>
    void orvaneInvoke('app:open-channel-files-window', {
      channelId,
      channelName: findNode(tree, channelId)?.name || channel.name,
      pickAudioForBotId: botId || undefined,
      botDatabaseId: Number(queryOf().get('botDatabaseId')) || undefined,
      ...at,
    });
  return (
    <ChannelSelect
      label={t('channelFiles.channel')}
      tree={tree}
      value={channel.id}
      disabled={disabled}
      onChange={goTo}
    />
  );
}

/** Goes to what was typed on Enter, or when it is left. */
function PathField(props: { folder: string; disabled: boolean; onFolder(typed: string): void }) {
  const { t } = useI18n();
  const { folder } = props;
  const [typed, setTyped] = useState(folder);
  useEffect(() => setTyped(folder), [folder]);

  function go() {
    if (typed !== folder) props.onFolder(typedFolder(typed));
    setTyped(folder);
  }

  return (
    <input
      className="yorn-input"
      aria-label={t('channelFiles.path')}
      spellCheck={false}
      disabled={props.disabled}
      value={typed}
      onChange={(event) => setTyped(event.target.value)}
      onBlur={go}
      onKeyDown={(event) => {
        if (event.key === 'Enter') go();
        if (event.key !== 'Escape' || typed === folder) return;
        event.preventDefault();
        setTyped(folder);
      }}
    />
  );
}
