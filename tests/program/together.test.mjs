import { test } from 'node:test';
import { deskFor, sleep, stepsOf, until } from './driver.mjs';
import { serve, windowsOn } from './screen.mjs';
import { standInFor } from './standin.mjs';
import { User } from './user.mjs';

// Speaks as the video service's player does: it begins by itself, loads before it plays, plays after a jump unless it was
// paused, and says nothing while it stalls. A click plays or pauses, a right click goes on to the third minute.
const PLAYER = `<!doctype html><body style="margin:0;height:100vh"><script>
  const [UNSTARTED, PLAYS, PAUSED, LOADS] = [-1, 1, 2, 3];
  let [at, since, state, next, line] = [0, 0, UNSTARTED, PLAYS, {}];
  const position = () => at + (state === PLAYS ? (performance.now() - since) / 1000 : 0);
  const tell = (event, info) => parent.postMessage(JSON.stringify({ event, info }), '*');
  const become = (now, time = position()) => {
    [at, since, state] = [time, performance.now(), now];
    document.body.style.background = { [PLAYS]: 'lime', [LOADS]: 'orange' }[state] ?? '#333';
    tell('onStateChange', state);
    tell('infoDelivery', { currentTime: at, playerState: state });
  };
  let loading;
  const load = (then, time, ms = line.loads) => {
    next = then;
    become(LOADS, time);
    clearTimeout(loading);
    loading = setTimeout(() => become(next), ms);
  };
  const commands = {
    playVideo: () => (state === LOADS ? (next = PLAYS) : state === PLAYS || load(PLAYS)),
    pauseVideo: () => (state === LOADS ? (next = PAUSED) : state === PLAYS && become(PAUSED)),
    seekTo: (time) => (state === PAUSED ? become(PAUSED, time) : load(next, time)),
  };
  onmessage = ({ data }) => {
    const { event, func, args } = JSON.parse(data);
    if (event === 'listening' && line.loads && state === UNSTARTED) {
      tell('onReady');
      load(PLAYS);
    } else commands[func]?.(...args);
  };
  onclick = () => (state === PLAYS ? commands.pauseVideo() : state === PAUSED && commands.playVideo());
  oncontextmenu = (event) => { event.preventDefault(); commands.seekTo(120); };
  setInterval(() => state === PLAYS && tell('infoDelivery', { currentTime: position(), playerState: state }), 250);
  const look = async () => {
    line = await (await fetch('line?film=' + location.pathname.split('/').pop() + '&state=' + state + '&time=' + position())).json();
    if (line.stalls && state === PLAYS) load(PLAYS, position(), line.stalls);
    setTimeout(look, 100);
  };
  look();
</script>`;

const [FIRST, SECOND, THIRD] = ['abcdefghi-_', 'second-film', 'third--film'];

/** The players of several people, by their names: what each one does, and how good its line is. */
class Players {
  lines = {};
  shown = {};

  /** Answers what that person's program needs to find its player. */
  async serve(t, name) {
    const videoPlayer = await serve(t, ({ url }, response) => {
      const { pathname, searchParams } = new URL(url, 'http://player');
      if (!pathname.endsWith('/line')) return response.setHeader('Content-Type', 'text/html').end(PLAYER);
      const { stalls, ...line } = { loads: 300, ...this.lines[name] };
      this.lines[name] = line;
      const film = searchParams.get('film');
      this.shown[name] = { film, isPlaying: searchParams.get('state') === '1', time: Number(searchParams.get('time')) };
      response.end(JSON.stringify({ stalls, ...line }));
    });
    return { ORVANE_YORN_SERVICES: JSON.stringify({ videoPlayer }) };
  }

  /** Waits until all of them show the same, at about the same place. */
  async agree(isPlaying, from, to, film = FIRST) {
    const all = () => Object.values(this.shown);
    const isSo = () =>
      all().every((it) => it.film === film && it.isPlaying === isPlaying && it.time >= from && it.time <= to);
    await until(isSo, `players ${isPlaying ? 'playing' : 'paused'} from ${from} to ${to}`).catch((error) => {
      throw new Error(JSON.stringify(this.shown), { cause: error });
    });
  }
}

/** Runs a function on the document of the watch-together window, which the main window draws. */
const inWindow = ({ program }, look, ...args) =>
  program.run(
    (source, given) => new Function(`return ${source}`)()(open('', 'orvane-watch-together').document, ...given),
    String(look),
    args,
  );
const reads = (user, text) =>
  until(() => inWindow(user, (document, words) => document.body.innerText.includes(words), text), `"${text}"`);

/** Behind its title stands the server, where there are several. */
const watchWindow = (desk) =>
  until(() => windowsOn(desk).find(({ title }) => title.startsWith('Watch together')), 'the window');

/**
 * With the real mouse, as a person does. A click by script can come between a change and its drawing, which puts a
 * checkbox back.
 */
async function click(user, selector, button = 1) {
  const { id } = await watchWindow(user.desk);
  const middle = (document, css) => {
    const { x, y, width, height } = document.querySelector(css).getBoundingClientRect();
    return [x + width / 2, y + height / 2].map(Math.round);
  };
  const place = await inWindow(user, middle, selector);
  user.desk.run('xdotool', 'mousemove', '--window', id, ...place.map(String), 'click', String(button));
}
const clickPlayer = (user, button) => click(user, 'iframe', button);

