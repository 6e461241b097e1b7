import { test } from 'node:test';
import { deskFor, sleep, stepsOf, until } from './driver.mjs';
import { serve, windowTitled } from './screen.mjs';
import { standInFor } from './standin.mjs';
import { User } from './user.mjs';

// Speaks as the video service's player does. A click plays or pauses, a right click goes on to the third minute.
const PLAYER = `<!doctype html><body style="margin:0;height:100vh;background:#333"><script>
  let [at, since, isPlaying] = [0, 0, false];
  const position = () => at + (isPlaying ? (performance.now() - since) / 1000 : 0);
  const tell = (event, info) => parent.postMessage(JSON.stringify({ event, info }), '*');
  const report = () => tell('infoDelivery', { currentTime: position(), playerState: isPlaying ? 1 : 2 });
  const go = (time, play) => {
    [at, since, isPlaying] = [time, performance.now(), play];
    document.body.style.background = play ? 'lime' : '#333';
    report();
  };
  const commands = { playVideo: () => go(position(), true), pauseVideo: () => go(position(), false), seekTo: (time) => go(time, isPlaying) };
  onmessage = ({ data }) => {
    const { event, func, args } = JSON.parse(data);
    if (event === 'listening') tell('onReady');
    else commands[func]?.(...args);
  };
  onclick = () => go(position(), !isPlaying);
  oncontextmenu = (event) => { event.preventDefault(); go(120, isPlaying); };
  setInterval(report, 250);
  fetch('/ready');
</script>`;

const VIDEO = 'https://youtu.be/abcdefghi-_';

/** Runs a function on the document of the watch-together window, which the main window draws. */
const inWindow = ({ program }, look, ...args) =>
  program.run(
    (source, given) => new Function(`return ${source}`)()(open('', 'orvane-watch-together').document, ...given),
    String(look),
    args,
  );
const reads = (user, text) =>
  until(() => inWindow(user, (document, words) => document.body.innerText.includes(words), text), `"${text}"`);

/**
 * With the real mouse, as a person does. A click by script can come between a change and its drawing, which puts a
 * checkbox back.
 */
async function click(user, selector, button = 1) {
  const { id } = await windowTitled(user.desk, 'Watch together');
  const middle = (document, css) => {
    const { x, y, width, height } = document.querySelector(css).getBoundingClientRect();
    return [x + width / 2, y + height / 2].map(Math.round);
  };
  const place = await inWindow(user, middle, selector);
  user.desk.run('xdotool', 'mousemove', '--window', id, ...place.map(String), 'click', String(button));
}
const clickPlayer = (user, button) => click(user, 'iframe', button);

test('two people watch a video together', async (t) => {
  let players = 0; // that can be clicked
  const [server, player, ...desks] = await Promise.all([
    standInFor(t),
    serve(t, ({ url }, response) => {
      players += url === '/ready';
      response.setHeader('Content-Type', 'text/html').end(PLAYER);
    }),
    deskFor(t),
    deskFor(t),
  ]);
  const env = { ORVANE_YORN_SERVICES: JSON.stringify({ videoPlayer: player }) };
  const [ann, bob] = await Promise.all(desks.map((desk, at) => User.start(desk, ['Ann', 'Bob'][at], { env })));
  const step = stepsOf(t, ...desks);

  await step('one hosts, the other joins from the side panel', async () => {
    for (const user of [ann, bob]) await user.connect(server);
    await ann.program.click('.toolbar button', 'Watch together');
    await windowTitled(ann.desk, 'Watch together');
    await reads(ann, 'Watch a video together');
    await inWindow(
      ann,
      (document, text) => {
        const field = document.querySelector('.watch-search input');
        Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value').set.call(field, text);
        field.dispatchEvent(new Event('input', { bubbles: true }));
      },
      VIDEO,
    );
    await until(() =>
      inWindow(ann, (document) => {
        const button = document.querySelector('.watch-search [type=submit]');
        return button.innerText === 'Start' && (button.click(), true);
      }),
    );
    await reads(ann, 'your video');
    await bob.program.click('.side-panel-switch [role=tab]', 'Video');
    await bob.program.click('.watch-room button', 'Join');
    await reads(bob, 'You are following Ann');
    await reads(ann, 'Bob');
    await until(() => players === 2, 'both players');
  });

  await step('the follower plays along, and a jump is followed', async () => {
    await clickPlayer(ann, 1);
    await reads(ann, 'Playing · your video');
    await reads(bob, 'Playing · You are following');
    await clickPlayer(ann, 3);
    await reads(bob, '2:0');
    ann.desk.screenshot('together');
  });

  await step('a guest may pause for everybody, until the host forbids it', async () => {
    await sleep(4500); // right after its start or a jump, the player's news are taken for the program's own doing
    await clickPlayer(bob, 1);
    await reads(ann, 'Paused · your video');
    await click(ann, '.watch-window input[type=checkbox]');
    await reads(bob, 'Only the host');
    await clickPlayer(ann, 1);
    await reads(bob, 'Playing · You are following');
  });

  await step('closing the window ends the room', async () => {
    await ann.program.run(() => open('', 'orvane-watch-together').close());
    await reads(bob, 'Watch a video together');
  });
});
