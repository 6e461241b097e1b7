import './forum.css';
import { useState } from 'react';
import { orvaneInvoke } from '../../../bridge';
import type { ForumIdentity } from '../../../contract';
import { t } from '../../../i18n';
import { UNTIL_ANSWERED } from '../../../lib/endings';
import { readText, writeSetting } from '../../../lib/settings';
import { DEFAULT_IDENTITY_KEY } from '../../../services/profiles/identities';
import { mainStore, useMainStore } from '../../../store';
import { Badge, Button, Form, Notice, Row, TextField } from '../../../ui';
import { prompt } from '../../../window/prompt';
import { useAction } from '../../../window/use-action';
import { ForumBadge } from '../../shared/ForumBadge';
import { ServerNicknames } from '../../shared/ServerNicknames';
import type { Page } from '../page';
import { Group } from '../rows';
import { BadgesDialog } from './BadgesDialog';

function Login() {
  const [username, setUsername] = useState('');
  const [password, setPassword] = useState('');
  const { busy, error, run } = useAction();
  return (
    <Group title={t('settings.forum.login')} description={t('settings.forum.loginDescription')}>
      <Form
        className="forum-login yorn-row"
        onSubmit={() => run(() => mainStore().loginForum(username.trim(), password))}
      >
        <TextField label={t('settings.forum.username')} value={username} onChange={setUsername} />
        <TextField label={t('settings.forum.password')} type="password" value={password} onChange={setPassword} />
        <Button type="submit" variant="primary" disabled={busy || !username.trim() || !password}>
          {t(busy ? 'settings.forum.loggingIn' : 'settings.forum.login')}
        </Button>
      </Form>
      <Notice kind="error">{error}</Notice>
    </Group>
  );
}

async function logOut(): Promise<void> {
  await orvaneInvoke('forum:logout');
  if (readText(DEFAULT_IDENTITY_KEY)?.startsWith('forum-')) writeSetting(DEFAULT_IDENTITY_KEY, null);
}

function Account({ identity }: { identity: ForumIdentity }) {
  const { busy, error, run } = useAction();
  const pill = (label: string, is?: boolean) => (
    <Badge kind={is ? 'success' : undefined}>{`${t(label)}: ${t(is ? 'common.yes' : 'common.no')}`}</Badge>
  );
  return (
    <Group title={t('settings.forum.connected')} description={t('settings.forum.connectedDescription')}>
      <Row className="is-wrapping">
        <span>
          <strong>{identity.username}</strong>
          {identity.email && <span className="yorn-hint"> {identity.email}</span>}
        </span>
        {pill('settings.forum.staff', identity.isStaff)}
        {pill('settings.forum.premium', identity.isPremium)}
        <span className="yorn-spacer" />
        <Button disabled={busy} onClick={() => run(logOut)}>
          {t('settings.forum.logout')}
        </Button>
      </Row>
      <Notice kind="error">{error}</Notice>
    </Group>
  );
}

const redeemCode = () =>
  prompt({
    title: t('settings.forum.redeemTitle'),
    label: t('settings.forum.codeLabel'),
    submitLabel: t('settings.forum.redeem'),
    signal: UNTIL_ANSWERED,
    send: (code) => orvaneInvoke('forum:redeem-badge', { code: code.trim() }),
  });

function Badges({ identity }: { identity: ForumIdentity }) {
  const [configures, setConfigures] = useState(false);
  const badges = identity.badges ?? [];
  return (
    <Group title={t('settings.forum.badges')} description={t('settings.forum.badgesDescription')}>
      <Row className="is-wrapping">
        {badges.map(({ id, imageUrl, name }) => (
          <ForumBadge key={id} address={imageUrl} name={name} size={28} />
        ))}
        {badges.length === 0 && <span className="yorn-hint">{t('settings.forum.noBadgesEquipped')}</span>}
      </Row>
      <Row>
        <Button onClick={() => setConfigures(true)}>{t('settings.forum.configure')}</Button>
        <Button onClick={redeemCode}>{t('settings.forum.redeemCode')}</Button>
      </Row>
      {configures && <BadgesDialog onClose={() => setConfigures(false)} />}
    </Group>
  );
}

function ForumPage() {
  const identity = useMainStore((store) => store.forumIdentity);
  if (!identity) return <Login />;
  return (
    <>
      <Account identity={identity} />
      <Badges identity={identity} />
      <Group title={t('settings.forum.serverNicknames')} description={t('settings.forum.serverNicknamesDescription')}>
        <ServerNicknames />
      </Group>
    </>
  );
}

export const forumPage: Page = {
  id: 'forum',
  icon: 'M10 10a3.5 3.5 0 1 0 0-7 3.5 3.5 0 0 0 0 7zM3.5 17c.6-3.2 3.2-5 6.5-5s5.9 1.8 6.5 5',
  entries: [
    { label: 'settings.forum.login', hint: 'settings.forum.loginDescription' },
    { label: 'settings.forum.badges', hint: 'settings.forum.badgesDescription' },
    { label: 'settings.forum.redeemCode', group: 'settings.forum.badges' },
    { label: 'settings.forum.serverNicknames', hint: 'settings.forum.serverNicknamesDescription' },
  ],
  View: ForumPage,
};
