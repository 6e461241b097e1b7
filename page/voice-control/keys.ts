// Keys and mouse buttons of a window: push-to-talk, whisper holds and the other hotkeys.
import type { WhisperTarget } from '../contract';
import {
  isMouseBinding,
  lastPartOf,
  matchesKey,
  matchesLastPart,
  matchesMouse,
  mouseButtonName,
  normalizeBinding,
} from '../lib/keys';
import { isCapturingKey } from '../lib/use-key-capture';
import {
  isPttBackgroundCapable,
  sendHoldGoesOn,
  sendPttHeld,
  sendWhisper,
  syncNativePtt,
} from '../services/audio/transmit';
import { bindingOf, followBindings, onKeyboardLost, PRESS_ACTIONS, trackPressedKeys } from '../services/keymap/hotkeys';
import { mainStore, useMainStore } from '../store';
import { loadConnections } from '../store/start';
import { hasModal } from '../ui/Modal';
import { ignore } from '../window/ignore';
import { routeOf } from '../window/route';
import { onTold, tell, topic } from '../window/tell';
import { hasRoute } from '../window/windows';
import { isHandledGlobally, runHotkeyAction } from './actions';
import { followWhoIsThere, holdOf, listsWithHotkey } from './whisper-holds';
import { belongsToLostText, followWriting, isInTextField } from './writing';

const isTyping = (target?: EventTarget | null) => isInTextField(target) || routeOf() === 'dialog/favorites';

/** What became of a whisper list's key. Only who lets go of it wants to be heard by everybody again. */
type WhisperKey = { listId: string } | 'let go' | 'lost';

/** In another window. */
const WHISPER_KEY = topic<WhisperKey>('whisper-key');

type Hold = 'ptt' | 'whisper';

interface Press {
  binding: string;
  /** A key's place. What it types may be something else by its release: "#" becomes "'" with Shift. */
  code?: string;
}

/** What holds each. This decides, not the store, whose copy arrives later than the next key. */
const held = new Map<Hold, Press>();

const warn = (error: unknown) => console.warn('[voice] hold failed', error);

/** Whether it released any. */
function release(how: 'let go' | 'lost', which: (press: Press, hold: Hold) => boolean): boolean {
  const ending = [...held].filter(([hold, press]) => which(press, hold));
  for (const [hold] of ending) {
    held.delete(hold);
    if (hold === 'ptt') sendPttHeld(false).catch(warn);
    else onWhisperKey(how);
  }
  return ending.length > 0;
}

function onRelease(event: Event, which: (press: Press) => boolean): void {
  if (release('let go', which)) event.preventDefault();
  if (held.size > 0) sendHoldGoesOn().catch(warn);
}

/** The engine's own hook sees the release also when this window does not. */
const releaseUnwatched = () => release('lost', (_, hold) => hold !== 'ptt' || !isPttBackgroundCapable());

const isTalkKey = ({ binding }: Press, hold: Hold) => hold === 'ptt' && !isMouseBinding(binding);

function mayTalk(): boolean {
  const { connectionState, away } = mainStore();
  return connectionState === 'connected' && away === false;
}

/** While the space bar is for talking, Enter does what it would do to a switch. */
function flipSwitch(event: KeyboardEvent): boolean {
  const isSwitch = event.target instanceof HTMLInputElement && /checkbox|radio/.test(event.target.type);
  const isTaken = mayTalk() && mainStore().voiceState.pushToTalk && bindingOf('ptt') === 'space';
  if (event.key !== 'Enter' || event.repeat || !isSwitch || !isTaken) return false;
  swallow(event);
  (event.target as HTMLInputElement).click();
  return true;
}

/** Whether the press means a hold. Only a `fresh` press begins one, not a key's repeats. */
function hold(matches: (binding: string) => boolean, fresh: boolean, code?: string): boolean {
  const ptt = bindingOf('ptt');
  if (mayTalk() && mainStore().voiceState.pushToTalk && matches(ptt)) {
    if (!fresh || held.has('ptt') || (isMouseBinding(ptt) && isPttBackgroundCapable())) return true;
    held.set('ptt', { binding: ptt, code });
    sendPttHeld(true).catch(warn);
    return true;
  }
  return holdWhisper(matches, fresh, code);
}

/** Also while the server is away: when it is back, nobody else may hear what is said with the key down. */
function holdWhisper(matches: (binding: string) => boolean, fresh: boolean, code?: string): boolean {
  const list = listsWithHotkey().find(({ hotkey }) => matches(hotkey));
  if (list && fresh) {
    held.set('whisper', { binding: normalizeBinding(list.hotkey), code });
    onWhisperKey({ listId: list.id });
  }
  return list !== undefined;
}

/** Whose key is down, in whatever window. */
let whisperedList: string | undefined;

/** Who is on the list right now stands in the channel tree, which most windows do without. */
function onWhisperKey(key: WhisperKey): void {
  if (hasRoute()) return tell(WHISPER_KEY, key);
  whisperedList = typeof key === 'object' ? key.listId : undefined;
  sendWhisper(key === 'lost' ? 'key lost' : key === 'let go' ? null : targetOf(key.listId)).catch(warn);
}

function targetOf(listId: string): WhisperTarget | null {
  const list = listsWithHotkey().find(({ id }) => id === listId);
  if (!list) return null;
  const { clientIds, channelIds, label } = holdOf(list);
  return { clientIds, channelIds, listId, label };
}

const hasListeners = (target?: WhisperTarget | null) =>
  Boolean(target?.clientIds?.length || target?.channelIds?.length);

