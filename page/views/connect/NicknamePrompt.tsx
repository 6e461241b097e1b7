import { useState } from 'react';
import { useI18n } from '../../i18n';
import {
  firstRealNickname,
  isPlaceholderNickname,
  LONGEST_NICKNAME,
  useNicknamePrompt,
} from '../../services/profiles/nickname';
import { FormButtons, TextField } from '../../ui';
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
      footer={<FormButtons label={t(busy ? 'nicknamePrompt.saving' : 'common.ok')} busy={busy} onCancel={onCancel} />}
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

/** Serves `askNickname` in this window. */
export function NicknamePromptHost() {
  const { shown } = useNicknamePrompt();
  return (
    shown && (
      <NicknamePrompt
        key={shown.id}
        initial={shown.initial}
        onConfirm={shown.answer}
        onCancel={() => shown.answer(null)}
      />
    )
  );
}
