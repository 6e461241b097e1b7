import { useRef, useState } from 'react';
import { isPrivilegeKeyInvalidError } from '../../bridge/errors';
import type { Asked } from '../../contract';
import { t } from '../../i18n';
import { Button, Row, TextField } from '../../ui';
import type { useAction } from '../../window/use-action';

/** The typed key, and how it is sent. The form around it has the buttons. */
export function useRedeeming(
  action: ReturnType<typeof useAction>,
  send: (token: string, asked: Asked) => Promise<unknown>,
  given = '',
) {
  const [token, setToken] = useState(given);
  const field = useRef<HTMLInputElement>(null);

  async function redeem(): Promise<boolean> {
    if (!token.trim()) {
      action.setError(t('privilegeKey.enterKey'));
      return false;
    }
    const done = await action.run(async (asked) => {
      try {
        await send(token.trim(), asked);
      } catch (error) {
        throw isPrivilegeKeyInvalidError(error) ? new Error(t('privilegeKey.invalid')) : error;
      }
    });
    if (!done) field.current?.select();
    return done;
  }
  return { token, setToken, field, redeem };
}

interface Props {
  firstAdmin?: boolean;
  busy: boolean;
  error: string;
  typing: ReturnType<typeof useRedeeming>;
}

export function RedeemKeyFields({ firstAdmin, busy, error, typing: { token, setToken, field } }: Props) {
  async function paste() {
    // The web view may refuse to say what the clipboard holds.
    const text = await navigator.clipboard.readText().catch(() => '');
    if (text.trim()) setToken(text.trim());
    field.current?.focus();
  }

  return (
    <>
      <h2>{t(firstAdmin ? 'privilegeKey.firstAdminTitle' : 'privilegeKey.redeemTitle')}</h2>
      <p className="yorn-hint">{t(firstAdmin ? 'privilegeKey.firstAdminText' : 'privilegeKey.redeemText')}</p>
      <Row className="privilege-key-field">
        <TextField
          ref={field}
          autoFocus
          className="is-code"
          label={t('privilegeKey.field')}
          placeholder={t('privilegeKey.placeholder')}
          error={error}
          readOnly={busy}
          value={token}
          onChange={setToken}
        />
        <Button disabled={busy} onClick={paste}>
          {t('privilegeKey.paste')}
        </Button>
      </Row>
    </>
  );
}
