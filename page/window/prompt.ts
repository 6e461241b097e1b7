import type { Asked } from '../contract';
import { t } from '../i18n';
import { inTurn } from '../lib/asking';
import { UNTIL_ANSWERED } from '../lib/endings';

export interface PromptRequest {
  title: string;
  label: string;
  initialValue?: string;
  message?: string;
  icon?: string;
  type?: string;
  placeholder?: string;
  /** Offers the user's own texts for that. */
  presets?: 'away' | 'kick' | 'ban';
  maxLength?: number;
  allowEmpty?: boolean;
  /** It can't be cancelled. */
  isRequired?: boolean;
  /** Shows the value for copying. */
  readOnly?: boolean;
  submitLabel?: string;
  /** Where what is written waits in the keeper of drafts. Not for passwords. */
  place?: string;
  /**
   * What is done with the text. The prompt stays when that fails, which it tells, or answers false. Each call that changes
   * something names the prompt by what this gets.
   */
  send?(text: string, asked: Asked): Promise<unknown>;
  /** Whom or what it is about: for the log, when it is closed before that has ended. */
  about?: string;
  /** Cancels it. */
  signal: AbortSignal;
}

/** Answers null when cancelled. */
export const { useShown: useShownPrompt, ask: prompt } = inTurn<PromptRequest, string | null>(null);
export type ShownPrompt = NonNullable<ReturnType<typeof useShownPrompt.getState>['shown']>;

async function copyDialog(label: string, value: string): Promise<boolean> {
  const question = { title: t('common.copy'), label, initialValue: value, readOnly: true, signal: UNTIL_ANSWERED };
  return (await prompt(question)) !== null;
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
