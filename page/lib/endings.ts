// Menus, questions and prompts end with what they are about: each takes a signal for that.

/** For one about the program itself, which no server or person can leave behind. */
export const UNTIL_ANSWERED = new AbortController().signal;

/** Cancels what is open when the signal ends. Gives what lets go of it. */
export function endWith(signal: AbortSignal, cancel: () => void): () => void {
  signal.addEventListener('abort', cancel);
  return () => signal.removeEventListener('abort', cancel);
}
