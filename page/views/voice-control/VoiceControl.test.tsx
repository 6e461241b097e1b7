import { act, fireEvent, render, screen } from '@testing-library/react';
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { orvaneInvoke } from '../../bridge';
import { I18nProvider } from '../../i18n';
import { UNTIL_ANSWERED } from '../../lib/endings';
import { addPage } from '../../lib/pages';
import { showMenu } from '../../menus/show';
import { writeBindings } from '../../services/keymap/hotkeys';
import { newWhisperList, saveWhisperLists } from '../../services/whisper/lists';
import { mainStore } from '../../store';
import { backEnd } from '../../testing/backEnd';
import { client, homeTree, lateAnswer, settled, startConnected } from '../../testing/server';
import { Modal } from '../../ui/Modal';
import { onTold } from '../../window/tell';
import { ContextMenuHost } from '../context-menu/ContextMenu';
import { VoiceControl } from './VoiceControl';

const SPACE = { key: ' ', code: 'Space' };
const field = () => screen.getByRole('textbox');

async function holds() {
  await settled();
  return backEnd.sent('voice:set-ptt-held');
}

beforeEach(async () => {
  vi.spyOn(document, 'hasFocus').mockReturnValue(true);
  await startConnected();
  render(
    <I18nProvider>
      <VoiceControl />
      <ContextMenuHost />
      <input />
    </I18nProvider>,
  );
});

test('a release waits for its press, and a late state does not block the next press', async () => {
  const press = lateAnswer();
  backEnd.answer('voice:set-ptt-held', press.ask);
  fireEvent.keyDown(window, SPACE);
  fireEvent.keyDown(window, { ...SPACE, repeat: true });
  fireEvent.keyUp(window, SPACE);
  expect(await holds()).toEqual([true]);
  press.give(null);
  await settled();
  backEnd.emit('voice:on-state-changed', { pushToTalk: true, pttHeld: true });
  fireEvent.keyDown(window, SPACE);
  expect(await holds()).toEqual([true, false, true]);
});

test.each([
  ['the window loses the keyboard', () => fireEvent.blur(window)],
  ['a text field gets it', () => field().focus()],
])('talking ends when %s', async (_, lose) => {
  fireEvent.keyDown(window, SPACE);
  lose();
  expect(await holds()).toEqual([true, false]);
});

test('back in the window the first press talks, although the web view takes it for a repeat', async () => {
  fireEvent.keyDown(window, SPACE);
  fireEvent.blur(window);
  await settled();
  vi.mocked(document.hasFocus).mockReturnValue(false);
  fireEvent.keyDown(window, SPACE);
  expect(await holds()).toEqual([true, false]);
  vi.mocked(document.hasFocus).mockReturnValue(true);
  fireEvent.focus(window);
  fireEvent.keyDown(window, { ...SPACE, repeat: true });
  expect(await holds()).toEqual([true, false, true]);
});

test('nobody else hears the user from the opening of the echo test on', async () => {
  act(() => mainStore().setEchoTestOpen(true));
  fireEvent.click(await screen.findByRole('button', { name: 'Starten' }));
  await screen.findByRole('button', { name: 'Stoppen' });
  expect(backEnd.sent('voice:start-mic-level-test')).toMatchObject([{ isHeard: false }, { isHeard: true }]);
  expect(backEnd.sent('voice:stop-mic-level-test')).toEqual([]);
  act(() => mainStore().setEchoTestOpen(false));
  expect(backEnd.sent('voice:stop-mic-level-test')).toHaveLength(1);
});

test('talking ends with its key, whatever that types by then', async () => {
  writeBindings({ ptt: '#' });
  fireEvent.keyDown(window, { key: '#', code: 'Backslash' });
  fireEvent.keyUp(window, { key: "'", code: 'Backslash', shiftKey: true });
  expect(await holds()).toEqual([true, false]);
});

