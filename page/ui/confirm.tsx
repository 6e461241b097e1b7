import { create } from 'zustand';
import { t, useI18n } from '../i18n';
import { endWith } from '../lib/endings';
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

interface Question extends DialogRequest {
  answer: (confirmed: boolean) => void;
}

const useShown = create<{ question: Question | null }>(() => ({ question: null }));

/** One question at a time: a new one answers the shown one with false. */
export function askConfirm(request: DialogRequest): Promise<boolean> {
  if (request.signal.aborted) return Promise.resolve(false);
  useShown.getState().question?.answer(false);
  return new Promise((resolve) => {
    const letGo = endWith(request.signal, () => answer(false));
    const answer = (confirmed: boolean) => {
      letGo();
      useShown.setState({ question: null });
      resolve(confirmed);
    };
    useShown.setState({ question: { ...request, answer } });
  });
}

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
  const { t } = useI18n();
  const { question } = useShown();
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
