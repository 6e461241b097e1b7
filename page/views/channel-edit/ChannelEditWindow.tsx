import './channel-edit.css';
import { useEffect, useMemo, useRef, useState } from 'react';
import { closeWindow, orvaneSend } from '../../bridge';
import { isRefusal } from '../../bridge/errors';
import { useI18n } from '../../i18n';
import { channelLabel, findNode } from '../../services/tree/nodes';
import { Button, Notice, Spacer, Stack, Tabs, useDraft, WindowLayout } from '../../ui';
import { mayReplaceText } from '../../ui/confirm';
import { type ConnectionCall, useServerForm, useServerInfo, useTree } from '../../window/connection';
import { useOpening } from '../../window/route';
import { useAction } from '../../window/use-action';
import { useConnectionLoader } from '../../window/use-loader';
import { useCloseWhenDone, useDocumentTitle, useEscapeClosesWindow } from '../../window/use-window';
import { isStillMeant } from '../shared/meant-channel';
import { Unsaved } from '../shared/Unsaved';
import * as form from './form';
import { TEXTS } from './form';
import { AdvancedTab, AudioTab, type Limits, PermissionsTab, StandardTab } from './tabs';

const SIZE = { width: 820, height: 560 };
const TABS = ['standard', 'audio', 'permissions', 'advanced'] as const;
type TabName = (typeof TABS)[number];

/** Pointed at another channel, the window starts over; opened again on the same one, it keeps what was typed. */
export default function ChannelEditWindow() {
  const { hash } = useOpening();
  useEffect(() => {
    orvaneSend('app:resize-current-window', SIZE);
    document.documentElement.classList.add('channel-edit-page');
    return () => document.documentElement.classList.remove('channel-edit-page');
  }, []);
  return <ChannelEditor key={hash} />;
}