test('the held space bar picks nothing in a menu', () => {
  fireEvent.keyDown(window, SPACE);
  act(() => void showMenu([{ id: 'block', label: 'Block' }], 0, 0, UNTIL_ANSWERED));
  fireEvent.mouseEnter(screen.getByRole('menuitem'));
  fireEvent.keyDown(window, { ...SPACE, repeat: true });
  expect(screen.queryByRole('menu')).not.toBeNull();
  fireEvent.keyDown(window, { key: 'Escape', code: 'Escape' });
});

test('typing runs no hotkey, but a mouse button still talks; away it only says so', async () => {
  field().focus();
  fireEvent.keyDown(field(), SPACE);
  fireEvent.keyDown(field(), { key: 'm', code: 'KeyM' });
  writeBindings({ ptt: 'mouse4' });
  fireEvent.mouseDown(window, { button: 3 });
  fireEvent.mouseUp(window, { button: 3 });
  await mainStore().setAway(true);
  expect(fireEvent.mouseDown(window, { button: 3 })).toBe(false); // else the key would edit what is selected
  expect(mainStore().uiToast).toBe('Du bist abwesend, also hört dich niemand');
  expect([await holds(), backEnd.sent('voice:set-muted')]).toEqual([[true, false], []]);
});

const type = (key: string) => fireEvent.keyDown(document.activeElement!, { key, code: `Key${key.toUpperCase()}` });
const muted = () => backEnd.sent('voice:set-muted').length;

describe('after a text field went away by itself', () => {
  let written: HTMLInputElement;

  beforeEach(async () => {
    vi.useFakeTimers({ toFake: ['Date'] });
    onTestFinished(() => void vi.useRealTimers());
    written = document.body.appendChild(document.createElement('input'));
    onTestFinished(() => written.remove());
    written.focus();
    type('h');
    await settled();
  });

  function putIntoForm() {
    const form = document.body.appendChild(document.createElement('fieldset'));
    onTestFinished(() => form.remove());
    form.append(written);
    return form;
  }

  test.each([
    ['it is gone', () => written.remove()],
    ['it is disabled', () => void (written.disabled = true)],
    ['a notice takes the focus', () => void render(<button autoFocus>OK</button>)],
    ['another field takes the focus', () => void render(<textarea autoFocus />)],
  ])('the rest of the sentence does nothing until a pause: %s', async (_, lose) => {
    const heard = vi.fn();
    document.addEventListener('keydown', heard);
    onTestFinished(() => document.removeEventListener('keydown', heard));
    lose();
    for (const key of ['m', ' ', 'Enter', 'm']) {
      vi.advanceTimersByTime(900);
      type(key);
    }
    expect([heard.mock.calls, await holds(), muted()]).toEqual([[], [], 0]);
    (document.activeElement as HTMLElement).blur();
    vi.advanceTimersByTime(1100);
    type('m');
    await settled();
    expect(muted()).toBe(1);
  });

  test.each([
    ['writes on', () => {}],
    ['clicks into it', () => fireEvent.pointerDown(written)],
  ])('while a form is closed until its answer, letters do nothing, but Escape does: somebody %s', async (_, act) => {
    const form = putIntoForm();
    written.focus();
    type('i');
    await settled();
    fireEvent.pointerDown(document.body); // on a button that leaves the keyboard where it is
    form.disabled = true;
    written.blur();
    fireEvent.focusOut(written);
    await settled();
    act();
    vi.advanceTimersByTime(5000);
    type('m');
    await settled();
    vi.advanceTimersByTime(1100);
    type(' '); // talks
    type('AltGraph'); // for an "@"
    type('m');
    await settled();
    expect([muted(), await holds(), type('Escape')]).toEqual([0, [true], true]);
  });

  test.each([
    ['text', 'more letters', () => {}, true],
    ['password', 'more letters', () => {}, false],
    ['password', 'a pause', () => vi.advanceTimersByTime(1100), true],
    ['password', 'Escape', () => type('Escape'), true],
    ['password', 'a click', () => fireEvent.pointerDown(written), true],
  ])('only a password that has lost letters to a closed form loses the rest: %s, %s', (kind, _, act, isTaken) => {
    const form = putIntoForm();
    written.type = kind;
    form.disabled = true;
    fireEvent.pointerDown(written);
    type('s');
    form.disabled = false;
    written.focus();
    expect(type('o')).toBe(kind === 'text');
    act();
    expect(type('m')).toBe(isTaken);
  });

  test.each([
    ['a click', () => fireEvent.pointerDown(document.body) && written.blur()],
    ['Enter', () => type('Enter')],
    ['Escape', () => type('Escape')],
  ])('hotkeys work at once when its user ended it with %s', async (_, end) => {
    end();
    written.remove();
    type('m');
    await settled();
    expect(muted()).toBe(1);
  });

  test('where a screen reader leads to, keys work at once', () => {
    document.querySelector('input')!.focus();
    expect(type('Enter')).toBe(true);
  });

  test('the same holds in the window to which the keys go next, unless its user has opened that', async () => {
    const other = new BroadcastChannel('orvane.windows');
    onTestFinished(() => other.close());
    const heard: MessageEvent[] = [];
    other.onmessage = (message) => heard.push(message);
    await orvaneInvoke('app:open-connect-window');
    fireEvent.blur(window);
    await settled();
    expect(heard).toEqual([]);
    fireEvent.focus(window);
    type('h');
    fireEvent.blur(window);
    await vi.waitFor(() => expect(heard).toHaveLength(1));
    const [{ data }] = heard;
    written.blur();
    type('m');
    await settled();
    expect(muted()).toBe(1);
    await new Promise<void>((heard) => {
      onTestFinished(onTold({ name: data.topic }, () => heard()));
      other.postMessage({ ...data, value: Date.now() });
    });
    type('m');
    await settled();
    expect(muted()).toBe(1);
  });
});

