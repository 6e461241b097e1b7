import { useLayoutEffect, useRef, useState } from 'react';
import { t } from '../../i18n';
import { titleHere } from '../../store/access';
import { Button, TextField } from '../../ui';
import { Modal } from '../../ui/Modal';
import { giveUp, handOver, useForm } from '../../window/drafts';
import { type ShownPrompt, useShownPrompt } from '../../window/prompt';
import { useAction } from '../../window/use-action';
import { hasRoute } from '../../window/windows';
import { NotSentYet } from '../shared/NotSentYet';
import { PresetPicker } from '../shared/PresetPicker';

async function copyFrom(field: HTMLInputElement): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(field.value);
    return true;
  } catch {
    field.select();
    return document.execCommand?.('copy') ?? false;
  }
}

function useText({ place = '', initialValue = '' }: ShownPrompt) {
  const own = useState(initialValue);
  const kept = useForm(place, initialValue);
  return place ? kept : own;
}

function TextPrompt({ request }: { request: ShownPrompt }) {
  const { readOnly, answer } = request;
  const field = useRef<HTMLInputElement>(null);
  const [text, setText] = useText(request);
  const [copyFailed, setCopyFailed] = useState(false);
  const { busy, isSent, error, run, takeBack } = useAction('', {
    about: [titleHere(request.title), request.about].filter(Boolean).join(': '),
    place: request.place,
    holdsWindow: hasRoute(),
  });
  const ready = readOnly || request.allowEmpty || text.trim() !== '';
  useLayoutEffect(() => {
    // Who comes back to their own words goes on with them.
    if (text === (request.initialValue ?? '')) field.current!.select();
    else field.current!.setSelectionRange(text.length, text.length);
    // eslint-disable-next-line react-hooks/exhaustive-deps
  }, []);

  useLayoutEffect(() => {
    // Disabling the field took the focus from it.
    if (!error) return;
    field.current!.focus();
    field.current!.select();
  }, [error]);

  function close() {
    if (request.place && field.current) giveUp();
    answer(null);
  }
  const cancel = async () => (await takeBack()) && close();

  async function submit() {
    const { send, place = '' } = request;
    if (readOnly && !(await copyFrom(field.current!))) return setCopyFailed(true);
    if (!ready || (send && !(await run((asked) => send(text, asked))))) return;
    if (!send) handOver(place)(true);
    answer(text);
  }

  return (
    <Modal
      title={request.title}
      icon={request.icon}
      onClose={request.isRequired ? undefined : close}
      onCancel={request.isRequired ? undefined : cancel}
      onSubmit={submit}
      footer={
        <>
          {!request.isRequired && (
            <Button onClick={cancel}>{t(readOnly || isSent ? 'common.close' : 'common.cancel')}</Button>
          )}
          <Button type="submit" variant="primary" disabled={busy || !ready}>
            {request.submitLabel ?? (readOnly ? t('common.copy') : t('common.ok'))}
          </Button>
        </>
      }
    >
      {request.place && <NotSentYet />}
      {request.message && <p>{request.message}</p>}
      <TextField
        ref={field}
        autoFocus
        label={request.label}
        type={request.type ?? 'text'}
        placeholder={request.placeholder}
        maxLength={request.maxLength}
        readOnly={readOnly}
        disabled={busy}
        hint={readOnly && t('textInput.copyManually')}
        error={error || (copyFailed && t('textInput.copyFailed'))}
        value={text}
        onChange={setText}
      />
      {request.presets && <PresetPicker category={request.presets} variant="list" onPick={setText} />}
    </Modal>
  );
}

export function TextPromptHost() {
  const { shown } = useShownPrompt();
  return shown && <TextPrompt key={shown.id} request={shown} />;
}
