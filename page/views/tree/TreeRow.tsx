import { memo, useRef, useState } from 'react';
import { orvaneInvoke } from '../../bridge';
import type { TreeNode } from '../../contract';
import { type Translate, useI18n } from '../../i18n';
import { privateChatId } from '../../services/chat/chat-ids';
import type { Contact } from '../../services/contacts/contacts';
import { contactTreeLabel } from '../../services/contacts/rules';
import { LONGEST_NICKNAME } from '../../services/profiles/nickname';
import { clientIdOf, hasFlag, isClientNode, nicknameOf, uniqueIdOf } from '../../services/tree/nodes';
import { type MainStore, useMainStore, useTalkLamp } from '../../store';
import { here } from '../../store/access';
import { pushError } from '../../store/event-log';
import { classes } from '../../ui';
import { SpriteIcon } from '../../ui/SpriteIcon';
import { RowSigns } from './RowSigns';
import type { DropHint } from './dragging';
import { looksLikeSpacer, repeatedAcross, type Row, ROW_HEIGHT, statusIconFor } from './rows';

/** What these icons tell can be read nowhere else in the row. */
const STATUS_TITLES: Record<string, ((t: Translate) => string) | undefined> = {
  'client-input_muted_local': (t) => t('channelTree.locallyMutedTitle'),
  'client-away': (t) => t('channelTree.awayTitle'),
  'client-output_muted': (t) => t('channelTree.outputMutedTitle'),
  'client-input_muted': (t) => t('channelTree.inputMutedTitle'),
  'client-channel_red_subscribed': (t) => t('channelTree.fullTitle'),
  'client-player_on': (t) => t('channelTree.talkingTitle'),
  'client-player_commander_on': (t) => t('channelTree.talkingTitle'),
  'client-player_whisper': (t) => t('channelTree.whisperingTitle'),
};

function hasUnread({ unreadChatTabs: unread }: MainStore, node: TreeNode): boolean {
  if (unread.length === 0 || node.type === 'server') return false;
  if (!isClientNode(node)) return unread.includes(node.id);
  return [uniqueIdOf(node), null].some((uniqueId) => unread.includes(privateChatId(clientIdOf(node), uniqueId)));
}

function Rename({ node, onEnd }: { node: TreeNode; onEnd(): void }) {
  const { t } = useI18n();
  const ended = useRef(false);
  const [at] = useState(here); // also when another server comes to the front, which ends it
  const end = (typed: string) => {
    if (ended.current) return;
    ended.current = true;
    const nickname = typed.trim().slice(0, LONGEST_NICKNAME);
    if (nickname && nickname !== nicknameOf(node))
      orvaneInvoke('connection:set-own-nickname', { nickname, ...at }).catch(pushError);
    onEnd();
  };
  return (
    <input
      className="tree-rename yorn-input"
      aria-label={t('channelTree.renameAria')}
      defaultValue={nicknameOf(node)}
      maxLength={LONGEST_NICKNAME}
      spellCheck={false}
      autoFocus
      onFocus={(event) => event.target.select()}
      onBlur={(event) => end(event.target.value)}
      onKeyDown={({ key, currentTarget, nativeEvent }) => {
        if (nativeEvent.isComposing || (key !== 'Enter' && key !== 'Escape')) return;
        end(key === 'Enter' ? currentTarget.value : '');
        currentTarget.parentElement!.focus();
      }}
    />
  );
}

function Label({ node, contact }: { node: TreeNode; contact?: Contact }) {
  const { t } = useI18n();
  const name = hasFlag(node, 'align-repetitive') ? repeatedAcross(node.name) : contactTreeLabel(node, contact);
  const recording = isClientNode(node) && hasFlag(node, 'recording');
  return (
    <span className="tree-label" dir="auto">
      {recording ? `${t('channelTree.recordingTag')} ${name}` : name}
    </span>
  );
}

interface Props extends Row {
  index: number;
  contact?: Contact;
  collapsed: boolean;
  selected: boolean;
  multiSelected: boolean;
  /** The one row at which the Tab key stops. */
  tabStop: boolean;
  draggable: boolean;
  dragged: boolean;
  hint?: DropHint;
  /** Given while the row is being renamed. */
  endRenaming?: () => void;
}

/** It has no handlers: the tree finds the row of an event by `data-node-id`. */
export const TreeRow = memo(({ node, depth, contact, collapsed, hint, endRenaming, ...row }: Props) => {
  const { t } = useI18n();
  const [client, self, spacer] = [isClientNode(node), hasFlag(node, 'self'), looksLikeSpacer(node)];
  const { talking, whispering } = useTalkLamp(node.id);
  const locallyMuted = useMainStore((state) => client && !self && state.clientAudio[clientIdOf(node) ?? 0]?.muted);
  const unread = useMainStore((state) => hasUnread(state, node));
  const icon = statusIconFor(node, { talking, whispering, locallyMuted });
  const parent = Boolean(node.children?.length);
  const name = hasFlag(node, 'align-repetitive') ? node.name : undefined;

  return (
    <div
      className={classes(
        'tree-row',
        `is-${node.type}`,
        ...(node.flags ?? []),
        talking && 'talking',
        whispering && 'whispering',
        node.type === 'spacer' ? 'spacer' : spacer && 'interactive-spacer',
        self && 'self-client',
        node.type === 'user' && contact?.status === 'friend' && 'is-friend',
        unread && 'has-unread',
        row.selected && 'selected',
        row.multiSelected && 'multi-selected',
        row.dragged && 'dragging',
        hint && `drag-over drag-hint-${hint}`,
      )}
      style={{ top: row.index * ROW_HEIGHT, height: ROW_HEIGHT, paddingInlineStart: 4 + 14 * depth }}
      data-node-id={node.id}
      data-client={client ? '1' : undefined}
      role="treeitem"
      aria-label={spacer && !node.name.trim() ? t('channelTree.spacerAria') : name}
      aria-level={depth + 1}
      aria-posinset={row.position}
      aria-setsize={row.siblings}
      aria-expanded={parent ? !collapsed : undefined}
      aria-selected={row.selected}
      tabIndex={row.tabStop ? 0 : -1}
      draggable={row.draggable && !endRenaming}
    >
      {parent ? (
        <span
          className={classes('tree-expander', collapsed && 'collapsed')}
          // Else each row would begin with these words for a screen reader, which is told by `aria-expanded`.
          aria-hidden
          title={
            collapsed
              ? t('channelTree.expandAria', { name: node.name })
              : t('channelTree.collapseAria', { name: node.name })
          }
        />
      ) : (
        <span className="tree-expander empty" />
      )}
      {!spacer && <SpriteIcon id={icon} className="tree-status" title={STATUS_TITLES[icon]?.(t)} />}
      {endRenaming ? <Rename node={node} onEnd={endRenaming} /> : <Label node={node} contact={contact} />}
      {unread && <span className="yorn-screen-reader-only">{t('channelTree.unread')}</span>}
      <RowSigns node={node} />
    </div>
  );
});