test('a hotkey acts at each press', async () => {
  const pressed: unknown[] = [];
  for (let times = 0; times < 4; ++times) {
    type('m');
    await settled();
    pressed.push(mainStore().voiceState.muted);
  }
  expect(pressed).toEqual([true, false, true, false]);
});

test('letters beside an open chat silence, or go into its field, and beside a dialog they only silence; the talk key still talks', async () => {
  const calls = mainStore().callsToWrite;
  mainStore().setSidePanelView('chat');
  type('m');
  type(' ');
  expect([mainStore().callsToWrite, await holds(), muted()]).toEqual([calls, [true], 1]);
  type('m');
  type('h');
  expect([mainStore().callsToWrite, muted()]).toEqual([calls + 2, 1]);
  mainStore().setSidePanelView('info');
  const close = vi.fn();
  render(<Modal title="Lost" onClose={close} children={null} />, { wrapper: I18nProvider });
  const given = (state: object) =>
    act(() => backEnd.emit('voice:on-state-changed', { ...mainStore().voiceState, ...state }));
  for (const isSilent of [false, true]) {
    given({ muted: isSilent, deafened: isSilent });
    for (const key of 'mka') type(key);
    await settled();
  }
  expect([mainStore().callsToWrite, mainStore().away]).toEqual([calls + 2, false]);
  expect([backEnd.sent('voice:set-muted'), backEnd.sent('voice:set-deafened')]).toEqual([[true, true], [true]]);

  const button = render(
    <button className="is-silencing" aria-pressed={false} onClick={() => given({ muted: true })} />,
  );
  vi.spyOn(document, 'elementsFromPoint').mockReturnValue([button.container.firstElementChild!]);
  const backdrop = screen.getByRole('dialog').parentElement!;
  fireEvent.mouseDown(backdrop);
  fireEvent.click(backdrop);
  expect([mainStore().voiceState.muted, close.mock.calls]).toEqual([true, []]);
});

