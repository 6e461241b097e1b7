import './whisper-lists.css';
import { useState, useSyncExternalStore } from 'react';
import type { TreeNode } from '../../contract';
import { t } from '../../i18n';
import { serverKeyOf } from '../../lib/address';
import { UNTIL_ANSWERED } from '../../lib/endings';
import { normalizeBinding, writesText } from '../../lib/keys';
import { actionWith } from '../../services/keymap/hotkeys';
import { displayBinding } from '../../services/keymap/shown';
import { useKeyCapture } from '../../lib/use-key-capture';
import {
  followWhisperLists,
  loadWhisperLists,
  newWhisperList,
  saveWhisperLists,
  type WhisperList,
} from '../../services/whisper/lists';
import { mainStore, useMainStore } from '../../store';
import { Badge, Button, EmptyState, IconButton, List, onFirstClick, Segmented, TextField, TwoLines } from '../../ui';
import { confirmRemoval } from '../../ui/confirm';
import { Modal } from '../../ui/Modal';
import { SpriteIcon } from '../../ui/SpriteIcon';
import { prompt } from '../../window/prompt';
import { SourceTree } from './SourceTree';
import { targetsOf, withTargets } from './targets';

interface HotkeyFieldProps {
  label: string;
  hint?: string;
  binding: string;
  onChange(binding: string): void;
}

/** Pressed, it takes the next key; a right click clears it. */
function HotkeyField({ label, hint, binding, onChange }: HotkeyFieldProps) {
  const [capturing, setCapturing] = useState(false);
  useKeyCapture({
    active: capturing,
    deleteClears: false,
    onEnd(captured) {
      setCapturing(false);
      if (captured) onChange(normalizeBinding(captured));
    },
  });
  const shown = binding ? displayBinding(binding) : t('whisperLists.noHotkey');
  return (
    <div className="yorn-field">
      <span className="yorn-field-label">{label}</span>
      <button
        type="button"
        className="yorn-input whisper-hotkey"
        aria-label={`${label}: ${shown}`}
        title={t('whisperLists.clearHint')}
        onClick={() => setCapturing(!capturing)}
        onBlur={() => setCapturing(false)}
        onContextMenu={(event) => {
          event.preventDefault();
          setCapturing(false);
          onChange('');
        }}
      >
        {capturing ? t('whisperLists.pressKey') : shown}
      </button>
      {hint && <span className="yorn-hint">{hint}</span>}
    </div>
  );
}

function Targets({ list, onChange }: { list: WhisperList; onChange(change: Partial<WhisperList>): void }) {
  return (
    <div className="whisper-targets yorn-stack">
      <h3>
        {t('whisperLists.targets')} <Badge>{list.targets.length}</Badge>
      </h3>
      <div className="yorn-panel" role="list" aria-label={t('whisperLists.targets')}>
        {list.targets.length === 0 && (
          <EmptyState title={t('whisperLists.emptyList')}>
            <span>{t('whisperLists.emptyHint')}</span>
            <span>{t('whisperLists.shiftTip')}</span>
          </EmptyState>
        )}
        {list.targets.map((target) => {
          const notes = [
            target.kind === 'channel' ? t('whisperLists.channel') : t('whisperLists.client'),
            target.channelId && `cid ${target.channelId}`,
            target.includeSubchannels && t('whisperLists.withSubchannels'),
            target.needsReadd && t('whisperLists.needsReadd'),
          ];
          return (
            <div key={target.id} role="listitem">
              <SpriteIcon id={target.kind === 'channel' ? 'client-channel_green' : 'client-player_off'} />
              <TwoLines name={target.label}>{notes.filter(Boolean).join(' · ')}</TwoLines>
              <IconButton
                label={t('whisperLists.removeTarget', { name: target.label })}
                onClick={onFirstClick(() => onChange({ targets: list.targets.filter(({ id }) => id !== target.id) }))}
              >
                ×
              </IconButton>
            </div>
          );
        })}
      </div>
    </div>
  );
}

