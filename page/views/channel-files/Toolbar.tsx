import { orvaneInvoke } from '../../bridge';
import { useI18n } from '../../i18n';
import { findNode } from '../../services/tree/nodes';
import { CommitField, IconButton, SearchField, Spacer } from '../../ui';
import { SpriteIcon } from '../../ui/SpriteIcon';
import { useTree, useWindowConnection } from '../../window/connection';
import { ChannelSelect } from '../shared/ChannelSelect';
import { chooseView, useView } from './EntryList';
import { type Entry, parentFolder, typedFolder } from './entries';
import type { Files } from './use-files';

interface Props {
  files: Files;
  selected: Entry[];
  search: string;
  onSearch(text: string): void;
}

export function Toolbar({ files, selected, search, onSearch }: Props) {
  const { t } = useI18n();
  const view = useView();
  const { botId, folder, field, busy, enter } = files;
  const tool = (icon: string, key: string, onClick: () => void, disabled = false, pressed?: boolean) => (
    <IconButton label={t(key)} disabled={busy || disabled} pressed={pressed} onClick={onClick}>
      <SpriteIcon id={`client-${icon}`} size={18} />
    </IconButton>
  );
  const toggle = (wanted: Files['field']) => () => files.setField(field === wanted ? null : wanted);
  const downloads = selected.filter(({ kind }) => kind !== 'folder');
  return (
    <>
      <div className="file-tools">
        <ChannelChoice {...files} />
        {tool('folder_up', 'channelFiles.parentDir', () => enter(parentFolder(folder)), folder === '/')}
        {tool('file_home', 'channelFiles.root', () => enter('/'), folder === '/')}
        <CommitField
          aria-label={t('channelFiles.path')}
          disabled={busy}
          value={folder}
          onCommit={(typed) => {
            enter(typedFolder(typed));
            return false; // it shows the folder that is listed
          }}
        />
        {tool('file_refresh', 'infoPanel.refresh', () => enter(folder))}
      </div>
      <div className="file-tools">
        {botId ? (
          tool(
            'add',
            'channelFiles.addToPlaylistTitle',
            () => files.addToPlaylist(selected),
            !selected.some(({ kind }) => kind === 'music'),
          )
        ) : (
          <>
            {tool('upload', 'channelFiles.uploadTitle', files.chooseUploads)}
            {tool('download', 'channelFiles.downloadTitle', () => files.download(downloads), downloads.length === 0)}
            {tool('add_folder', 'channelFiles.newFolder', toggle('new-folder'), false, field === 'new-folder')}
            {tool(
              'edit',
              'channelFiles.renameTitle',
              toggle('rename'),
              selected.length !== 1 && field !== 'rename',
              field === 'rename',
            )}
            {tool('delete', 'common.delete', () => files.remove(selected), selected.length === 0)}
          </>
        )}
        <Spacer />
        {field === 'search' && <SearchField label={t('channelFiles.search')} value={search} onChange={onSearch} />}
        {tool('find', 'channelFiles.search', toggle('search'), false, field === 'search')}
        {tool('iconsview', 'channelFiles.gridViewTitle', () => chooseView('grid'), false, view === 'grid')}
        {tool('listview', 'channelFiles.listView', () => chooseView('list'), false, view === 'list')}
      </div>
    </>
  );
}

/** Opens this window on another channel. */
function ChannelChoice({ channel, botId, botDatabaseId, busy }: Files) {
  const { t } = useI18n();
  const { at } = useWindowConnection();
  const tree = useTree();
  const goTo = (channelId: string) =>
    void orvaneInvoke('app:open-channel-files-window', {
      channelId,
      channelName: findNode(tree, channelId)?.name || channel.name,
      pickAudioForBotId: botId || undefined,
      botDatabaseId,
      ...at,
    });
  return (
    <ChannelSelect label={t('channelFiles.channel')} tree={tree} value={channel.id} disabled={busy} onChange={goTo} />
  );
}
