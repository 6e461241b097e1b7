// What the user has begun and not sent, under all forms and chats. It belongs to who writes, to what it is about and to
// the server, not to the window in which it is typed. All forms have one rule. One that its user closes is given up, but
// for a longer text. What is taken from them comes back whole, words and choices, and is marked: by a kick, by the end of
// a page or of the program, or by a window that turns to something else. Of a password only null is kept. What was written
// in the place of a text that has changed since is set aside: the new text shows, and the old words are offered beside it.
import { useCallback, useEffect, useLayoutEffect, useMemo, useReducer, useRef, useSyncExternalStore } from 'react';
import { CLOSED, holdWindowOpen } from '../bridge';
import type { ConnectionTabInfo } from '../contract';
import { isSame, isSecret, only } from '../lib/compare';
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

interface Kept {
  draft: unknown;
  /** What stood there when it was begun. */
  over?: unknown;
  /** It was sent, and not carried out. */
  wasSent?: boolean;
}
type Fields = Record<string, unknown>;

/** Where something is written, and what writes there. */
export interface Form {
  place: string;
  set(draft: unknown): void;
  /** Its button was pressed, so it is closed until the answer. */
  isHandedOver?: boolean;
}

const drafts = new Map<string, Kept>();
/** The forms that the window shows. */
const shown = new Set<Form>();
/** Those in which all was written since they show. */
const begun = new Set<string>();
const listeners = new Set<() => void>();
let changes = 0;

function tellOfChange(): void {
  changes++;
  for (const listener of listeners) listener();
}

function take(place: string, kept: Kept): void {
  if (kept.draft === undefined) drafts.delete(place);
  else drafts.set(place, kept);
  tellOfChange();
}