function Editor({ list, onChange }: { list: WhisperList; onChange(change: Partial<WhisperList>): void }) {
  const tree = useMainStore((store) => store.tree);
  const serverKey = useMainStore(({ connectionState, serverInfo }) =>
    connectionState === 'connected' ? serverKeyOf(serverInfo) : '',
  );

  function add(node: TreeNode, withSubchannels: boolean) {
    const added = targetsOf(node, serverKey, withSubchannels);
    if (added.length === 0) return mainStore().pushLocalEvent(t('whisperLists.needsReadd'), 'warn');
    onChange({ targets: withTargets(list.targets, added) });
  }

  const other = actionWith(normalizeBinding(list.hotkey));
  const aboutKey = [
    other && t('settings.hotkeys.alsoUsed', { action: t(`settings.hotkeys.${other}`) }),
    list.hotkey && writesText(list.hotkey) && t('whisperLists.writingNote'),
  ].filter(Boolean);
  const notes = [
    ...(aboutKey.length > 0 ? [`${displayBinding(list.hotkey)}: ${aboutKey.join(' ')}`] : []),
    ...(list.targetMode === 'groups' ? [t('whisperLists.groupsNote')] : []),
  ];

  return (
    <div className="whisper-editor yorn-stack">
      <TextField label={t('common.name')} value={list.name} onChange={(name) => onChange({ name })} />
      <div className="whisper-fields">
        <HotkeyField
          label={t('whisperLists.hotkey')}
          binding={list.hotkey}
          onChange={(hotkey) => onChange({ hotkey })}
        />
        <HotkeyField
          label={t('whisperLists.replyHotkey')}
          hint={t('settings.storedOnly')}
          binding={list.replyHotkey}
          onChange={(replyHotkey) => onChange({ replyHotkey })}
        />
        <div className="yorn-field">
          <span className="yorn-field-label">{t('whisperLists.whisperTo')}</span>
          <Segmented
            label={t('whisperLists.whisperTo')}
            value={list.targetMode}
            onChange={(targetMode) => onChange({ targetMode })}
            options={[
              { value: 'clients-channels', label: t('whisperLists.mode.clients') },
              { value: 'groups', label: t('whisperLists.mode.groups') },
            ]}
          />
        </div>
      </div>
      <div className="whisper-columns">
        <Targets list={list} onChange={onChange} />
        <SourceTree tree={tree} connected={serverKey !== ''} onAdd={add} />
      </div>
      {/* Below, where it moves no row under the pointer. */}
      {notes.map((note) => (
        <span key={note} className="yorn-hint">
          {note}
        </span>
      ))}
    </div>
  );
}

export default function WhisperListsDialog() {
  const lists = useSyncExternalStore(followWhisperLists, loadWhisperLists);
  const [selectedId, select] = useState<string | null>(null);
  const selected = lists.find(({ id }) => id === selectedId) ?? lists.at(0);
  const close = () => mainStore().setWhisperListsDialogOpen(false);

  const change = (id: string, changed: Partial<WhisperList>) =>
    saveWhisperLists(loadWhisperLists().map((list) => (list.id === id ? { ...list, ...changed } : list)));

  function create() {
    const list = newWhisperList(t('whisperLists.newName', { index: lists.length + 1 }));
    saveWhisperLists([...lists, list]);
    select(list.id);
  }

  async function rename({ id, name: initialValue }: WhisperList) {
    const [title, label] = [t('whisperLists.rename'), t('whisperLists.newNameLabel')];
    const name = await prompt({ title, label, initialValue, signal: UNTIL_ANSWERED });
    if (name?.trim()) change(id, { name: name.trim() });
  }

  async function remove({ id }: WhisperList) {
    if (!(await confirmRemoval(t('whisperLists.removeConfirm'), UNTIL_ANSWERED, 'remove'))) return;
    saveWhisperLists(loadWhisperLists().filter((list) => list.id !== id));
  }

  return (
    <Modal
      title={t('settings.whisper.listsButton')}
      icon="client-whisperlists"
      className="whisper-lists"
      width={980}
      onClose={close}
      footer={
        <>
          <span className="yorn-hint whisper-footnote">{t('whisperLists.footnote')}</span>
          <Button onClick={close}>{t('common.close')}</Button>
        </>
      }
    >
      <aside>
        <h3>
          {t('whisperLists.local')} <Badge>{lists.length}</Badge>
        </h3>
        <List
          label={t('whisperLists.local')}
          items={lists}
          idOf={({ id }) => id}
          selectedId={selected?.id ?? null}
          onSelect={({ id }) => select(id)}
          empty={t('whisperLists.none')}
        >
          {({ name, hotkey, targets }) => (
            <TwoLines name={name}>
              {hotkey ? displayBinding(hotkey) : t('whisperLists.noHotkey')} ·{' '}
              {t('whisperLists.count', { count: targets.length })}
            </TwoLines>
          )}
        </List>
        <div className="yorn-master-buttons">
          <Button onClick={create}>{t('common.new')}</Button>
          <Button disabled={!selected} onClick={() => selected && rename(selected)}>
            {t('whisperLists.rename')}
          </Button>
          <Button disabled={!selected} onClick={() => selected && remove(selected)}>
            {t('common.remove')}
          </Button>
        </div>
      </aside>
      {selected ? (
        <Editor key={selected.id} list={selected} onChange={(changed) => change(selected.id, changed)} />
      ) : (
        <EmptyState title={t('whisperLists.manage')}>
          {t('whisperLists.manageHint')}
          <Button variant="primary" onClick={create}>
            {t('whisperLists.createFirst')}
          </Button>
        </EmptyState>
      )}
    </Modal>
  );
}
