// Sharing the screen and watching one, beside Chromium, which does the same in the same place.
import { Chromium, startChromium } from '../tests/program/chromium.mjs';
import { Desk, Program, sleep, until } from '../tests/program/driver.mjs';
import { serve } from '../tests/program/screen.mjs';
import { line, StandIn } from '../tests/program/standin.mjs';
import { clockInTile, paintClock, readClock, showClock } from './support/clock.mjs';
import { family, loadOf, median, sum } from './support/processes.mjs';

const ends = [];
const run = { after: (end) => ends.push(end) };
const SECONDS = 10;

const rateOf = (before, after) => ((after.frames - before.frames) * 1000) / (after.at - before.at);

/**
 * `picture` tells how many frames have come and how late the last one is, and maybe how many the other side has `sent`;
 * `pid` whose processor time counts.
 */
async function measure(picture, pid) {
  await until(async () => (await picture())?.frames > 30, 'a picture');
  await sleep(5000); // the bitrate settles
  const look = async () => ({ ...(await picture()), at: Date.now() });
  const before = await look();
  const delays = [];
  let isOver = false;
  const watching = (async () => {
    for (; !isOver; await sleep(250)) delays.push((await picture()).delay);
  })();
  const load = sum(await loadOf(family(pid), SECONDS));
  const after = await look();
  isOver = true;
  await watching;
  const sent = after.sent && rateOf(before.sent, after.sent);
  return { frames: rateOf(before, after), sent, delay: median(delays), load };
}

const seenBy = (viewer, section) => async () => viewer.seen.videos[section];

async function ours(size) {
  const [desk, far, server] = await Promise.all([Desk.start(size), Desk.start(), StandIn.start()]);
  run.after(() => [desk, far].forEach((it) => it.stop()));
  run.after(() => server.end());
  const viewer = await Chromium.behind(run, far, server, {
    paint: paintClock,
    delayOf: readClock,
    size: size.split('x').map(Number),
  });
  const program = await Program.start(desk);
  await program.invoke('connection:connect', { address: server.address, nickname: 'Ann' });
  await program.click('.toolbar button', 'Broadcast your screen');
  await program.click('.modal [type=submit]');
  await until(() => viewer.seen.videos['9'], 'the capture');
  const clock = await showClock(run, desk);
  const sending = await measure(seenBy(viewer, '9'), program.process.pid);
  desk.end(clock);

  const kim = await server.addPerson('Kim');
  const [picture] = await viewer.send('10');
  await server.say(line('notifybroadcastvideo', { bid: 7, bt: 1, sclid: kim }));
  await server.say(line('notifyrtcstreamassignment', { streamid: picture, sclid: kim, media: 3 }));
  await program.click('.video-tile button', 'Watch');
  await program.click('.toolbar button', 'Stop your screen');
  const shown = async () => ({ ...(await program.run(clockInTile)), sent: viewer.seen.sent });
  return { sending, receiving: await measure(shown, program.process.pid) };
}

/** Runs in Chromium. */
async function share() {
  const post = (path, body) => fetch(path, { method: 'POST', body: JSON.stringify(body) });
  await new Promise((clicked) => (onclick = clicked));
  const stream = await navigator.mediaDevices.getDisplayMedia({ video: { frameRate: 30 } });
  const peer = new RTCPeerConnection();
  peer.onicecandidate = ({ candidate }) => candidate?.candidate && post('/own', { candidate: candidate.candidate });
  const { sender } = peer.addTransceiver(stream.getVideoTracks()[0], { direction: 'sendonly' });
  await peer.setLocalDescription(await peer.createOffer());
  await post('/own', { offer: peer.localDescription.sdp });
  const parameters = sender.getParameters();
  parameters.encodings[0].maxBitrate = 2_500_000;
  await sender.setParameters(parameters);
  for (;;) {
    const { answer, candidate } = await (await fetch('/next')).json();
    if (answer) await peer.setRemoteDescription({ type: 'answer', sdp: answer });
    if (candidate) await peer.addIceCandidate({ candidate, sdpMLineIndex: 0 });
  }
}

async function theirs(size) {
  const [desk, far] = await Promise.all([Desk.start(size), Desk.start()]);
  run.after(() => [desk, far].forEach((it) => it.stop()));
  const words = [];
  const viewer = await Chromium.start(run, far, {
    describe: ({ sdp }) => words.push({ answer: sdp }),
    candidate: (candidate) => words.push({ candidate }),
    delayOf: readClock,
  });
  const address = await serve(run, async (request, response) => {
    if (request.url === '/') {
      response.setHeader('Content-Type', 'text/html');
      return response.end(`<!doctype html><body><script>(${share})()</script>`);
    }
    if (request.url === '/next') {
      await until(() => words.length > 0, 'an answer', 600_000).catch(() => {});
      return response.end(JSON.stringify(words.shift() ?? {}));
    }
    let text = '';
    for await (const piece of request) text += piece;
    if (request.url === '/own') viewer.orders.push(JSON.parse(text));
    response.end();
  });
  const chromium = startChromium(desk, address, ['--auto-select-desktop-capture-source=Entire screen']);
  // A page captures only after a click.
  await until(async () => {
    desk.run('xdotool', 'mousemove', '300', '300', 'click', '1');
    await sleep(1000);
    return viewer.seen.videos['0'];
  }, 'the capture');
  await showClock(run, desk);
  const picture = seenBy(viewer, '0');
  return { sending: await measure(picture, chromium.pid), receiving: await measure(picture, viewer.process.pid) };
}

/** What is still running would spoil the next figure. */
async function alone(way, size) {
  try {
    return await way(size);
  } finally {
    for (const end of ends.splice(0).reverse()) await end();
  }
}

const LIMITS = { sending: { delay: ' (limit 1.2)', load: ' (limit 1.4)' }, receiving: { delay: '', load: '' } };
console.log('| | frames a second | delay, against Chromium | one core, against Chromium |\n| --- | --- | --- | --- |');
for (const size of ['1280x720', '1920x1080']) {
  const [own, chromium] = [await alone(ours, size), await alone(theirs, size)];
  for (const way of ['sending', 'receiving']) {
    const cell = (name, unit) => {
      const [here, there] = [own[way][name], chromium[way][name]];
      return `${here.toFixed(0)} / ${there.toFixed(0)} ${unit}: ${(here / there).toFixed(2)} times${LIMITS[way][name]}`;
    };
    const { frames: come, sent } = own[way];
    const frames = `${come.toFixed(1)}${sent ? ` of ${sent.toFixed(1)} sent` : ''} / ${chromium[way].frames.toFixed(1)}`;
    console.log(`| ${way} ${size} | ${frames} | ${cell('delay', 'ms')} | ${cell('load', '%')} |`);
  }
}
process.exit(0);