test('who hears the user unasked stands in the log, and above whatever they are doing', () => {
  backEnd.emit('voice:on-notice', { level: 'warn', message: 'You are heard on Home' });
  const { uiToast, eventLog } = mainStore();
  expect([uiToast, eventLog[0].text]).toEqual(['You are heard on Home', 'You are heard on Home']);
});

test('the engine knows who is on a whisper list that has a key', () => {
  const target = { id: 't', kind: 'client', label: 'Sam', uid: 'uid-Sam', serverKey: 'uid:home' } as const;
  backEnd.calls = [];
  saveWhisperLists([
    { ...newWhisperList('Team'), id: 'w', hotkey: 'F5', targets: [target] },
    { ...newWhisperList('Others'), targets: [target] },
  ]);
  backEnd.emit('connection:on-tree-changed', homeTree(client(3, 'Sam')));
  expect(backEnd.sent('voice:configure-whisper-holds')).toMatchObject([
    { holds: [{ id: 'w', binding: 'f5', label: 'Team', serverKey: 'uid:home', targetUids: ['uid-Sam'] }] },
  ]);
});

describe('the key of a whisper list', () => {
  const F5 = { key: 'F5', code: 'F5' };
  const J = { key: 'j', code: 'KeyJ' };
  /** Such as "+w", "-w" for the key of that list going down and up, and "?" for keys that were lost. */
  async function told(): Promise<string> {
    await settled();
    const words = backEnd.calls.map(({ channel, payload }) => {
      if (channel === 'voice:lose-whisper-key') return '?';
      const { listId, down } = { ...(payload as { listId: string; down: boolean }) };
      return channel === 'voice:set-whisper-key' && `${down ? '+' : '-'}${listId}`;
    });
    return words.filter(Boolean).join(' ');
  }

  beforeEach(() => {
    saveWhisperLists([
      { ...newWhisperList('Team'), id: 'w', hotkey: 'F5' },
      { ...newWhisperList('Friends'), id: 'x', hotkey: 'j' },
      { ...newWhisperList('Ann'), id: 'y', hotkey: 'ctrlleft' },
      { ...newWhisperList('Bob'), id: 'z', hotkey: 'alt+1' },
    ]);
    backEnd.calls = [];
  });

  test('ends its own whisper, not that of another key', async () => {
    fireEvent.keyDown(window, F5);
    fireEvent.keyDown(window, J);
    fireEvent.keyUp(window, J);
    fireEvent.keyUp(window, F5);
    expect(await told()).toBe('+w +x -x -w');
  });

  test('leaves the next key its meaning, also when it is a modifier', async () => {
    fireEvent.keyDown(window, { key: 'Control', code: 'ControlLeft', ctrlKey: true });
    fireEvent.keyDown(window, { ...F5, ctrlKey: true });
    fireEvent.keyDown(window, { key: 'm', code: 'KeyM', ctrlKey: true });
    expect([await told(), muted()]).toEqual(['+y +w', 1]);
  });

  test('is lost with the keyboard', async () => {
    fireEvent.keyDown(window, F5);
    fireEvent.blur(window);
    fireEvent.keyUp(window, F5);
    expect(await told()).toBe('+w ?');
  });

  test('goes on when a text field gets the focus, which gets none of its letters', async () => {
    fireEvent.keyDown(window, J);
    field().focus();
    expect(fireEvent.keyDown(field(), { ...J, repeat: true })).toBe(false);
    fireEvent.keyUp(field(), J);
    expect(fireEvent.keyDown(field(), J)).toBe(true);
    expect(await told()).toBe('+x -x');
  });

  test.each([
    ['F5', F5, '+w'],
    ['a modifier', { key: 'Control', code: 'ControlLeft', ctrlKey: true }, '+y'],
    ['a combination', { key: '1', code: 'Digit1', altKey: true }, '+z'],
    ['a letter', J, ''],
  ])('works beside a text that it writes nothing into: %s', async (_, key, expected) => {
    field().focus();
    expect(fireEvent.keyDown(field(), key)).toBe(expected === '');
    expect(await told()).toBe(expected);
  });

  test('works in the windows that this one draws, and so do all hotkeys', async () => {
    const frame = document.body.appendChild(document.createElement('iframe'));
    onTestFinished(() => frame.remove());
    const page = frame.contentWindow!;
    vi.spyOn(page.document, 'hasFocus').mockReturnValue(true);
    const remove = addPage(page);
    fireEvent.keyDown(page.document.body, F5);
    fireEvent.keyUp(page.document.body, F5);
    fireEvent.keyDown(page.document.body, { key: 'm', code: 'KeyM' });
    remove();
    fireEvent.keyDown(page.document.body, F5);
    expect([await told(), muted()]).toEqual(['+w -w', 1]);
  });

  test('works while the server is away', async () => {
    backEnd.emit('connection:on-state-changed', { connectionId: 'a', state: 'reconnecting' });
    fireEvent.keyDown(window, F5);
    expect(await told()).toBe('+w');
  });
});

