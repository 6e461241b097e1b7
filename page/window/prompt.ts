import { create } from 'zustand';
import { t } from '../i18n';

export interface PromptRequest {
  title: string;
  label: string;
  initialValue?: string;
  message?: string;
  icon?: string;
  type?: string;
  maxLength?: number;
  allowEmpty?: boolean;
  /** Shows the value for copying. */
  readOnly?: boolean;
  submitLabel?: string;
  signal?: AbortSignal;
}

export interface ShownPrompt extends PromptRequest {
  id: number;
  answer(text: string | null): void;
}

export const useShownPrompt = create<{ shown: ShownPrompt | null }>(() => ({ shown: null }));
let prompts = 0;

/** Null when cancelled. There is one prompt at a time: a new one cancels the shown one. */
export function prompt(request: PromptRequest): Promise<string | null> {
  if (request.signal?.aborted) return Promise.resolve(null);
  useShownPrompt.getState().shown?.answer(null);
  return new Promise((resolve) => {
    const cancel = () => answer(null);
    const answer = (text: string | null) => {
      request.signal?.removeEventListener('abort', cancel);
      useShownPrompt.setState({ shown: null });
      resolve(text);
    };
    request.signal?.addEventListener('abort', cancel);
    useShownPrompt.setState({ shown: { ...request, id: ++prompts, answer } });
  });
}

async function copyDialog(label: string, value: string): Promise<boolean> {
  return (await prompt({ title: t('common.copy'), label, initialValue: value, readOnly: true })) !== null;
}

/** Where the clipboard refuses, the user gets the text to copy by hand. False when that is cancelled. */
export async function copyText(label: string, value: string): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(value);
    return true;
  } catch {
    return copyDialog(label, value);
  }
}