/** Whom the list names may come, or be back with the server, while the key is down and nobody hears the whisper. */
function findListeners(): void {
  if (whisperedList === undefined || hasListeners(mainStore().voiceState.whisperTarget)) return;
  const target = targetOf(whisperedList);
  if (hasListeners(target)) sendWhisper(target).catch(warn);
}

export const startAskedWhispers = () => [onTold(WHISPER_KEY, onWhisperKey), followWhoIsThere(findListeners)];

/** What has the focus must not act on it too: the space bar would press a button, or rename a row of the tree. */
function swallow(event: Event): void {
  event.preventDefault();
  event.stopImmediatePropagation();
}

let holdsOnly = false;

const isCharacter = (event: Event): event is KeyboardEvent =>
  event instanceof KeyboardEvent && event.key.length === 1 && !event.ctrlKey && !event.altKey && !event.metaKey;

/** Letters beside an open chat are meant for it, and those beside a dialog for nobody: they must not mute anybody. */
function takeAsText(event: Event): boolean {
  if (!isCharacter(event) || event.key === ' ') return false;
  const isCovered = hasModal() || document.querySelector('[role="menu"]') !== null;
  // The field gets the focus before the letter arrives.
  if (!isCovered && mainStore().chatInFront) mainStore().callToWrite();
  return isCovered || mainStore().chatInFront;
}

function onPress(event: Event, matches: (binding: string) => boolean, fresh = true): void {
  if (hold(matches, fresh, event instanceof KeyboardEvent ? event.code : undefined)) return swallow(event);
  if (holdsOnly || takeAsText(event)) return;
  const action = PRESS_ACTIONS.find((candidate) => matches(bindingOf(candidate)));
  if (!action || !fresh || isHandledGlobally(action)) return;
  swallow(event);
  runHotkeyAction(action);
}

function listen<Type extends keyof WindowEventMap>(type: Type, listener: (event: WindowEventMap[Type]) => unknown) {
  const unlessCaptured = (event: WindowEventMap[Type]) => isCapturingKey() || listener(event);
  window.addEventListener(type, unlessCaptured, true);
  return () => window.removeEventListener(type, unlessCaptured, true);
}

/** Those that went down since the window got the keyboard. */
const heardDown = new Set<string>();

/**
 * For the web view the first press is a repeat when the last one was let go in another window. One that arrives after
 * the window has lost the keyboard would never be let go.
 */
function isFresh({ code, repeat }: KeyboardEvent): boolean {
  const isKnown = heardDown.has(code);
  heardDown.add(code);
  return (!repeat || !isKnown) && document.hasFocus();
}

function listenForKeyboard(): () => void {
  const onKeyboard = () => heardDown.clear();
  window.addEventListener('focus', onKeyboard);
  return () => window.removeEventListener('focus', onKeyboard);
}

/** A text field may have got the focus since it went down, and function keys type nothing anyway. */
function takeForWhisper(event: KeyboardEvent, fresh: boolean): boolean {
  if (event.repeat && held.get('whisper')?.code === event.code) return true;
  return /^F\d+$/.test(event.key) && holdWhisper((binding) => matchesKey(binding, event), fresh, event.code);
}

function onKeyDown(event: KeyboardEvent): void {
  const fresh = isFresh(event);
  if (takeForWhisper(event, fresh)) return swallow(event);
  if (belongsToLostText(event)) return ignore(event, 'it belongs to a text whose field has just gone');
  if (!flipSwitch(event) && !isTyping(event.target)) onPress(event, (binding) => matchesKey(binding, event), fresh);
}

function onKeyUp(event: KeyboardEvent): void {
  onRelease(event, ({ binding, code }) => code === event.code || matchesLastPart(binding, event));
}

/** For windows without the channel tree: there a letter must not mute anybody. */
export function startHoldKeys(): void {
  holdsOnly = true;
  startKeys();
  // The key may be down already: a poke takes the keyboard while the user speaks.
  void loadConnections().then(() => heardDown.clear());
}

export function startKeys(): (() => void)[] {
  trackPressedKeys();
  return [
    listen('keydown', onKeyDown),
    listen('keyup', onKeyUp),
    listen('mousedown', (event) => onPress(event, (binding) => matchesMouse(binding, event))),
    listen('mouseup', (event) =>
      onRelease(event, ({ binding }) => lastPartOf(binding) === mouseButtonName(event.button)),
    ),
    listen('focusin', (event) => isTyping(event.target) && release('lost', isTalkKey)),
    onKeyboardLost(releaseUnwatched),
    listenForKeyboard(),
    ...followWriting(),
    releaseUnwatched,
  ];
}

/** The engine's own hook must not take the key while the user types. */
export function startNativePtt(): (() => void)[] {
  const modeIsOn = () => Boolean(mainStore().voiceState.pushToTalk);
  let told: string | undefined;
  const tell = () => {
    const binding = bindingOf('ptt');
    const wanted = modeIsOn() && (isMouseBinding(binding) || !isTyping());
    if (told !== `${wanted} ${binding}`) void syncNativePtt(wanted);
    told = `${wanted} ${binding}`;
  };
  tell();
  return [
    listen('focusin', tell),
    listen('focusout', tell),
    followBindings(tell),
    useMainStore.subscribe((now, before) => {
      if (now.voiceState.pushToTalk !== before.voiceState.pushToTalk) tell();
    }),
    () => void syncNativePtt(modeIsOn()),
  ];
}
