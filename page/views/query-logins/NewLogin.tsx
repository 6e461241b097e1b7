import { useState } from 'react';
import type { CreateQueryResponse } from '../../contract';
import { t } from '../../i18n';
import { Button, CopyButton, Facts, Form, FormButtons, Notice, Row, TextField } from '../../ui';
import { useAction } from '../../window/use-action';

const SHORTEST = 3;
const LONGEST = 64;

interface NewLoginProps {
  create(username: string): Promise<CreateQueryResponse>;
  onCreated(credentials: CreateQueryResponse): void;
  onCancel(): void;
}

export function NewLogin({ create, onCreated, onCancel }: NewLoginProps) {
  const { busy, error, run } = useAction('', { holdsWindow: true });
  const [typed, setTyped] = useState('');
  const username = typed.trim();

  const submit = () =>
    run(async () => {
      if (username.length < SHORTEST || username.length > LONGEST) throw new Error(t('queryManage.invalidUsername'));
      const { username: name, password } = await create(username);
      onCreated({ username: name.trim() || username, password });
    });

  return (
    <Form className="yorn-stack" onSubmit={submit} onCancel={() => busy || onCancel()}>
      <h2>{t('queryManage.createTitle')}</h2>
      <span className="yorn-hint">{t('queryManage.createHint')}</span>
      <TextField
        autoFocus
        label={t('queryManage.username')}
        placeholder={t('queryManage.usernamePlaceholder')}
        hint={t('queryManage.usernameHint')}
        maxLength={LONGEST}
        readOnly={busy}
        value={typed}
        onChange={setTyped}
      />
      <Notice kind="error">{error}</Notice>
      <Row>
        <FormButtons label={t('common.create')} busy={busy} ready={username.length >= SHORTEST} onCancel={onCancel} />
      </Row>
    </Form>
  );
}

/** As long as the password, within limits that don't betray much. */
const masked = (password: string) => '•'.repeat(Math.max(8, Math.min(24, password.length)));

export function Credentials({ of: { username, password }, onDone }: { of: CreateQueryResponse; onDone(): void }) {
  const [shown, setShown] = useState(false);
  return (
    <>
      <h2>{t('queryManage.credentialsTitle')}</h2>
      <Notice kind="warn">{t('queryManage.copyNow')}</Notice>
      <Facts
        facts={[
          { label: t('queryManage.username'), value: username, code: true, copy: username },
          { label: t('queryManage.password'), value: shown ? password : masked(password), code: true },
        ]}
      />
      <Row>
        <Button onClick={() => setShown(!shown)}>{t(shown ? 'queryManage.hide' : 'queryManage.show')}</Button>
        <CopyButton text={password} />
      </Row>
      <Row>
        <Button variant="primary" onClick={onDone}>
          {t('queryManage.done')}
        </Button>
      </Row>
    </>
  );
}
