// What the user has begun to write, under all forms and editors. It belongs to what it is about and not to the window in
// which it is typed: that may be closed, made anew or pointed elsewhere at any moment. The main window keeps it for the
// others, letter by letter and in memory only. It keeps words and nothing else: nobody remembers a switch that was tried,
// or sees that it would be sent along. No password may come here.
import { useCallback, useEffect, useReducer, useRef, useSyncExternalStore } from 'react';
import { isSame, only } from '../lib/compare';
import { keepInSession, keptInSession, sessionKeys } from '../lib/outlive';
import { onTold, tell, topic } from './tell';
import { hasRoute } from './windows';

const PREFIX = 'orvane.draft.';
const drafts = new Map<string, unknown>();
const listeners = new Set<() => void>();
let changes = 0;

type Entry = [place: string, draft: unknown];
const KEPT = topic<Entry>('draft-kept');
const ASKED = topic('drafts-asked');
const TOLD = topic<Entry[]>('drafts-told');

function take([place, draft]: Entry): void {
  if (draft === undefined) drafts.delete(place);
  else drafts.set(place, draft);
  if (!hasRoute()) keepInSession(PREFIX + place, draft);
  changes++;
  for (const listener of listeners) listener();
}

/** Called once, for the life of the window. */
export function shareDrafts(): void {
  onTold(KEPT, take);
  if (!hasRoute()) {
    const kept = sessionKeys().filter((key) => key.startsWith(PREFIX));
    for (const key of kept) drafts.set(key.slice(PREFIX.length), keptInSession(key));
    const answer = () => tell(TOLD, [...drafts]);
    onTold(ASKED, answer);
    // All pages end together, and another window may have asked before this one could hear it.
    return answer();
  }
  onTold(TOLD, (known) => known.filter(([place]) => !drafts.has(place)).forEach(take));
  tell(ASKED, null);
}

/** By the server's address, since a tab keeps its id when it enters another one, and then by whatever it is about. */
export const draftPlace = (server: string, ...about: (string | number | null | undefined)[]) =>
  JSON.stringify([server, ...about]);

export const draftIn = (place: string) => drafts.get(place);
export const draftPlaces = () => [...drafts.keys()];

/** Nothing empties the place. */
export function keepDraft(place: string, draft: unknown): void {
  if (draft === undefined && !drafts.has(place)) return;
  take([place, draft]);
  tell(KEPT, [place, draft]);
}

/** What it is about has got another name. */
export function moveDraft(from: string, to: string): void {
  if (from === to || !drafts.has(from)) return;
  if (!drafts.has(to)) keepDraft(to, drafts.get(from));
  keepDraft(from, undefined);
}

const textsIn = (draft: unknown): string[] =>
  typeof draft === 'string' ? [draft.trim()] : Object.values(draft ?? {}).flatMap(textsIn);

/** All that quitting would lose: of each form the longest text. */
export const begunTexts = () =>
  [...drafts.values()]
    .map((draft) => textsIn(draft).reduce((longest, text) => (text.length > longest.length ? text : longest), ''))
    .filter(Boolean);

/** Every test begins with none. */
export const forgetDrafts = () => drafts.clear();

const shownHere = new Set<{ place: string }>();

/** Whether this window shows something that was written and not sent. */
export const holdsDraft = () => [...shownHere].some(({ place }) => drafts.has(place));

function follow(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

/** Like `useState`, for what somebody writes. Set it back to `empty` when it was sent, or knowingly given up. */
export function useKept<Value extends string | object>(place: string, empty: Value) {
  // React would look at one place only a moment late when another takes its turn, and take back a letter typed meanwhile.
  useSyncExternalStore(follow, () => changes);
  const [, show] = useReducer((count: number) => count + 1, 0);
  const kept = drafts.get(place) as Value | undefined;
  const nothing = useRef(empty);
  nothing.current = empty;
  useEffect(() => {
    const shown = { place };
    shownHere.add(shown);
    return () => void shownHere.delete(shown);
  }, [place]);
  // After sending, the server says the same.
  const isKnown = kept !== undefined && isSame(kept, empty);
  useEffect(() => {
    if (isKnown && isSame(drafts.get(place), nothing.current)) keepDraft(place, undefined);
  }, [place, isKnown]);
  const set = useCallback(
    (change: Value | ((old: Value) => Value)) => {
      const next = typeof change === 'function' ? change((drafts.get(place) as Value) ?? nothing.current) : change;
      keepDraft(place, isSame(next, nothing.current) ? undefined : next);
      show(); // React begins to follow a moment after a field can be typed in
    },
    [place],
  );
  return [kept ?? empty, set] as const;
}

/** Like `useKept`, for a whole form: of its fields only those that hold words outlive the window. */
export function useKeptForm<Form extends object>(place: string, empty: Form, words: readonly (keyof Form)[]) {
  const isWord = (name: keyof Form) => words.includes(name);
  const [texts, keep] = useKept<Partial<Form>>(place, only(empty, isWord));
  const others = useRef<Partial<Form>>({});
  const nothing = useRef(empty);
  nothing.current = empty;
  const set = useCallback(
    (change: Form | ((old: Form) => Form)) =>
      keep((latest) => {
        const old = { ...nothing.current, ...others.current, ...latest };
        const next = typeof change === 'function' ? change(old) : change;
        others.current = only(next, (name) => !isWord(name) && !isSame(next[name], nothing.current[name]));
        return only(next, isWord);
      }),
    [keep],
  );
  return [{ ...empty, ...others.current, ...texts }, set] as const;
}

export const useKeptText = (place: string) => useKept<string>(place, '');
