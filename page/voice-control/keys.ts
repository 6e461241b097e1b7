// Keys and mouse buttons of all windows: push-to-talk, whispering to lists, and the other hotkeys.
import { orvaneInvoke } from '../bridge';
import { t } from '../i18n';
import { isCharacter, isMouseBinding, matchesKey, matchesMouse, mouseButtonName, writesText } from '../lib/keys';
import { inEveryPage } from '../lib/pages';
import { isCapturingKey } from '../lib/use-key-capture';
import { isPttBackgroundCapable, sendPttHeld, syncNativePtt } from '../services/audio/transmit';
import {
  bindingOf,
  followBindings,
  type HotkeyAction,
  onKeyboardLost,
  PRESS_ACTIONS,
  trackPressedKeys,
} from '../services/keymap/hotkeys';
import { mainStore, useMainStore } from '../store';
import { loadConnections } from '../store/start';
import { isSilent, tabElsewhere, whyUnheard } from '../store/voice';
import { hasModal } from '../ui/Modal';
import { ignore } from '../window/ignore';
import { routeOf } from '../window/route';
import { hasRoute } from '../window/windows';
import { isHandledGlobally, runHotkeyAction } from './actions';
import { whenChanged } from './when-changed';
import { listsWithHotkey } from './whisper-holds';
import { belongsToLostText, followWriting, isInTextField } from './writing';

const isTyping = (target?: EventTarget | null) => isInTextField(target) || routeOf() === 'dialog/favorites';

/** A key that goes down, or a mouse button. */
interface Press {
  event: Event;
  /** The key's place: what it types may be something else by its release, as "#" becomes "'" with Shift. */
  place: string;
  matches(binding: string): boolean;
  /** Not a key's repeat, so it may begin something. */
  fresh: boolean;
}

const TALK = { is: 'talk' } as const;
type Hold = typeof TALK | { is: 'whisper'; listId: string };

/** What is down and means something while it is, by its place. */
const held = new Map<string, Hold>();

const warn = (error: unknown) => console.warn('[voice] hold failed', error);

function begin(place: string, hold: Hold): void {
  held.set(place, hold);
  if (hold.is === 'talk') sendPttHeld(true).catch(warn);
  else orvaneInvoke('voice:set-whisper-key', { listId: hold.listId, down: true }).catch(warn);
}

function onRelease(event: Event, place: string): void {
  const hold = held.get(place);
  held.delete(place);
  if (hold) event.preventDefault();
  if (hold?.is === 'talk') sendPttHeld(false).catch(warn);
  else if (hold) orvaneInvoke('voice:set-whisper-key', { listId: hold.listId, down: false }).catch(warn);
  // Without a word the engine would take the page for one that hangs.
  if (held.size > 0) orvaneInvoke('voice:hold-goes-on').catch(warn);
}

/** Nobody here will see them go up. */
function lose(isLost: (hold: Hold, place: string) => boolean): void {
  const lost = [...held].filter(([place, hold]) => isLost(hold, place));
  for (const [place] of lost) held.delete(place);
  if (lost.some(([, hold]) => hold.is === 'talk')) sendPttHeld(false).catch(warn);
  if (lost.some(([, hold]) => hold.is === 'whisper')) orvaneInvoke('voice:lose-whisper-key').catch(warn);
}

/** The engine's own hook sees the release also when this window does not. */
const loseUnwatched = () => lose(({ is }) => is === 'whisper' || !isPttBackgroundCapable());

/** Also beside a lost server, while another one hears the user. */
function talksByKey(): boolean {
  const { connections, voiceState } = mainStore();
  return connections.some(({ state }) => state === 'connected') && Boolean(voiceState.pushToTalk);
}

/** While the space bar is for talking, Enter does what it would do to a switch. */
function flipSwitch(event: KeyboardEvent): boolean {
  const target = event.target as Partial<HTMLInputElement>;
  const isSwitch = target.matches?.('input[type="checkbox"], input[type="radio"]');
  if (event.key !== 'Enter' || event.repeat || !isSwitch || !talksByKey() || bindingOf('ptt') !== 'space') return false;
  swallow(event);
  target.click?.();
  return true;
}