test('who writes can mute with a key that a text has no use for', async () => {
  writeBindings({ toggleMute: 'ctrl+alt+m', muteOn: 'f9', disconnect: 'f10' });
  field().focus();
  fireEvent.keyDown(field(), { key: 'm', code: 'KeyM', ctrlKey: true, altKey: true });
  fireEvent.keyDown(field(), { key: 'F9', code: 'F9' });
  fireEvent.keyDown(field(), { key: 'F10', code: 'F10' });
  await settled();
  expect([muted(), backEnd.sent('connection:disconnect')]).toEqual([2, []]);
});

test('a whisper list set to groups whispers to none of the people that it had before', () => {
  const target = { id: 't', kind: 'client', label: 'Sam', uid: 'uid-Sam', serverKey: 'uid:home' } as const;
  backEnd.emit('connection:on-tree-changed', homeTree(client(3, 'Sam')));
  saveWhisperLists([{ ...newWhisperList('Team'), id: 'w', hotkey: 'F5', targetMode: 'groups', targets: [target] }]);
  expect(backEnd.sent('voice:configure-whisper-holds').at(-1)).toMatchObject({ holds: [{ targetUids: [] }] });
  backEnd.emit('voice:on-state-changed', { whisperTarget: { listId: 'w' } });
  backEnd.emit('voice:on-whisper-error', { code: 'list_empty', message: 'empty' });
  expect(mainStore().eventLog[0].text).toMatch('Clients & Channels');
});

test('a whisper list whose people are away is not called empty', () => {
  const target = { id: 't', kind: 'client', label: 'Sam', uid: 'uid-Sam', serverKey: 'uid:home' } as const;
  saveWhisperLists([{ ...newWhisperList('Team'), id: 'w', targets: [target] }]);
  backEnd.emit('voice:on-state-changed', { whisperTarget: { listId: 'w' } });
  backEnd.emit('voice:on-whisper-error', { code: 'list_empty', message: 'empty' });
  expect(mainStore().eventLog[0].text).toMatch('offline');
});

test('spatial audio hears who is there only while it is on, and only when that changes', () => {
  backEnd.emit('connection:on-tree-changed', homeTree(client(3, 'Sam')));
  backEnd.emit('voice:on-spatial-changed', { enabled: true, pluginLocked: false });
  backEnd.emit('connection:on-tree-changed', homeTree(client(3, 'Sam', ['away'])));
  backEnd.emit('connection:on-tree-changed', homeTree());
  expect(backEnd.sent('voice:set-spatial-state')).toMatchObject([
    { clients: [{ clientId: 2 }, { clientId: 3 }] },
    { clients: [{ clientId: 2 }] },
  ]);
});