async function hosts(user, film) {
  await inWindow(
    user,
    (document, text) => {
      const field = document.querySelector('.watch-search input');
      Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value').set.call(field, text);
      field.dispatchEvent(new Event('input', { bubbles: true }));
    },
    `https://youtu.be/${film}`,
  );
  await until(() =>
    inWindow(user, (document) => {
      const button = document.querySelector('.watch-search [type=submit]');
      return button.innerText === 'Start' && (button.click(), true);
    }),
  );
}

async function joins(user) {
  await user.program.click('.side-panel-switch [role=tab]', 'Video');
  await user.program.click('.watch-room button', 'Join');
  await reads(user, 'You are following Ann');
}

test('three people watch a video together', async (t) => {
  const players = new Players();
  const [server, other, ...desks] = await Promise.all([
    standInFor(t),
    standInFor(t),
    ...['Ann', 'Bob', 'Cid'].map(() => deskFor(t)),
  ]);
  const start = async (name, at) => User.start(desks[at], name, { env: await players.serve(t, name) });
  const [ann, bob, cid] = await Promise.all(['Ann', 'Bob', 'Cid'].map(start));
  const step = stepsOf(t, ...desks);

  await step('one hosts, another joins from the side panel, and a jump is followed', async () => {
    for (const user of [ann, bob, cid]) await user.connect(server);
    await ann.program.click('.toolbar button', 'Watch together');
    await watchWindow(ann.desk);
    await reads(ann, 'Watch a video together');
    await hosts(ann, FIRST);
    await reads(ann, 'Playing · your video');
    await joins(bob);
    await reads(ann, 'Bob');
    await clickPlayer(ann, 3);
    await players.agree(true, 120, 150);
    ann.desk.screenshot('together');
  });

  await step('whoever joins a paused film sees its picture, though their player begins late', async () => {
    await clickPlayer(ann);
    await players.agree(false, 120, 200);
    const { time } = players.shown.Ann;
    players.lines.Cid = { loads: 6000 };
    await joins(cid);
    await until(() => players.shown.Cid, 'a third player');
    await sleep(4000);
    await clickPlayer(cid); // as people do who wait
    await until(() => players.shown.Cid.time >= time - 1, 'the third player to be there');
    await sleep(4000);
    await players.agree(false, time - 1, time + 1);
    players.lines.Cid = { loads: 300 };
    await clickPlayer(cid);
    await players.agree(true, time, time + 60);
  });

  await step('a guest whose player stalls catches up, and nobody else notices', async () => {
    await sleep(6000);
    const began = Date.now();
    const { time } = players.shown.Ann;
    players.lines.Bob = { stalls: 5000 };
    for (let look = 0; look < 40; ++look) {
      await sleep(250);
      const passed = (Date.now() - began) / 1000;
      for (const name of ['Ann', 'Cid']) {
        const late = time + passed - players.shown[name].time;
        if (Math.abs(late) > 3) throw new Error(`${name} is ${late} s late after ${passed} s`);
      }
    }
    await until(() => Math.abs(players.shown.Ann.time - players.shown.Bob.time) < 3, 'Bob to catch up');
  });

  await step('the film goes on while its host looks at another server', async () => {
    await ann.program.invoke('connection:connect', { address: other.address, nickname: 'Ann', newTab: true });
    await until(async () => (await other.clients()).length === 1, 'Ann on the other server');
    await clickPlayer(bob);
    await players.agree(false, 120, 600);
    await reads(ann, 'Paused · your video');
    await clickPlayer(ann);
    await players.agree(true, 120, 600);
  });

  await step('the film outlives a short loss of the connection', async () => {
    await server.stop();
    await reads(bob, 'The connection is lost');
    await server.comeBack();
    await until(async () => (await server.clients()).length === 3, 'all to be back');
    await reads(ann, 'Cid');
    await clickPlayer(ann);
    await players.agree(false, 120, 900);
  });

  await step('the host may forbid guests to control', async () => {
    await click(ann, '.watch-window input[type=checkbox]');
    await reads(bob, 'Only the host');
    await clickPlayer(bob);
    await sleep(2000);
    await players.agree(false, 120, 900);
  });

  await step('the next film is for all, and so is the one after it, which somebody else shows', async () => {
    await clickPlayer(ann);
    await players.agree(true, 120, 900);
    await hosts(ann, SECOND);
    await players.agree(true, 0, 60, SECOND);
    await clickPlayer(ann);
    await players.agree(false, 0, 60, SECOND);
    await clickPlayer(ann);
    await players.agree(true, 0, 60, SECOND);
    await hosts(cid, THIRD);
    for (const user of [ann, bob]) {
      await reads(user, 'Cid is watching a video');
      await click(user, '.watch-room button');
      await reads(user, 'You are following Cid');
    }
    await players.agree(true, 0, 60, THIRD);
    const times = Object.values(players.shown).map(({ time }) => time);
    if (Math.max(...times) - Math.min(...times) > 3) throw new Error(`they are at ${times}`);
  });

  await step('closing the window ends the film, and the others read it', async () => {
    await cid.program.run(() => open('', 'orvane-watch-together').close());
    for (const user of [ann, bob]) await reads(user, 'Cid has ended the video.');
    bob.desk.screenshot('together-ended');
  });
});
