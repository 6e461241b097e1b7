import './channel-edit.css';
import { useEffect, useState } from 'react';
import { cancelWindow, orvaneSend } from '../../bridge';
import { t } from '../../i18n';
import { channelLabel } from '../../services/tree/nodes';
import { Button, FormButtons, Notice, Spacer, Stack, Tabs, WindowLayout } from '../../ui';
import { useServerInfo } from '../../window/connection';
import { useOpening } from '../../window/route';
import { useShownWhen } from '../../window/standing';
import { useAction } from '../../window/use-action';
import { useConnectionLoader } from '../../window/use-loader';
import { useWindow } from '../../window/use-window';
import { Unsaved } from '../shared/Unsaved';
import { LABELS } from './form';
import { AdvancedTab, AudioTab, PermissionsTab, StandardTab } from './tabs';
import { type Channel, change, create, useChannel } from './use-channel';

const SIZE = { width: 820, height: 560 };
const TABS = ['standard', 'audio', 'permissions', 'advanced'] as const;
type TabName = (typeof TABS)[number];

/** Opened again, the window starts over, with what was typed and not sent. */
export default function ChannelEditWindow() {
  const { number } = useOpening();
  useEffect(() => {
    orvaneSend('app:resize-current-window', SIZE);
    document.documentElement.classList.add('channel-edit-page');
    return () => document.documentElement.classList.remove('channel-edit-page');
  }, []);
  return <ChannelEditor key={number} />;
}

interface FooterProps {
  channel: Channel;
  busy: boolean;
  isSent: boolean;
  ready: boolean;
  onApply(): void;
  onCancel(): void;
}

function Footer({ channel, busy, isSent, ready, onApply, onCancel }: FooterProps) {
  const { parent, loaded, draft, isNew, name } = channel;
  const hint = parent
    ? t('channelEdit.below', { name: channelLabel(parent) })
    : loaded.loading && !loaded.error
      ? t('common.loading')
      : undefined;
  return (
    <>
      {hint ? (
        <span className="yorn-hint">{hint}</span>
      ) : (
        <Unsaved fields={Object.keys(draft.changes).map((name) => t(LABELS[name] ?? `channelEdit.field.${name}`))} />
      )}
      <Spacer />
      <FormButtons label={t('common.ok')} busy={busy} isSent={isSent} ready={ready && name !== ''} onCancel={onCancel}>
        {!isNew && (
          <Button disabled={!ready || !draft.changed || !name} onClick={onApply}>
            {t('common.apply')}
          </Button>
        )}
      </FormButtons>
    </>
  );
}

function ChannelEditor() {
  const channel = useChannel();
  const { isNew, givenName, name, draft, loaded, isThere } = channel;
  const [tab, setTab] = useState<TabName>('standard');
  const { busy, isSent, error, setError, run, leave } = useAction('', {
    holdsWindow: true,
    about: isNew ? name : '',
    place: draft.place,
  });

  const server = useServerInfo();
  const { data: properties } = useConnectionLoader((call) => call('connection:get-editable-server-properties'));

  const title = t('channelEdit.editTitle', { name: name || givenName || t('channelEdit.newChannel') });
  useWindow(isNew ? t('channelEdit.createTitle') : title);

  const ready = !busy && !loaded.loading && Boolean(loaded.connection.id) && channel.isKnown && isThere;

  // A refusal is about what was sent.
  const typed = JSON.stringify(draft.changes);
  useEffect(() => setError(''), [typed, setError]);

  const save = () =>
    run(async (asked) => {
      if (!name) throw new Error(t('channelEdit.nameRequired'));
      return isNew ? create(channel, asked) : change(channel, asked);
    });

  async function apply() {
    if (await save()) await loaded.reload();
  }

  async function saveAndClose() {
    if (ready && (await save())) await leave();
  }

  // Only the server knows the description and the powers: before its answer they look empty.
  const waits = !loaded.data;
  const isOpen = !busy && channel.isKnown && !(waits && tab === 'permissions');
  useShownWhen(channel.isKnown || !loaded.loading);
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
        <Footer channel={channel} busy={busy} isSent={isSent} ready={ready} onApply={apply} onCancel={cancelWindow} />
      }
    >
      {!isThere && <Notice kind="error">{t('log.channelDeleted', { channel: channel.meant.current })}</Notice>}
      <Notice kind="error">{error || loaded.error}</Notice>
      {/* Made anew when it opens: then its first field gets the keyboard. */}
      <fieldset key={String(channel.isKnown)} className="yorn-stack" disabled={!isOpen}>
        {/* Two stay while others show: the windows for icon and description answer later, and a limit keeps its number. */}
        <Stack hidden={tab !== 'standard'}>
          <StandardTab
            {...channel}
            passwordSet={loaded.data?.passwordSet}
            call={loaded.connection.call}
            server={server}
            waits={waits}
          />
        </Stack>
        {tab === 'audio' && <AudioTab draft={draft} />}
        {tab === 'permissions' && <PermissionsTab draft={draft} />}
        <Stack hidden={tab !== 'advanced'}>
          <AdvancedTab draft={draft} encryptionMode={properties?.virtualserver_codec_encryption_mode ?? 0} />
        </Stack>
      </fieldset>
    </WindowLayout>
  );
}
