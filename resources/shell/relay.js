// Runs in the shell's own script world, which the page and its frames can't see into. Texts cross between the two
// worlds as window events. A pop-out shares its opener's scripts and must stay without a line of its own.
if (location.pathname === '/index.html') {
  addEventListener('yorn:to-shell', (event) => webkit.messageHandlers.yorn.postMessage(String(event.detail)));
  const TURN_MS = 50;
  let earlier = Promise.resolve();
  globalThis.deliver = (batch, turn) => {
    const due = turn > 0 && new Promise((done) => setTimeout(done, turn * TURN_MS));
    const handOver = () => void dispatchEvent(new CustomEvent('yorn:to-page', { detail: batch }));
    return (earlier = Promise.all([earlier, due]).then(handOver));
  };
  webkit.messageHandlers.yorn.postMessage('hello\t\t\t');
}
