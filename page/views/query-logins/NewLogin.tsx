import { useState } from 'react';
import type { Asked, CreateQueryResponse } from '../../contract';
import { t } from '../../i18n';
import { Button, CopyButton, Facts, Form, FormButtons, Notice, Row, TextField } from '../../ui';
import { useAction } from '../../window/use-action';

const SHORTEST = 3;
const LONGEST = 64;

interface NewLoginProps {
  create(username: string, asked: Asked): Promise<CreateQueryResponse>;
  onCreated(credentials: CreateQueryResponse): void;
  onCancel(): void;
}

export function NewLogin({ create, onCreated, onCancel }: NewLoginProps) {
  // The password is shown only once.
  const { busy, isSent, error, run, takeBack, leave } = useAction('', {
    holdsWindow: true,
    isToBeSeen: true,
  });
  const [typed, setTyped] = useState('');
  const username = typed.trim();

  const submit = () =>
    run(async (asked) => {
      if (username.length < SHORTEST || username.length > LONGEST) throw new Error(t('queryManage.invalidUsername'));
      const { username: name, password } = await create(username, asked);
      onCreated({ username: name.trim() || username, password });
    });

  const cancel = async () => (await takeBack()) && leave(onCancel);

  return (
    <Form className="yorn-stack" onSubmit={submit} onCancel={cancel}>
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
        <FormButtons
          label={t('common.create')}
          busy={busy}
          isSent={isSent ? undefined : false}
          ready={username.length >= SHORTEST}
          onCancel={cancel}
        />
      </Row>
    </Form>
  );
}

/** As long as the password, within limits that don't betray much. */
const masked = (password: string) => '•'.repeat(Math.max(8, Math.min(24, password.length)));

interface CredentialsProps {
  of: CreateQueryResponse;
  server: string;
  onDone(): void;
}

export function Credentials({ of: { username, password }, server, onDone }: CredentialsProps) {
  const [shown, setShown] = useState(false);
  return (
    <>
      <h2>{t('queryManage.credentialsTitle')}</h2>
      <Notice kind="warn">{t('queryManage.copyNow')}</Notice>
      <Facts
        facts={[
          { label: t('infoPanel.server'), value: server },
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
