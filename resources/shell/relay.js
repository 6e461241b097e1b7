// Runs in the shell's own script world, which the page and its frames can't see into. Texts cross between the two
// worlds as window events. A pop-out shares its opener's scripts and must stay without a line of its own.
'use strict';
if (location.pathname === '/index.html') {
  const SLOW_MS = 4;
  const LONGEST_PAUSE_MS = 50;

  // An event of its own comes after all promise jobs, however many each of them brings. A message port's would travel
  // through the web view's network process, which takes twenty times as long.
  const bell = document.createElement('details');
  const promisesDone = () =>
    new Promise((done) => {
      bell.ontoggle = done;
      bell.open = !bell.open;
    });

  // The second frame begins when all windows have had their turn.
  const frameDrawn = () =>
    new Promise((done) => {
      requestAnimationFrame(() => requestAnimationFrame(() => setTimeout(done)));
      setTimeout(done, LONGEST_PAUSE_MS);
    });

  // All windows share this thread. After real work they get the time for a frame, before anybody gets more.
  const restAfter = (began) =>
    performance.now() - began > SLOW_MS && !document.hidden ? frameDrawn() : Promise.resolve();

  async function handOver(batch) {
    const began = performance.now();
    dispatchEvent(new CustomEvent('yorn:to-page', { detail: batch }));
    await restAfter(began);

    const handedOut = performance.now();
    // The page cancels the event to ask for another round.
    for (let done = false; !done;) {
      done = dispatchEvent(new CustomEvent('yorn:hand-out', { cancelable: true }));
      // The page acts on answers, and renders, in promise jobs that follow.
      await promisesDone();
    }
    await restAfter(handedOut);
  }

  const tell = (kind) => webkit.messageHandlers.yorn.postMessage(`${kind}\t\t\t`);

  // It gives the shell no promise: a window that closes while one is open would never be freed.
  let earlier = Promise.resolve();
  globalThis.deliver = (batch) => {
    earlier = earlier.then(() => handOver(batch)).finally(() => tell('taken'));
  };

  addEventListener('yorn:to-shell', (event) => webkit.messageHandlers.yorn.postMessage(String(event.detail)));
  tell('hello');
}
