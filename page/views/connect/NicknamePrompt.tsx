import { useEffect, useState } from 'react';
import { useI18n } from '../../i18n';
import {
  firstRealNickname,
  isPlaceholderNickname,
  LONGEST_NICKNAME,
  registerNicknamePrompt,
} from '../../services/profiles/nickname';
import { Button, TextField } from '../../ui';
import { Modal } from '../../ui/Modal';
import { useAction } from '../../window/use-action';

interface Props {
  initial: string;
  /** Its failure is shown. */
  onConfirm(nickname: string): unknown;
  /** Without it a nickname is required. */
  onCancel?(): void;
}

export function NicknamePrompt({ initial, onConfirm, onCancel }: Props) {
  const { t } = useI18n();
  const { busy, error, setError, run } = useAction();
  const [nickname, setNickname] = useState(firstRealNickname(initial) ?? '');

  function confirm() {
    if (isPlaceholderNickname(nickname)) setError(t('nicknamePrompt.errorRequired'));
    else if (!busy) void run(async () => onConfirm(nickname.trim()));
  }

  return (
    <Modal
      className="nickname-prompt"
      title={t('nicknamePrompt.title')}
      icon="client-change_nickname"
      onClose={onCancel}
      onSubmit={confirm}
      footer={
        <>
          {onCancel && <Button onClick={onCancel}>{t('common.cancel')}</Button>}
          <Button type="submit" variant="primary" disabled={busy}>
            {busy ? t('nicknamePrompt.saving') : t('common.ok')}
          </Button>
        </>
      }
    >
      <p>{t('nicknamePrompt.description')}</p>
      <TextField
        autoFocus
        label={t('nicknamePrompt.nickname')}
        placeholder={t('nicknamePrompt.placeholder')}
        maxLength={LONGEST_NICKNAME}
        error={error}
        value={nickname}
        onChange={setNickname}
      />
    </Modal>
  );
}

interface Request {
  initial: string;
  answer(nickname: string | null): void;
}

/** Serves `askNickname` in this window. A new request answers the shown one with nothing. */
export function NicknamePromptHost() {
  const [request, setRequest] = useState<Request | null>(null);
  useEffect(() => {
    let shown: Request | undefined;
    return registerNicknamePrompt(
      (initial) =>
        new Promise((resolve) => {
          shown?.answer(null);
          const answer = (nickname: string | null) => {
            setRequest(null);
            resolve(nickname);
          };
          setRequest((shown = { initial, answer }));
        }),
    );
  }, []);
  return (
    request && (
      <NicknamePrompt initial={request.initial} onConfirm={request.answer} onCancel={() => request.answer(null)} />
    )
  );
}
