import { useMemo, useRef, useState } from 'react';
import type { TreeNode } from '../../contract';
import { t } from '../../i18n';
import { EmptyState, IconButton, OneLine, SearchField, Segmented } from '../../ui';
import { SpriteIcon } from '../../ui/SpriteIcon';
import { useVisibleRows } from '../../ui/visible-rows';
import { type Filter, FILTERS, sourceRows } from './targets';

const ROW_HEIGHT = 28;
const ICONS = {
  server: 'client-server_green',
  channel: 'client-channel_green',
  spacer: '',
  user: 'client-player_off',
  bot: 'client-music',
};

interface Props {
  tree: TreeNode[];
  connected: boolean;
  onAdd(node: TreeNode, withSubchannels: boolean): void;
}

/** The channel tree, to pick targets from. */
export function SourceTree({ tree, connected, onAdd }: Props) {
  const [filter, setFilter] = useState<Filter>('all');
  const [search, setSearch] = useState('');
  const rows = useMemo(() => (connected ? sourceRows(tree, filter, search) : []), [tree, connected, filter, search]);
  const scroller = useRef<HTMLDivElement>(null);
  const drawn = useVisibleRows(scroller, rows.length, ROW_HEIGHT);
  const nothing = !connected
    ? t('whisperLists.notConnected')
    : filter === 'contacts'
      ? t('whisperLists.noContacts')
      : t('whisperLists.noResults');
  return (
    <div className="whisper-source yorn-stack">
      <Segmented
        label={t('whisperLists.filter')}
        value={filter}
        onChange={setFilter}
        options={FILTERS.map((value) => ({ value, label: t(`whisperLists.filter.${value}`) }))}
      />
      <SearchField label={t('common.search')} value={search} onChange={setSearch} />
      <div ref={scroller} className="yorn-panel whisper-source-rows" aria-label={t('whisperLists.source')} role="list">
        {rows.length === 0 && <EmptyState>{nothing}</EmptyState>}
        <div className="yorn-list-all" style={{ height: rows.length * ROW_HEIGHT }}>
          {drawn.map((at) => {
            const { node, depth } = rows[at];
            return (
              <div
                key={node.id}
                role="listitem"
                style={{ top: at * ROW_HEIGHT, height: ROW_HEIGHT, paddingInlineStart: 10 + 12 * depth }}
                onDoubleClick={(event) => onAdd(node, event.shiftKey)}
              >
                <SpriteIcon id={ICONS[node.type]} />
                <OneLine>{node.name}</OneLine>
                {node.type !== 'server' && (
                  <IconButton
                    label={t('whisperLists.add', { name: node.name })}
                    // A key press is a click too, and its Shift may still be held from typing.
                    onClick={(event) => onAdd(node, event.shiftKey && event.detail > 0)}
                  >
                    +
                  </IconButton>
                )}
              </div>
            );
          })}
        </div>
      </div>
    </div>
  );
}