function read(key: string | null): void {
  if (!key?.startsWith(DRAFTS)) return;
  const { at, draft, ...more } = asRecord(readJson(key));
  if (Date.now() - Number(at) > KEPT_MS) writeSetting(key, null);
  else take(key.slice(DRAFTS.length), { draft, ...more });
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

export const draftIn = (place: string) => drafts.get(place)?.draft;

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
export function keepDraft(place: string, draft: unknown, over?: unknown, wasSent?: boolean): void {
  if (draft === undefined && !drafts.has(place)) return;
  const kept = { draft, over, wasSent };
  take(place, kept);
  const text = draft === undefined ? null : JSON.stringify({ at: Date.now(), ...kept }, withoutSecrets);
  unstored.set(place, text);
  keepInSession(DRAFTS + place, text);
  clearTimeout(due);
  // What was sent must not come back, and a program that is ending leaves no time.
  if (draft === undefined || document.hidden) store();
  else due = window.setTimeout(store, PAUSE_MS);
}

/** What it is about has got another name. */
export function moveDraft(from: string, to: string): void {
  move(from, to);
  move(besideOf(from), besideOf(to));
}

function move(from: string, to: string): void {
  if (from === to || !drafts.has(from)) return;
  if (!drafts.has(to)) {
    begun.add(to);
    const { draft, over } = drafts.get(from)!;
    keepDraft(to, draft, over);
  }
  keepDraft(from, undefined);
}

/** Every test begins with none. */
export const forgetDrafts = () => [drafts, begun, unstored].forEach((all) => all.clear());

/** Whether this window shows something that was written and not sent. */
export const holdsDraft = () => [...shown].some(({ place }) => drafts.has(place));

const fieldsOf = (value: unknown): Fields => (typeof value === 'string' ? { '': value } : Object(value));

/** What was typed into a text, or in the place of a part of it. */
function typedInto(over: string, text: string): string {
  let [start, end] = [0, text.length];
  while (start < end && text[start] === over[start]) start++;
  const more = over.length - text.length;
  while (end > start && end + more > start && text[end - 1] === over[end + more - 1]) end--;
  return text.slice(start, end);
}

function isLong(name: string, draft: unknown, over: unknown): boolean {
  if (typeof draft !== 'string')
    return Object.entries(draft ?? {}).some(([name, value]) => isLong(name, value, Object(over)[name]));
  const typed = typedInto(typeof over === 'string' ? over : '', draft);
  return typed.length > LONG || typed.includes('\n') || (typed.length > 1 && LETTERS.test(name));
}

/** When the window, or a dialog or a part of it, is closed by hand. What it shows beside a longer text belongs to that. */
export function giveUp(): void {
  const places = [...shown].flatMap(({ place }) => [place, besideOf(place)]);
  const isLetter = (place: string) => isLong(place, drafts.get(place)?.draft, drafts.get(place)?.over);
  if (!places.some(isLetter)) places.forEach((place) => keepDraft(place, undefined));
}

/** Whether somebody has changed a text since the user began to write in its place. */
function isOutdated({ draft, over }: Kept, now: unknown): boolean {
  const [before, current] = [over, now].map(fieldsOf);
  const isNew = (name: string) => typeof before[name] === 'string' && before[name] !== (current[name] ?? before[name]);
  return Object.keys(fieldsOf(draft)).some(isNew);
}

const besideOf = (place: string) => `${place} beside`;

/** What is being written there by now stays as it is. */
export function offerBeside(place: string, draft: unknown, over?: unknown): void {
  const earlier = draftIn(besideOf(place));
  const all = typeof draft === 'string' && earlier ? `${String(earlier)}\n${draft}` : draft;
  keepDraft(besideOf(place), all, over);
}

export const holdsWords = (place: string) => [place, besideOf(place)].some((one) => drafts.has(one));

export const dropDraft = (place: string) => [place, besideOf(place)].forEach((one) => keepDraft(one, undefined));

/** What was set aside there, and what can be done with it. */
function asideAt({ place, set }: Form) {
  const draft = draftIn(besideOf(place));
  if (draft === undefined) return [];
  const discard = () => keepDraft(besideOf(place), undefined);
  const takeUp = () => {
    const typed = draftIn(place);
    discard();
    if (typeof draft === 'string') return set(typed ? `${draft}\n${String(typed)}` : draft);
    // Two forms can't be joined: what was typed in the place of this one is offered in its turn.
    const [taken, before] = [draft, typed].map(fieldsOf);
    const replaced = only(
      before,
      (name) => Boolean(before[name]) && name in taken && !isSame(before[name], taken[name]),
    );
    if (Object.keys(replaced).length > 0) keepDraft(besideOf(place), replaced);
    set(draft);
  };
  const words = Object.entries(fieldsOf(draft)).map(([name, value]) => !isSecret(name) && value);
  return [{ place, text: words.filter((word) => word && typeof word === 'string').join('\n'), takeUp, discard }];
}

/**
 * When a form's button is pressed: what stands there is an order now, and waits no longer. The form goes on showing it. The
 * answer is to be told whether it was done. Else it waits again, beside what has been begun there since.
 */
export function handOver(place: string): (isDone: boolean, isTakenBack?: boolean) => void {
  const senders = [...shown].filter((form) => form.place === place);
  const { draft, over } = drafts.get(place) ?? {};
  let isUnderWay = true;
  for (const form of senders) form.isHandedOver = true;
  if (senders.length > 0) begun.add(place); // whoever sends what has come back has seen it
  keepDraft(place, undefined);
  return (isDone, isTakenBack) => {
    if (!isUnderWay) return;
    isUnderWay = false;
    for (const form of senders) form.isHandedOver = false;
    const isOpenAnew = [...shown].some((form) => form.place === place && !senders.includes(form));
    if (isDone || draft === undefined) tellOfChange();
    else if (isOpenAnew || drafts.has(place)) offerBeside(place, draft, over);
    else keepDraft(place, draft, over, !isTakenBack);
  };
}

/** For a form without a "Cancel". Others give `useAction` their place. */
export async function sendFrom(place: string, send: () => Promise<unknown>): Promise<void> {
  const end = handOver(place);
  try {
    await send();
    end(true);
  } finally {
    end(false); // only the first word counts
  }
}

function follow(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

/**
 * Like `useState`, for what somebody writes; of a form, only what has changed. Set it back to `empty` when it was sent.
 * `now` is what stands there without it, as far as that is known.
 */
export function useKept<Value extends string | object>(place: string, empty: Value, now: unknown = empty) {
  // React would look at one place only a moment late when another takes its turn, and take back a letter typed meanwhile.
  useSyncExternalStore(follow, () => changes);
  const [, show] = useReducer((count: number) => count + 1, 0);
  const kept = drafts.get(place);
  const newest = useRef({ empty, now });
  newest.current = { empty, now };
  /** Where something is being written: that stays, and who saves it is asked. */
  const writing = useRef<string>();
  const isOld = kept !== undefined && writing.current !== place && isOutdated(kept, now);
  useLayoutEffect(() => {
    const { draft, over } = (isOld && drafts.get(place)) || {};
    if (draft === undefined) return;
    offerBeside(place, draft, over);
    keepDraft(place, undefined);
  }, [place, isOld]);
  // After sending, the server says the same.
  const isKnown = kept !== undefined && isSame(kept.draft, empty);
  useEffect(() => {
    if (isKnown && isSame(draftIn(place), newest.current.empty)) keepDraft(place, undefined);
  }, [place, isKnown]);
  const set = useCallback(
    (change: Value | Partial<Value & object> | ((old: Value) => Value)) => {
      const { empty, now } = newest.current;
      const { draft: old = empty, over = now } = (drafts.get(place) ?? {}) as Partial<Kept>;
      if (typeof change === 'object') change = { ...(old as object), ...change } as Value;
      const next = typeof change === 'function' ? change(old as Value) : change;
      if (!drafts.has(place)) begun.add(place);
      writing.current = place;
      keepDraft(place, isSame(next, empty) ? undefined : next, over);
      show(); // React begins to follow a moment after a field can be typed in
    },
    [place],
  );
  return [(kept?.draft ?? empty) as Value, set, kept?.over] as const;
}

/** The same for a form. */
export function useForm<Value extends string | object>(place: string, empty: Value, now: unknown = empty) {
  const isKept = drafts.has(place);
  const form = useMemo((): Form => ({ place, set: () => {} }), [place]);
  const kept = useKept(place, empty, now);
  const last = useRef(kept);
  if (!form.isHandedOver) last.current = kept;
  form.set = kept[1] as Form['set'];
  useLayoutEffect(() => {
    shown.add(form);
    tellOfChange();
    return () => {
      shown.delete(form);
      begun.delete(place);
      tellOfChange();
    };
  }, [form, place]);
  // Else the desktop would close it without a word.
  useEffect(() => (isKept ? holdWindowOpen(() => true) : undefined), [isKept]);
  return last.current;
}

/** Whether something has come back into the window's forms: what gives it up, and whether it had been sent. */
export function useReturned() {
  useSyncExternalStore(follow, () => changes);
  const places = [...shown].map(({ place }) => place).filter((place) => drafts.has(place) && !begun.has(place));
  if (places.length === 0) return undefined;
  return {
    beginAfresh: () => places.forEach((place) => keepDraft(place, undefined)),
    wasSent: places.some((place) => drafts.get(place)!.wasSent),
  };
}

/** What was set aside of these forms, or of all that the window shows. */
export function useSetAside(forms: Iterable<Form> = shown) {
  useSyncExternalStore(follow, () => changes);
  return [...forms].flatMap(asideAt);
}
