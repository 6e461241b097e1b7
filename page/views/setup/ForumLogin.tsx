import { type KeyboardEvent, useState } from 'react';
import { t } from '../../i18n';
import { mainStore, useMainStore } from '../../store';
import { Badge, Button, Card, Notice, Row, TextField } from '../../ui';
import { useAction } from '../../window/use-action';

export function ForumLogin() {
  const account = useMainStore((store) => store.forumIdentity);
  const { busy, error, run } = useAction();
  const [username, setUsername] = useState('');
  const [password, setPassword] = useState('');

  const canLogIn = !busy && username.trim() !== '' && password !== '';
  const logIn = () => run(() => mainStore().loginForum(username.trim(), password));

  // Enter belongs to the login here, not to the wizard around it.
  function onKeyDown(event: KeyboardEvent) {
    if (event.key !== 'Enter' || (!username && !password)) return;
    event.preventDefault();
    if (canLogIn) void logIn();
  }

  return (
    <Card className="setup-forum" title={t('setupWizard.forumTitle')}>
      <div className="yorn-hint">{t('setupWizard.forumText')}</div>
      {account ? (
        <Row>
          <strong>{account.username}</strong>
          <Badge kind="success">{t('setupWizard.accountLinked')}</Badge>
        </Row>
      ) : (
        <Row>
          <TextField label={t('setupWizard.username')} value={username} onChange={setUsername} onKeyDown={onKeyDown} />
          <TextField
            type="password"
            label={t('setupWizard.password')}
            value={password}
            onChange={setPassword}
            onKeyDown={onKeyDown}
          />
          <Button disabled={!canLogIn} onClick={logIn}>
            {busy ? t('setupWizard.loggingIn') : t('setupWizard.logIn')}
          </Button>
        </Row>
      )}
      <Notice kind="error">{error}</Notice>
    </Card>
  );
}
