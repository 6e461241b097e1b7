// What the user has begun and not sent, under all forms and chats. It belongs to who writes, to what it is about and to
// the server, not to the window in which it is typed. All forms have one rule. One that its user closes is given up, but
// for a longer text. What is taken from them comes back whole, words and choices, and is marked: by a kick, by the end of
// a page or of the program, or by a window that turns to something else. Of a password only null is kept.
import { useCallback, useEffect, useLayoutEffect, useReducer, useRef, useSyncExternalStore } from 'react';
import { CLOSED, holdWindowOpen } from '../bridge';
import type { ConnectionTabInfo } from '../contract';
import { isSame, isSecret } from '../lib/compare';
import { keepInSession, keptInSession } from '../lib/outlive';
import { asRecord, DRAFTS, readJson, readText, writeSetting } from '../lib/settings';
import { hasRoute } from './windows';

const KEPT_MS = 60 * 24 * 3600 * 1000;
/** Until the program ends, the web view's journal keeps on the disk what each letter has replaced. */
const PAUSE_MS = 1000;
/** Longer than one line: nobody writes that again for one key pressed in error. */
const LONG = 80;
/** By the form's or the field's name: where people write letters, however short. */
const LETTERS = /description|message|complaint|report/i;

const drafts = new Map<string, unknown>();
/** The forms that the window shows, by their places. */
const shown = new Set<{ place: string }>();
/** Those in which all was written since they show. */
const begun = new Set<string>();
const listeners = new Set<() => void>();
let changes = 0;

function tellOfChange(): void {
  changes++;
  for (const listener of listeners) listener();
}

function take(place: string, draft: unknown): void {
  if (draft === undefined) drafts.delete(place);
  else drafts.set(place, draft);
  tellOfChange();
}

function read(key: string | null): void {
  if (!key?.startsWith(DRAFTS)) return;
  const { at, draft } = asRecord(readJson(key));
  if (Date.now() - Number(at) > KEPT_MS) writeSetting(key, null);
  else take(key.slice(DRAFTS.length), draft);
}

/** Called once, for the life of the window. */
export function followDrafts(): void {
  // The last letters before a page ended.
  for (const key of Object.keys(sessionStorage).filter((key) => key.startsWith(DRAFTS))) {
    writeSetting(key, keptInSession(key) as string);
    keepInSession(key, undefined);
  }
  Object.keys(localStorage).forEach(read);
  window.addEventListener('storage', ({ key }) => read(key));
  // Before the program ends it hides all windows.
  document.addEventListener('visibilitychange', store);
  window.addEventListener(CLOSED, () => hasRoute() && giveUp()); // the main window closes with the program
}

type Person = Pick<ConnectionTabInfo, 'address' | 'identity'>;

/** On which server, as whom, and then whatever it is about. Nothing stands for what is the same on all servers. */
export const draftPlace = (at: Person | null | undefined, ...about: (string | number | null | undefined)[]) =>
  JSON.stringify([at?.address, at?.identity, ...about]);

export const draftIn = (place: string) => drafts.get(place);

/** As they are to be stored. */
const unstored = new Map<string, string | null>();
let due: number | undefined;

const withoutSecrets = (name: string, value: unknown) =>
  isSecret(name) && typeof value === 'string' && value ? null : value;

function store(): void {
  for (const [place, text] of unstored) {
    if (text !== readText(DRAFTS + place)) writeSetting(DRAFTS + place, text);
    keepInSession(DRAFTS + place, undefined);
  }
  unstored.clear();
}

/** Nothing empties the place. */
export function keepDraft(place: string, draft: unknown): void {
  if (draft === undefined && !drafts.has(place)) return;
  take(place, draft);
  const text = draft === undefined ? null : JSON.stringify({ at: Date.now(), draft }, withoutSecrets);
  unstored.set(place, text);
  keepInSession(DRAFTS + place, text);
  clearTimeout(due);
  // What was sent must not come back.
  if (draft === undefined) store();
  else due = window.setTimeout(store, PAUSE_MS);
}

/** What it is about has got another name. */
export function moveDraft(from: string, to: string): void {
  if (from === to || !drafts.has(from)) return;
  if (!drafts.has(to)) {
    begun.add(to);
    keepDraft(to, drafts.get(from));
  }
  keepDraft(from, undefined);
}

/** Every test begins with none. */
export const forgetDrafts = () => [drafts, begun, unstored].forEach((all) => all.clear());

/** Whether this window shows something that was written and not sent. */
export const holdsDraft = () => [...shown].some(({ place }) => drafts.has(place));

const isLong = ([name, draft]: [string, unknown]): boolean =>
  typeof draft === 'string'
    ? draft.length > LONG || draft.includes('\n') || (draft !== '' && LETTERS.test(name))
    : Object.entries(draft ?? {}).some(isLong);

/** When the window, or a dialog or a part of it, is closed by hand. What it shows beside a longer text belongs to that. */
export function giveUp(): void {
  const places = [...shown].map(({ place }) => place);
  if (!places.some((place) => isLong([place, drafts.get(place)])))
    places.forEach((place) => keepDraft(place, undefined));
}

function follow(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

/** Like `useState`, for what somebody writes; of a form, only what has changed. Set it back to `empty` when it was sent. */
export function useKept<Value extends string | object>(place: string, empty: Value) {
  // React would look at one place only a moment late when another takes its turn, and take back a letter typed meanwhile.
  useSyncExternalStore(follow, () => changes);
  const [, show] = useReducer((count: number) => count + 1, 0);
  const kept = drafts.get(place) as Value | undefined;
  const nothing = useRef(empty);
  nothing.current = empty;
  // After sending, the server says the same.
  const isKnown = kept !== undefined && isSame(kept, empty);
  useEffect(() => {
    if (isKnown && isSame(drafts.get(place), nothing.current)) keepDraft(place, undefined);
  }, [place, isKnown]);
  const set = useCallback(
    (change: Value | Partial<Value & object> | ((old: Value) => Value)) => {
      const old = (drafts.get(place) as Value) ?? nothing.current;
      if (typeof change === 'object') change = { ...(old as object), ...change } as Value;
      const next = typeof change === 'function' ? change(old) : change;
      if (!drafts.has(place)) begun.add(place);
      keepDraft(place, isSame(next, nothing.current) ? undefined : next);
      show(); // React begins to follow a moment after a field can be typed in
    },
    [place],
  );
  return [kept ?? empty, set] as const;
}

/** The same for a form. */
export function useForm<Value extends string | object>(place: string, empty: Value) {
  const isKept = drafts.has(place);
  useLayoutEffect(() => {
    const form = { place };
    shown.add(form);
    tellOfChange();
    return () => {
      shown.delete(form);
      begun.delete(place);
      tellOfChange();
    };
  }, [place]);
  // Else the desktop would close it without a word.
  useEffect(() => (isKept ? holdWindowOpen(() => true) : undefined), [isKept]);
  return useKept(place, empty);
}

/** What has come back into the window's forms, and what gives it up. */
export function useReturned(): (() => void) | undefined {
  useSyncExternalStore(follow, () => changes);
  const places = [...shown].map(({ place }) => place).filter((place) => drafts.has(place) && !begun.has(place));
  return places.length > 0 ? () => places.forEach((place) => keepDraft(place, undefined)) : undefined;
}
