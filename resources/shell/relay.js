// Runs in the shell's own script world, which the page and its frames can't see into. Texts cross between the two
// worlds as window events. A pop-out shares its opener's scripts and must stay without a line of its own.
'use strict';
if (location.pathname === '/index.html') {
  const SLOW_MS = 4;
  const LONGEST_PAUSE_MS = 50;

  // A message comes after all promise jobs, however many each of them brings.
  const hop = new MessageChannel();
  const promisesDone = () =>
    new Promise((done) => {
      hop.port1.onmessage = done;
      hop.port2.postMessage(null);
    });

  const frameDrawn = () =>
    new Promise((done) => {
      requestAnimationFrame(() => setTimeout(done));
      setTimeout(done, LONGEST_PAUSE_MS);
    });

  // All windows share this thread. After real work they get the time for a frame, before anybody gets more.
  async function step(name, detail) {
    const began = performance.now();
    // The page cancels the event to ask for another round.
    for (let done = false; !done;) {
      done = dispatchEvent(new CustomEvent(name, { detail, cancelable: true }));
      // The page renders in promise jobs that follow.
      await promisesDone();
    }
    if (performance.now() - began > SLOW_MS && !document.hidden) await frameDrawn();
  }

  let earlier = Promise.resolve();
  globalThis.deliver = (batch) =>
    (earlier = earlier.then(() => step('yorn:to-page', batch)).then(() => step('yorn:hand-out')));

  addEventListener('yorn:to-shell', (event) => webkit.messageHandlers.yorn.postMessage(String(event.detail)));
  webkit.messageHandlers.yorn.postMessage('hello\t\t\t');
}
