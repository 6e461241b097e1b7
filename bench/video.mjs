// Sharing the screen beside Chromium, which does the same in the same place: frames, delay and processor time.
import { createServer } from 'node:http';
import { once } from 'node:events';
import { Chromium, startChromium } from '../tests/program/chromium.mjs';
import { Desk, Program, sleep, until } from '../tests/program/driver.mjs';
import { StandIn } from '../tests/program/standin.mjs';
import { family, loadOf, median, sum } from './support/processes.mjs';

const ends = [];
const run = { after: (end) => ends.push(end) };
const SECONDS = 10;

/** Runs in either page: covers it with lines that scroll, and tells the time in black and white. */
function showClock() {
  const canvas = Object.assign(document.createElement('canvas'), { width: innerWidth, height: innerHeight });
  canvas.style = 'position: fixed; inset: 0; z-index: 99999';
  document.body.append(canvas);
  const painter = canvas.getContext('2d');
  const paint = () => {
    const now = Date.now();
    painter.fillStyle = '#ddd';
    painter.fillRect(0, 0, canvas.width, canvas.height);
    painter.fillStyle = '#123';
    for (let y = 0; y < canvas.height + 20; y += 20)
      painter.fillText(
        `line ${y} of a text that scrolls by, like those that people share `.repeat(6),
        4,
        y - ((now / 20) % 20),
      );
    for (let bit = 0; bit < 16; bit++) {
      painter.fillStyle = (now >> bit) & 1 ? '#fff' : '#000';
      painter.fillRect((bit * canvas.width) / 16, 0, canvas.width / 16 + 1, canvas.height * 0.06);
    }
    requestAnimationFrame(paint);
  };
  paint();
}

async function measure(viewer, section, pid) {
  const picture = () => viewer.seen.videos[section];
  await until(() => picture()?.frames > 30, 'a picture');
  await sleep(5000); // the bitrate settles
  const [before, began] = [picture().frames, Date.now()];
  const delays = [];
  const watch = setInterval(() => delays.push(picture().delay), 250);
  const load = sum(await loadOf(family(pid), SECONDS));
  clearInterval(watch);
  return { frames: ((picture().frames - before) * 1000) / (Date.now() - began), delay: median(delays), load };
}

async function ours(size) {
  const [desk, far, server] = await Promise.all([Desk.start(size), Desk.start(), StandIn.start()]);
  run.after(() => [desk, far].forEach((it) => it.stop()));
  run.after(() => server.end());
  const viewer = await Chromium.behind(run, far, server);
  const program = await Program.start(desk);
  await program.invoke('connection:connect', { address: server.address, nickname: 'Ann' });
  await program.waitFor(() => document.querySelector('.toolbar button[aria-label="Broadcast your screen"]:enabled'));
  await program.click('.toolbar button', 'Broadcast your screen');
  await program.click('.modal [type=submit]', '');
  desk.run('wmctrl', '-r', ':ACTIVE:', '-b', 'add,fullscreen');
  await sleep(1000);
  await program.run(showClock);
  return measure(viewer, '9', program.process.pid);
}

/** Chromium shares the screen that it fills itself. */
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
    answer: (answer) => words.push({ answer }),
    candidate: (candidate) => words.push({ candidate }),
  });
  const web = createServer(async (request, response) => {
    if (request.url === '/') {
      response.setHeader('Content-Type', 'text/html');
      return response.end(`<!doctype html><body><script>(${showClock})(); (${share})()</script>`);
    }
    if (request.url === '/next') {
      await until(() => words.length > 0, 'an answer', 600_000).catch(() => {});
      return response.end(JSON.stringify(words.shift() ?? {}));
    }
    let text = '';
    for await (const piece of request) text += piece;
    if (request.url === '/own') viewer.orders.push(JSON.parse(text));
    response.end();
  }).listen(0, '127.0.0.1');
  await once(web, 'listening');
  run.after(() => {
    web.close();
    web.closeAllConnections();
  });
  const address = `http://127.0.0.1:${web.address().port}/`;
  const chromium = startChromium(desk, address, ['--kiosk', '--auto-select-desktop-capture-source=Entire screen']);
  // A page captures only after a click.
  await until(async () => {
    desk.run('xdotool', 'mousemove', '300', '300', 'click', '1');
    await sleep(1000);
    return viewer.seen.videos['0'];
  }, 'the capture');
  return measure(viewer, '0', chromium.pid);
}

/** What is still running would spoil the next figure. */
async function alone(way, size) {
  try {
    return await way(size);
  } finally {
    for (const end of ends.splice(0).reverse()) await end();
  }
}

console.log('| sharing a screen of | frames a second | delay | one core |\n| --- | --- | --- | --- |');
for (const size of ['1280x720', '1920x1080']) {
  const [own, chromium] = [await alone(ours, size), await alone(theirs, size)];
  const cell = (name, digits, unit) =>
    `${own[name].toFixed(digits)}${unit} (Chromium ${chromium[name].toFixed(digits)}${unit})`;
  console.log(`| ${size} | ${cell('frames', 1, '')} | ${cell('delay', 0, ' ms')} | ${cell('load', 0, ' %')} |`);
}
process.exit(0);