function talk({ place, matches, fresh }: Press): boolean {
  const ptt = bindingOf('ptt');
  if (!talksByKey() || !matches(ptt)) return false;
  const state = mainStore();
  const isAway = state.away !== false && tabElsewhere(state)?.state !== 'connected';
  const why = isAway ? t('away.silent') : whyUnheard(state) || (isSilent(state) && t('toolbar.micMutedPtt'));
  if (fresh && why) state.showToast(why);
  if (isAway) return true;
  const isSeen = [...held.values()].includes(TALK) || (isMouseBinding(ptt) && isPttBackgroundCapable());
  if (fresh && !isSeen) begin(place, TALK);
  return true;
}

/** Also while the server is away: when it is back, nobody else may hear what is said with the key down. */
function whisper({ place, matches, fresh }: Press, isWriting = false): boolean {
  const list = listsWithHotkey().find(({ hotkey }) => matches(hotkey) && !(isWriting && writesText(hotkey)));
  if (list && fresh) begin(place, { is: 'whisper', listId: list.id });
  return list !== undefined;
}

/** What has the focus must not act on it too: the space bar would press a button, or rename a row of the tree. */
function swallow(event: Event): void {
  event.preventDefault();
  event.stopImmediatePropagation();
}

/** In a window without the channel tree. */
let isAside = false;

/** Whether others hear or see the user again by it. */
function opens(action: HotkeyAction): boolean {
  const { away, voiceState } = mainStore();
  if (action === 'toggleMute' || action === 'muteOff') return isSilent(mainStore());
  return action === 'toggleDeafen' ? voiceState.deafened : action === 'toggleAway' && away !== false;
}

const actionOf = ({ matches }: Press, among: HotkeyAction[]) => among.find((action) => matches(bindingOf(action)));

function act(press: Press, actions: HotkeyAction[], onlySilences = isAside): void {
  const { event, fresh } = press;
  const action = actionOf(press, actions);
  if (!action || !fresh || isHandledGlobally(action)) return;
  if (onlySilences && opens(action)) return ignore(event, 'it may have been meant for something else');
  swallow(event);
  runHotkeyAction(action);
}

/** Beside an open chat, that is: no hotkey has it, or it would let others hear the user again. */
function isForChat(press: Press): boolean {
  const action = actionOf(press, PRESS_ACTIONS);
  return !action || (press.fresh && opens(action));
}

const SILENCING: HotkeyAction[] = ['toggleMute', 'muteOn', 'toggleDeafen'];

function onPress(press: Press): void {
  if (talk(press) || whisper(press)) return swallow(press.event);
  const isLetter = isCharacter(press.event) && press.place !== 'Space';
  const isCovered = isLetter && (hasModal() || document.querySelector('[role="menu"]') !== null);
  if (isAside || isCovered) act(press, SILENCING, true);
  // Meant for the chat, also for one that isn't drawn yet. Its field gets the focus before the letter arrives.
  else if (isLetter && mainStore().sidePanelView === 'chat' && isForChat(press)) mainStore().callToWrite();
  else act(press, PRESS_ACTIONS);
}

/** A modifier that is down for a whisper or to talk need not be meant for the next key. */
function means(binding: string, event: KeyboardEvent): boolean {
  const isHeld = (name: string) => [...held.keys()].some((place) => place.startsWith(name));
  const { key, code, metaKey } = event;
  const ctrlKey = event.ctrlKey && !isHeld('Control');
  const altKey = event.altKey && !isHeld('Alt');
  const shiftKey = event.shiftKey && !isHeld('Shift');
  return matchesKey(binding, event) || matchesKey(binding, { key, code, metaKey, ctrlKey, altKey, shiftKey });
}

function onKeyDown(press: Press, event: KeyboardEvent): void {
  // A text field may have got the focus since it went down.
  const goesOn = event.repeat && held.get(press.place)?.is === 'whisper';
  if (goesOn || whisper(press, true)) return swallow(event);
  if (belongsToLostText(event)) return ignore(event, 'it belongs to a text whose field has just gone');
  if (flipSwitch(event)) return;
  if (!isTyping(event.target)) return onPress(press);
  // Whoever writes can still be silent at once, with a key that a text has no use for.
  act(
    press,
    SILENCING.filter((action) => !writesText(bindingOf(action))),
  );
}