function ChannelEditor() {
  const { t } = useI18n();
  const { query } = useOpening();
  const isNew = query.get('mode') === 'create';
  const channelId = query.get('channelId') ?? '';
  const parentChannelId = query.get('parentChannelId') ?? '';
  const givenName = query.get('name') ?? '';

  const [tab, setTab] = useState<TabName>('standard');
  const [password, setPassword] = useState('');
  const [passwordSet, setPasswordSet] = useState(false);
  const [known, setKnown] = useState<form.Sibling[]>([]);
  const [limits, setLimits] = useState<Limits>({});
  // With the name: a channel's number passes to another one when it is gone.
  const about = isNew ? ['new-channel', parentChannelId] : ['channel', channelId, givenName];
  const meant = useRef(givenName);
  const draft = useDraft<form.ChannelForm>(
    { ...form.NEW_CHANNEL, name: givenName },
    useServerForm<Partial<form.ChannelForm>>(about, {}, TEXTS),
  );
  const powers = useDraft<form.Powers>(form.NO_POWERS);
  const { busy, error, setError, run } = useAction('', { holdsWindow: true });
  const closeWhenDone = useCloseWhenDone();

  async function load(call: ConnectionCall, refresh: boolean) {
    const {
      neededPowers,
      siblings,
      passwordSet,
      channelId: _,
      ...fields
    } = await call('connection:get-channel-edit-details', { channelId, refresh });
    meant.current ||= fields.name;
    draft.receive(fields);
    powers.receive(neededPowers);
    setKnown(siblings);
    setPasswordSet(passwordSet);
  }
  // What the program knows already comes at once, what the server says a little later.
  const loaded = useConnectionLoader(async (call) => {
    if (isNew) return true;
    if (!channelId) throw new Error(t('channelEdit.nameRequired'));
    await load(call, false);
    await load(call, true);
    return true;
  }, []);
  const { call } = loaded.connection;
  const server = useServerInfo();
  const { data: properties } = useConnectionLoader((call) => call('connection:get-editable-server-properties'));

  const tree = useTree();
  const siblings = useMemo(
    () => form.siblingsIn(tree, { channelId: isNew ? undefined : channelId, parentId: parentChannelId }) ?? known,
    [tree, known, isNew, channelId, parentChannelId],
  );
  const last = siblings.at(-1)?.channelId ?? '';
  const { orderAfterChannelId: chosen } = draft.value;
  const isListed = chosen === '' || siblings.some((sibling) => sibling.channelId === chosen);
  const orderAfterChannelId = isListed && (!isNew || draft.isTouched('orderAfterChannelId')) ? chosen : last;
  const shown = { ...draft, value: { ...draft.value, orderAfterChannelId } };

  const name = draft.value.name.trim();
  useDocumentTitle(
    isNew
      ? t('channelEdit.createTitle')
      : t('channelEdit.editTitle', { name: name || givenName || t('channelEdit.newChannel') }),
  );
  useEscapeClosesWindow();

  // Without the channel's own values there is no telling what the user has changed.
  const isThere = isNew || tree.length === 0 || findNode(tree, channelId) !== undefined;
  const isKnown = isNew || draft.baseline !== undefined;
  const ready = !busy && !loaded.loading && Boolean(loaded.connection.id) && isKnown && isThere;
  const changed = draft.changed || powers.changed || password.trim() !== '';
  const written = TEXTS.filter((name) => name in draft.changes);

  // A refusal is about what was sent.
  const typed = JSON.stringify([draft.changes, powers.changes, password]);
  useEffect(() => setError(''), [typed, setError]);
  /** A server that doesn't answer in time may have made the channel all the same, and a second try is refused. */
  async function isMade(): Promise<boolean> {
    const tree = await call('connection:get-tree');
    return form.siblingsIn(tree, { parentId: parentChannelId })?.some((sibling) => sibling.name === name) ?? false;
  }

  async function create() {
    try {
      await call('connection:create-channel', {
        ...shown.value,
        name,
        neededPowers: powers.value,
        parentChannelId,
        ...form.passwordIn(password, true),
      });
    } catch (error) {
      const wasThere = siblings.some((sibling) => sibling.name === name);
      if (isRefusal(error) || wasThere || !(await isMade())) throw error;
    }
  }

  /** False when the user would rather keep what somebody else has written. */
  async function change(): Promise<boolean> {
    const sent = { form: draft.changes, powers: powers.changes };
    const changes = 'orderAfterChannelId' in sent.form ? { ...sent.form, orderAfterChannelId } : sent.form;
    const record = form.changesOf(changes, sent.powers, draft.baseline!.name, password);
    if (!record) return true;
    // Of the description only the server knows the newest.
    const refresh = 'description' in record;
    const now = await call('connection:get-channel-edit-details', { channelId, refresh }).catch(() => null);
    if (!(await isStillMeant(meant.current, now?.name, loaded.connection.left))) return false;
    meant.current = now?.name ?? meant.current;
    for (const field of ['topic', 'description'] as const) {
      const before = draft.baseline![field];
      if (field in record && !(await mayReplaceText(before, now?.[field], loaded.connection.left))) return false;
    }
    await call('connection:edit-channel', { channelId, ...record });
    meant.current = record.name ?? meant.current;
    draft.saved(sent.form);
    powers.saved(sent.powers);
    setPassword((typed) => (typed === password ? '' : typed));
    return true;
  }

  async function save(): Promise<boolean> {
    let isSaved = true;
    const went = await run(async () => {
      if (!name) throw new Error(t('channelEdit.nameRequired'));
      if (isNew) await create();
      else isSaved = await change();
    });
    return went && isSaved;
  }

  async function apply() {
    if (await save()) await loaded.reload();
  }

  function giveUp() {
    draft.reset();
    powers.reset();
  }

  async function saveAndClose() {
    if (!ready || !(await save())) return;
    if (isNew) giveUp();
    await closeWhenDone();
  }

  function cancel() {
    giveUp();
    void closeWindow();
  }

  const parent = isNew && findNode(tree, parentChannelId);
  const hint = parent
    ? t('channelEdit.below', { name: channelLabel(parent) })
    : loaded.loading && !loaded.error
      ? t('common.loading')
      : undefined;
  // What is typed while it saves is kept, so only what is not known yet is closed.
  const props = { draft: shown, powers, disabled: !isNew && draft.baseline === undefined };
  // Only the server knows the description and the powers: before its answer they look empty.
  const waits = !loaded.data;
  return (
    <WindowLayout
      onSubmit={saveAndClose}
      header={
        <Tabs
          label={t('channelEdit.tabs')}
          value={tab}
          onChange={setTab}
          tabs={TABS.map((id) => ({ id, label: t(`channelEdit.tab.${id}`) }))}
        />
      }
      footer={
        <>
          {hint ? (
            <span className="yorn-hint">{hint}</span>
          ) : (
            changed && (
              <Unsaved
                fields={written.map((name) => t(`channelEdit.field.${name}`))}
                more={powers.changed || password !== '' || Object.keys(draft.changes).length > written.length}
              />
            )
          )}
          <Spacer />
          <Button disabled={busy} onClick={cancel}>
            {t('common.cancel')}
          </Button>
          {!isNew && (
            <Button disabled={!ready || !changed || !name} onClick={apply}>
              {t('common.apply')}
            </Button>
          )}
          <Button type="submit" variant="primary" disabled={!ready || !name}>
            {t('common.ok')}
          </Button>
        </>
      }
    >
      {!isThere && <Notice kind="error">{t('log.channelDeleted', { channel: meant.current })}</Notice>}
      {(error || loaded.error) && <Notice kind="error">{error || loaded.error}</Notice>}
      {/* It stays while other tabs show: the windows for icon and description answer later. */}
      <Stack hidden={tab !== 'standard'}>
        <StandardTab
          {...props}
          {...{ call, server, siblings, password, passwordSet }}
          channelId={channelId}
          waits={waits}
          onPassword={setPassword}
        />
      </Stack>
      {tab === 'audio' && <AudioTab {...props} />}
      {tab === 'permissions' && <PermissionsTab {...props} disabled={waits} />}
      {tab === 'advanced' && (
        <AdvancedTab
          {...props}
          encryptionMode={properties?.virtualserver_codec_encryption_mode ?? 0}
          limits={limits}
          onLimits={setLimits}
        />
      )}
    </WindowLayout>
  );
}
