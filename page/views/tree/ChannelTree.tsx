import './tree.css';
import { type MouseEvent, useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { useI18n } from '../../i18n';
import { setChannelTreePoppedOut } from '../../services/appearance/view-preferences';
import { findContact, useContactBook } from '../../services/contacts/contacts';
import { trackPressedKeys } from '../../services/keymap/hotkeys';
import { uniqueIdOf } from '../../services/tree/nodes';
import { useConnectedId, useMainStore } from '../../store';
import { classes, IconButton } from '../../ui';
import { SpriteIcon } from '../../ui/SpriteIcon';
import { useVisibleRows } from '../../ui/visible-rows';
import { HostBanner } from '../info/HostBanner';
import { NoServer } from './NoServer';
import { TreeRow } from './TreeRow';
import { canBeDragged, useDragging } from './dragging';
import { useMarquee } from './marquee';
import { onTreeKey, pointerActions } from './node-actions';
import { flatten, ROW_HEIGHT } from './rows';

function Rows() {
  const { t } = useI18n();
  const tree = useMainStore((state) => state.tree);
  const collapsedIds = useMainStore((state) => state.collapsedTreeNodes);
  const selectedId = useMainStore((state) => state.selectedNodeId);
  const selectedIds = useMainStore((state) => state.selectedNodeIds);
  const connectedId = useConnectedId();
  const contacts = useContactBook();
  const collapsed = useMemo(() => new Set(collapsedIds), [collapsedIds]);
  const rows = useMemo(() => flatten(tree, collapsed), [tree, collapsed]);
  const places = useMemo(() => new Map(rows.map(({ node }, at) => [node.id as string | null | undefined, at])), [rows]);

  const scroller = useRef<HTMLDivElement>(null);
  const list = useRef<HTMLDivElement>(null);
  const [focusedId, setFocusedId] = useState<string>();
  const [renamedId, rename] = useState<string>();
  const endRenaming = useCallback(() => rename(undefined), []);
  const { draggedId, isUnderWay, over, handlers: dragHandlers } = useDragging(list, rows);
  const marquee = useMarquee(list, rows);
  const pointerHandlers = pointerActions(rename, marquee.swallowsClick);
  useEffect(endRenaming, [connectedId, endRenaming]);
  useEffect(trackPressedKeys, []);

  // A row that holds the focus or is being dragged has to stay, however far it is scrolled away.
  const tabStop = places.get(focusedId) ?? places.get(selectedId) ?? 0;
  const held = [tabStop, places.get(draggedId) ?? tabStop, places.get(renamedId) ?? tabStop];
  const drawn = [...new Set([...useVisibleRows(scroller, rows.length, ROW_HEIGHT), ...held])].sort((a, b) => a - b);

  function moveTo(id: string): void {
    flushSync(() => setFocusedId(id));
    const row = list.current!.querySelector<HTMLElement>('.tree-row[tabindex="0"]')!;
    row.scrollIntoView({ block: 'nearest' });
    row.focus();
  }

  function onMouseDown(event: MouseEvent): void {
    if (event.button === 1) event.preventDefault();
    marquee.start(event);
  }

  return (
    <div
      ref={scroller}
      className={classes('channel-tree', marquee.active && 'is-marquee-selecting', isUnderWay && 'is-dragging')}
      onMouseDown={onMouseDown}
      onKeyDown={(event) =>
        onTreeKey(event, { rows, moveTo, rename, rowsInView: Math.floor(scroller.current!.clientHeight / ROW_HEIGHT) })
      }
      onFocus={({ target }) => target.dataset.nodeId && setFocusedId(target.dataset.nodeId)}
      {...pointerHandlers}
      {...dragHandlers}
    >
      <div
        ref={list}
        role="tree"
        aria-label={t('channelTree.title')}
        aria-multiselectable
        style={{ height: rows.length * ROW_HEIGHT }}
      >
        {drawn.map((index) => {
          const { node } = rows[index];
          const among = selectedIds.includes(node.id);
          return (
            <TreeRow
              key={node.id}
              {...rows[index]}
              index={index}
              contact={findContact(uniqueIdOf(node), contacts)}
              collapsed={collapsed.has(node.id)}
              selected={among || node.id === selectedId}
              multiSelected={among && selectedIds.length > 1}
              tabStop={index === tabStop}
              draggable={connectedId !== null && canBeDragged(node)}
              dragged={node.id === draggedId}
              hint={node.id === over?.id ? over.hint : undefined}
              endRenaming={node.id === renamedId ? endRenaming : undefined}
            />
          );
        })}
      </div>
    </div>
  );
}

export function ChannelTree({ variant = 'embedded' }: { variant?: 'embedded' | 'window' }) {
  const { t } = useI18n();
  // A connection that has ended leaves the server's own row behind.
  const empty = useMainStore(
    ({ tree, connectionState: state }) => tree.length === 0 || (state !== 'connected' && state !== 'connecting'),
  );
  const cached = useMainStore((state) => state.treeFromCache);
  return (
    <section className={classes('channel-tree-pane yorn-panel', `is-${variant}`, cached && 'is-cached-preview')}>
      <HostBanner />
      {empty ? <NoServer /> : <Rows />}
      {variant === 'embedded' && !empty && (
        <IconButton
          className="tree-pop-out"
          label={t('channelTree.popOutTitle')}
          onClick={() => setChannelTreePoppedOut(true)}
        >
          <SpriteIcon id="client-channel_popout" size={14} />
        </IconButton>
      )}
    </section>
  );
}