function hearPage(page: Window): () => void {
  const ending = new AbortController();
  const { signal } = ending;
  function listen<Type extends keyof WindowEventMap>(type: Type, listener: (event: WindowEventMap[Type]) => unknown) {
    page.addEventListener(type, (event) => isCapturingKey() || listener(event), { capture: true, signal });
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
    return (!repeat || !isKnown) && page.document.hasFocus();
  }

  listen('keydown', (event) => {
    if (event.key === 'Unidentified') return; // the window's own mark among the keys, which has to come back to it
    const matches = (binding: string) => means(binding, event);
    onKeyDown({ event, place: event.code, matches, fresh: isFresh(event) }, event);
  });
  listen('keyup', (event) => onRelease(event, event.code));
  listen('mousedown', (event) => {
    const matches = (binding: string) => matchesMouse(binding, event);
    onPress({ event, place: mouseButtonName(event.button) ?? '', matches, fresh: true });
  });
  listen('mouseup', (event) => onRelease(event, mouseButtonName(event.button) ?? ''));
  listen(
    'focusin',
    ({ target }) => isTyping(target) && lose(({ is }, place) => is === 'talk' && !isMouseBinding(place)),
  );
  page.addEventListener('focus', () => heardDown.clear(), { signal });
  signal.addEventListener('abort', onKeyboardLost(loseUnwatched, page));
  // The key may be down already: a poke takes the keyboard while the user speaks.
  if (isAside) void loadConnections().then(() => heardDown.clear());
  return () => ending.abort();
}

/** From a page of others, such as a player in a window of ours: there letters are the page's, and others do as here. */
function onForeignKey({ detail }: CustomEvent<KeyboardEventInit & { type: string }>): void {
  const event = new KeyboardEvent(detail.type, detail);
  const matches = (binding: string) => !writesText(binding) && means(binding, event);
  // It may have gone down before that page got the keyboard.
  const press = { event, place: event.code, matches, fresh: !held.has(event.code) };
  if (event.type === 'blur') loseUnwatched();
  else if (event.type === 'keyup') onRelease(event, event.code);
  else if (!talk(press) && !whisper(press) && !event.repeat) act(press, SILENCING);
}

/** For windows without the channel tree. */
export function startKeysAside(): void {
  isAside = true;
  startKeys();
}

/** The one place that hears keys, for this window and for those that it draws. */
export function startKeys(): (() => void)[] {
  trackPressedKeys();
  const foreign = onForeignKey as unknown as EventListener;
  if (!hasRoute()) window.addEventListener('yorn:key', foreign);
  return [
    inEveryPage(hearPage),
    inEveryPage(followWriting),
    () => window.removeEventListener('yorn:key', foreign),
    loseUnwatched,
  ];
}

/** The engine's own hook must not take the key while the user types. */
export function startNativePtt(): (() => void)[] {
  const modeIsOn = () => Boolean(mainStore().voiceState.pushToTalk);
  const send = whenChanged(({ wanted }: { wanted: boolean; binding: string }) => syncNativePtt(wanted));
  const tell = () => {
    const binding = bindingOf('ptt');
    send({ wanted: modeIsOn() && (isMouseBinding(binding) || !isTyping()), binding });
  };
  const followFocus = (page: Window) => {
    page.addEventListener('focusin', tell, true);
    page.addEventListener('focusout', tell, true);
    return () => {
      page.removeEventListener('focusin', tell, true);
      page.removeEventListener('focusout', tell, true);
    };
  };
  tell();
  return [
    inEveryPage(followFocus),
    followBindings(tell),
    useMainStore.subscribe((now, before) => {
      if (now.voiceState.pushToTalk !== before.voiceState.pushToTalk) tell();
    }),
    () => void syncNativePtt(modeIsOn()),
  ];
}
