import { t } from '../i18n';
import { inTurn } from '../lib/asking';
import { wrapping } from '../lib/wrapping';
import { Button } from './Button';
import { Modal } from './Modal';

interface DialogRequest {
  title: string;
  message: string;
  confirmLabel?: string;
  danger?: boolean;
  icon?: string;
  /** Answers it with false. */
  signal: AbortSignal;
}

const { useShown, ask } = inTurn<DialogRequest, boolean>(false);
export const askConfirm = ask;
export const useShownQuestion = useShown;

export function confirmRemoval(
  message: string,
  signal: AbortSignal,
  kind: 'delete' | 'remove' = 'delete',
): Promise<boolean> {
  const label = kind === 'delete' ? t('common.delete') : t('common.remove');
  return askConfirm({ title: label, message, confirmLabel: label, danger: true, signal });
}

/** Before the user changes what they may do themselves: there may be nobody who could give it back. */
export const confirmOwnRights = (signal: AbortSignal): Promise<boolean> =>
  askConfirm({ title: t('moderation.ownRightsTitle'), message: t('moderation.ownRights'), danger: true, signal });

/** Before a text goes out that somebody else may have saved anew since the user began with it. */
export async function mayReplaceText(before = '', now: string | undefined, signal: AbortSignal): Promise<boolean> {
  if (now === undefined || now.trim() === before.trim()) return true;
  const message = t('common.changedMeanwhile', { text: now.slice(0, 300) });
  return askConfirm({ title: t('common.replace'), message, confirmLabel: t('common.replace'), danger: true, signal });
}

export function ConfirmHost() {
  const { shown: question } = useShown();
  if (!question) return null;
  return (
    <Modal
      role="alertdialog"
      title={question.title}
      icon={question.icon}
      onClose={() => question.answer(false)}
      onSubmit={() => question.answer(true)}
      footer={
        <>
          {/* The Enter that has asked for a removal must not confirm it too. */}
          <Button autoFocus={question.danger} onClick={() => question.answer(false)}>
            {t('common.cancel')}
          </Button>
          <Button type="submit" variant={question.danger ? 'danger' : 'primary'} autoFocus={!question.danger}>
            {question.confirmLabel ?? t('common.ok')}
          </Button>
        </>
      }
    >
      <p className={wrapping(question.message)}>{question.message}</p>
    </Modal>
  );
}
