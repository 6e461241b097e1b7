import type { TemporaryServerPassword, TreeNode } from '../../contract';
import { t } from '../../i18n';
import { channelNameIn, channelNodeId, channelNumberOf } from '../../services/tree/nodes';
import * as ui from '../../ui';
import { confirmRemoval } from '../../ui/confirm';
import { useServerPlace, useTree } from '../../window/connection';
import { sendFrom, useForm } from '../../window/drafts';
import { ChannelSelect } from '../shared/ChannelSelect';
import { ServerTable } from '../shared/ServerTable';
import { useTool } from './use-tool';

const DURATIONS = [3600, 86_400, 604_800];
const EMPTY = {
  description: '',
  durationSeconds: 86_400,
  channelId: 0,
  password: '' as string | null,
  channelPassword: '' as string | null,
};

const randomPassword = () =>
  [...crypto.getRandomValues(new Uint8Array(8))].map((byte) => byte.toString(16).padStart(2, '0')).join('');

interface FormProps {
  tree: TreeNode[];
  busy: boolean;
  act: ReturnType<typeof useTool>['act'];
}

function NewPassword({ tree, busy, act }: FormProps) {
  const place = useServerPlace(['temporary-password']);
  const [form, setForm] = useForm(place, EMPTY);
  const { password, durationSeconds } = form;
  const ready = Boolean(password?.trim()) && durationSeconds > 0;

  function submit() {
    const channelPassword = (form.channelId && form.channelPassword) || '';
    const wanted = { ...form, password: password!, channelPassword };
    if (ready) void act((call) => sendFrom(place, () => call('connection:create-temporary-server-password', wanted)));
  }

  return (
    <ui.Form onSubmit={submit}>
      <fieldset className="yorn-stack" disabled={busy}>
        <h2>{t('adminTools.newPassword')}</h2>
        <span className="yorn-hint">{t('adminTools.newPasswordHint')}</span>
        <div className="admin-password yorn-row">
          <ui.TextField
            className="is-code"
            label={t('adminTools.password')}
            value={password}
            onChange={(password) => setForm({ password })}
          />
          <ui.Button onClick={() => setForm({ password: randomPassword() })}>
            <ui.LineIcon name="dice" /> {t('adminTools.random')}
          </ui.Button>
        </div>
        <ui.TextField
          label={t('adminTools.description')}
          maxLength={200}
          value={form.description}
          onChange={(description) => setForm({ description })}
        />
        <ui.DurationField
          label={t('adminTools.duration')}
          choices={DURATIONS.map((seconds) => [seconds, t(`adminTools.duration.${seconds}`)])}
          value={durationSeconds}
          onChange={(durationSeconds) => setForm({ durationSeconds })}
        />
        <ChannelSelect
          mayGo
          label={t('adminTools.targetChannel')}
          none={t('adminTools.noTargetChannel')}
          tree={tree}
          value={form.channelId > 0 ? channelNodeId(form.channelId) : ''}
          onChange={(id) => setForm({ channelId: channelNumberOf(id) ?? 0 })}
        />
        {form.channelId > 0 && (
          <ui.TextField
            label={t('adminTools.channelPassword')}
            value={form.channelPassword}
            onChange={(channelPassword) => setForm({ channelPassword })}
          />
        )}
        <ui.Button type="submit" variant="primary" disabled={!ready}>
          {t('adminTools.createPassword')}
        </ui.Button>
      </fieldset>
    </ui.Form>
  );
}

export function TemporaryPasswords() {
  const { loaded, data = [], action, act } = useTool((call) => call('connection:list-temporary-server-passwords'));
  const tree = useTree();
  const passwords = data.filter(({ password }) => password);
  const now = Date.now() / 1000;

  const targetOf = ({ channelId }: TemporaryServerPassword) =>
    channelId > 0 && `${t('adminTools.targetChannel')}: ${channelNameIn(tree, channelId) ?? `#${channelId}`}`;
  async function remove(password: string) {
    if (await confirmRemoval(t('common.deleteConfirm', { name: password }), loaded.connection.left))
      await act((call) => call('connection:delete-temporary-server-password', { password }));
  }

  const columns: ui.Column<TemporaryServerPassword>[] = [
    {
      id: 'password',
      label: t('adminTools.password'),
      value: ({ password }) => password,
      cell: ({ password }) => (
        <span className="admin-secret yorn-row">
          <code className="yorn-ellipsis" dir="auto">
            {password}
          </code>
          <ui.CopyButton text={password} />
        </span>
      ),
    },
    {
      id: 'description',
      label: t('adminTools.description'),
      extra: true,
      value: ({ description }) => description,
      cell: (entry) => (
        <ui.TwoLines name={entry.description || '—'}>
          {ui.joined(targetOf(entry), entry.creatorName && t('adminTools.createdBy', { name: entry.creatorName }))}
        </ui.TwoLines>
      ),
    },
    {
      id: 'expires',
      label: t('adminTools.expires'),
      width: '136px',
      value: ({ end }) => end,
      cell: ({ end }) =>
        end > 0 && end <= now ? (
          <ui.Badge kind="error">{t('adminTools.expired')}</ui.Badge>
        ) : (
          <ui.TwoLines name={end > 0 ? ui.formatDuration(end - now) : '—'}>{ui.formatDate(end, 'short')}</ui.TwoLines>
        ),
    },
    ui.buttonColumn('delete', t('common.delete'), ({ password }) => (
      <ui.RemoveButton label={t('common.delete')} disabled={action.busy} onClick={() => remove(password)} />
    )),
  ];

  return (
    <ServerTable
      of={loaded}
      rows={passwords}
      searchLabel={t('adminTools.search')}
      textsOf={({ password, description, creatorName }) => [password, description, creatorName]}
      action={action}
      detail={loaded.connection.id && <NewPassword tree={tree} busy={action.busy} act={act} />}
      empty={t('adminTools.noPasswords')}
      emptyHint={t('adminTools.noPasswordsHint')}
      label={t('adminTools.tempPasswords')}
      columns={columns}
      rowHeight={44}
      idOf={({ password }) => password}
      sortedBy={{ column: 'expires', descending: false }}
    />
  );
}
