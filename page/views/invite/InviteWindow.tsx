import './invite.css';
import { useState } from 'react';
import { closeWindow } from '../../bridge';
import { errorText } from '../../bridge/errors';
import { t } from '../../i18n';
import { channelNumberOf } from '../../services/tree/nodes';
import { pushLocalEvent } from '../../store/event-log';
import * as ui from '../../ui';
import { useServerInfo, useWindowConnection } from '../../window/connection';
import { useDialogParams } from '../../window/dialogs';
import { copyText } from '../../window/prompt';
import { useAction } from '../../window/use-action';
import { useConnectionLoader } from '../../window/use-loader';
import { useWindow } from '../../window/use-window';
import { channelFor, channelPath, invitationLink, type Kind, KINDS } from './link';

const WEEK = 604_800;

/** For another channel or server everything begins anew: a password or key is for one server only. */
export default function InviteWindow() {
  useWindow(t('invite.title'));
  const { channel, selected } = useDialogParams('invite-friend');
  const { visit } = useWindowConnection();
  return <Invite key={`${visit} ${channel} ${selected}`} channelId={channel} selectedId={selected} />;
}

function Invite({ channelId, selectedId }: { channelId?: string; selectedId?: string }) {
  const server = useServerInfo();
  const { data: tree = [], connection } = useConnectionLoader((call) => call('connection:get-tree'));
  const { connected, call } = connection;
  const channel = channelFor(tree, channelId ?? selectedId);

  const [kind, setKind] = useState<Kind>('orv2server');
  const [withServer, setWithServer] = useState(true);
  const [withChannel, setWithChannel] = useState(channelId !== undefined);
  const [token, setToken] = useState<string>();
  const [password, setPassword] = useState('');
  const [withPassword, setWithPassword] = useState(false);
  const [copied, setCopied] = useState('');
  const [justCopied, showCopied] = ui.useMoment();
  const { busy, run } = useAction();

  const path = channel ? channelPath(tree, channel.id) : '';
  const link =
    connected && withServer
      ? invitationLink(kind, {
          address: server?.address ?? '',
          channel: withChannel && channel ? { id: channel.id, path } : undefined,
          token,
          password: withPassword ? password : '',
        })
      : '';

  async function copy() {
    if (!link) return pushLocalEvent(t('invite.noLink'), 'warn');
    if (!(await copyText(t('invite.copyPrompt'), link))) return;
    setCopied(link);
    showCopied();
    pushLocalEvent(t('invite.copied'));
  }

  const createPassword = () =>
    run(async () => {
      const made = crypto.randomUUID().replaceAll('-', '').slice(0, 16);
      try {
        await call('connection:create-temporary-server-password', {
          password: made,
          description: t('invite.temporaryPasswordDescription'),
          durationSeconds: WEEK,
          channelId: channelNumberOf(channel!.id) ?? 0,
          channelPassword: '',
        });
      } catch (error) {
        return pushLocalEvent(errorText(error), 'warn');
      }
      setPassword(made);
      setWithPassword(true);
      pushLocalEvent(t('invite.passwordCreated'));
    });

  const nothing = connected ? t('invite.noServer') : t('invite.notConnected');
  return (
    <ui.WindowLayout
      header={
        <div className="invite-head">
          <h2>{t('invite.title')}</h2>
          <span className="yorn-hint">{t('invite.lead')}</span>
        </div>
      }
      footer={
        <>
          <ui.Button onClick={closeWindow}>{t('common.close')}</ui.Button>
          <ui.Button variant="primary" disabled={!link} onClick={copy}>
            {justCopied && copied === link ? t('invite.done') : t('invite.copy')}
          </ui.Button>
        </>
      }
    >
      {!connected && <ui.Notice kind="warn">{t('invite.notConnected')}</ui.Notice>}
      <ui.Segmented
        label={t('invite.kind')}
        disabled={!connected}
        value={kind}
        onChange={setKind}
        options={KINDS.map((value) => ({ value, label: t(`invite.kind.${value}`) }))}
      />
      <ui.Card title={t('invite.target')}>
        <ui.Switch
          label={t('invite.server')}
          hint={server?.name || server?.address || '–'}
          checked={withServer}
          onChange={setWithServer}
        />
        <ui.Switch
          label={t('invite.channel')}
          hint={path || t('invite.noChannel')}
          disabled={!channel}
          checked={withChannel && channel !== undefined}
          onChange={setWithChannel}
        />
      </ui.Card>
      <ui.Card title={t('invite.include')}>
        {token === undefined ? (
          <div className="invite-extra yorn-row">
            <ui.TwoLines name={t('invite.privilegeKey')}>{t('invite.privilegeKeyHint')}</ui.TwoLines>
            <ui.Button onClick={() => setToken('')}>{t('invite.addToken')}</ui.Button>
          </div>
        ) : (
          <ui.TextField autoFocus label={t('invite.token')} value={token} onChange={setToken} />
        )}
        <div className="invite-extra yorn-row">
          <ui.TwoLines name={t('invite.temporaryPassword')}>{t('invite.temporaryPasswordHint')}</ui.TwoLines>
          <ui.Button
            title={channel ? undefined : t('invite.noChannel')}
            disabled={!connected || !channel || busy}
            onClick={createPassword}
          >
            {t('invite.createPassword')}
          </ui.Button>
        </div>
        {password && (
          <ui.Checkbox
            label={t('invite.includePassword')}
            hint={password}
            checked={withPassword}
            onChange={setWithPassword}
          />
        )}
      </ui.Card>
      <textarea
        className="yorn-input invite-link"
        aria-label={t('invite.copyPrompt')}
        rows={kind === 'html' ? 4 : 2}
        readOnly
        value={link || nothing}
      />
    </ui.WindowLayout>
  );
}
