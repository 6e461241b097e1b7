// window.yornShell: all that the page may ask of the program. Its type is in page/bridge/shell.ts.
'use strict';
if (location.pathname === '/index.html') {
  const [EVENT, ANSWER] = [0, 1];
  // An answer that was meant for the document before a reload must not find a call of this one.
  const prefix = Math.random().toString(36).slice(2);
  const waiting = new Map();
  const listeners = new Map();
  const slots = [];
  let arrived = [];
  let count = 0;

  const post = (...fields) => dispatchEvent(new CustomEvent('yorn:to-shell', { detail: fields.join('\t') }));
  // Half a surrogate pair, as left by cutting a text, is not valid UTF-8. A list of eight million numbers would take
  // seconds to write and read.
  const compact = (key, value) => {
    if (typeof value === 'string') return value.toWellFormed();
    const isBytes = key === '__bytes' && (Array.isArray(value) || value instanceof Uint8Array);
    return isBytes ? new Uint8Array(value).toBase64() : value;
  };
  const request = (kind, name, argument) =>
    new Promise((resolve, reject) => {
      const id = `${prefix}-${++count}`;
      const text = JSON.stringify(argument ?? null, compact);
      waiting.set(id, { resolve, reject });
      post(kind, id, name.replaceAll('\t', ' '), text);
    });

  // The forms are in src/base/json_patch.hpp. What did not change stays the same object, so nobody may alter one.
  function patched(old, patch) {
    if (Array.isArray(patch)) return patch[0];
    if (Array.isArray(old)) return patch.list.map((piece) => elementOf(old, piece));
    const copy = { ...old };
    for (const key in patch) copy[key] = patched(old[key], patch[key]);
    return copy;
  }

  function elementOf(old, piece) {
    if (typeof piece === 'number') return old[piece];
    return piece.length === 1 ? piece[0] : patched(old[piece[0]], piece[1]);
  }

  function completed([kind, subject, value, slot]) {
    if (slot === undefined) return [[kind, subject, value]];
    const isForEarlierDocument = !slots[slot] && !Array.isArray(value);
    return isForEarlierDocument ? [] : [[kind, subject, (slots[slot] = patched(slots[slot], value))]];
  }

  // A refusal by the server comes with its number.
  const failure = (value) =>
    Array.isArray(value) ? Object.assign(new Error(value[0]), { id: value[1] }) : new Error(value);

  addEventListener('yorn:to-page', ({ detail }) => (arrived = JSON.parse(detail).flatMap(completed)));
  // A listener runs at once, a caller only in a later promise job. So an event behind an answer waits for the next
  // round, or the older answer would be the page's last word.
  addEventListener('yorn:hand-out', (round) => {
    const end = arrived.findIndex(([kind], at) => kind === EVENT && at > 0 && arrived[at - 1][0] !== EVENT);
    if (end > 0) round.preventDefault();
    for (const [kind, subject, value] of arrived.splice(0, end > 0 ? end : arrived.length)) {
      if (kind === EVENT) {
        listeners.get(subject)?.(value);
      } else {
        const call = waiting.get(subject);
        waiting.delete(subject);
        if (kind === ANSWER) call?.resolve(value);
        else call?.reject(failure(value));
      }
    }
  });

  // The web view reads a tooltip when the pointer moves: whoever rests on the button that has muted them would read "mute".
  new MutationObserver((changes) => {
    if (changes.some(({ target }) => target.matches('button:hover'))) void request('window', 'point-again');
  }).observe(document, { subtree: true, attributeFilter: ['title'] });

  window.yornShell = Object.freeze({
    invoke: (channel, payload) => request('ipc', channel, payload),
    listen(channel, listener) {
      listeners.set(channel, listener);
      post('listen', '', channel, '');
      return () => {
        listeners.delete(channel);
        post('unlisten', '', channel, '');
      };
    },
    close: () => request('window', 'close'),
    destroy: () => request('window', 'destroy'),
    stands: () => request('window', 'stands'),
    hold: (held) => request('window', 'hold', held),
    minimize: () => request('window', 'minimize'),
    toggleMaximize: () => request('window', 'toggle-maximize'),
    isMaximized: () => request('window', 'is-maximized'),
    startDragging: () => request('window', 'start-dragging'),
    startResizing: (edge) => request('window', 'start-resizing', edge),
    title: () => request('window', 'title'),
    setTitle: (title) => request('window', 'set-title', title),
    noteStorage: (outcome) => request('window', 'note-storage', outcome),
  });
}
