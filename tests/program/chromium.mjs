// Debian's Chromium in the place of a voice server's video side: whatever the program sends has to please a peer
// connection that isn't ours.
import { once } from 'node:events';
import { createServer } from 'node:http';
import { mkdtempSync } from 'node:fs';
import { join } from 'node:path';
import { until } from './driver.mjs';
import { line } from './standin.mjs';

/** Runs in Chromium. It answers each offer, shows what comes, and sends a green picture in the section it is told. */
async function look() {
  const post = (path, body) => fetch(path, { method: 'POST', body: JSON.stringify(body) });
  const peer = new RTCPeerConnection();
  peer.onicecandidate = ({ candidate }) => candidate?.candidate && post('/candidate', candidate.candidate);
  const canvas = document.body.appendChild(
    Object.assign(document.createElement('canvas'), { width: 640, height: 360 }),
  );
  const painter = canvas.getContext('2d');
  setInterval(() => {
    painter.fillStyle = 'lime';
    painter.fillRect(0, 0, 640, 360);
  }, 33);
  const track = canvas.captureStream(30).getVideoTracks()[0];
  const videos = {};
  peer.ontrack = ({ track: received, transceiver }) => {
    if (received.kind !== 'video') return;
    const video = Object.assign(document.createElement('video'), { muted: true, autoplay: true });
    video.srcObject = new MediaStream([received]);
    videos[transceiver.mid] = document.body.appendChild(video);
  };
  setInterval(() => {
    const seen = Object.entries(videos).map(([mid, video]) => {
      const canvas = Object.assign(document.createElement('canvas'), {
        width: video.videoWidth,
        height: video.videoHeight,
      });
      const context = canvas.getContext('2d');
      if (!canvas.width) return [mid, null];
      context.drawImage(video, 0, 0);
      const frames = video.getVideoPlaybackQuality().totalVideoFrames;
      const at = (x, y) => [...context.getImageData(x * canvas.width, y * canvas.height, 1, 1).data.slice(0, 3)];
      // Black and white fields along the upper edge may tell the time of day, in milliseconds.
      const fields = Array.from({ length: 16 }, (_, bit) => at((bit + 0.5) / 16, 0.03)[0] > 128);
      const told = fields.reduce((sum, isOn, bit) => sum + (isOn ? 2 ** bit : 0), 0);
      const delay = (Date.now() - told) & 0xffff;
      const points = Array.from({ length: 100 }, (_, i) => at((i % 10) / 10 + 0.05, Math.floor(i / 10) / 10 + 0.05));
      return [mid, { size: [canvas.width, canvas.height], frames, delay, points }];
    });
    post('/seen', { state: peer.connectionState, videos: Object.fromEntries(seen) });
  }, 250);
  for (;;) {
    const { offer, candidate, sendIn } = await (await fetch('/next')).json();
    if (candidate) await peer.addIceCandidate({ candidate, sdpMLineIndex: 0 });
    if (!offer) continue;
    await peer.setRemoteDescription({ type: 'offer', sdp: offer });
    const section = peer.getTransceivers().find(({ mid }) => mid === sendIn);
    if (section) {
      section.direction = 'sendonly';
      await section.sender.replaceTrack(track);
    }
    await peer.setLocalDescription(await peer.createAnswer());
    post('/answer', peer.localDescription.sdp);
  }
}

const unescape = (text) =>
  text.replace(/\\(.)/g, (_, letter) => ({ s: ' ', n: '\n', r: '\r', t: '\t', p: '|' })[letter] ?? letter);

export function startChromium(desk, address, flags = []) {
  const usual = [
    '--no-sandbox',
    '--no-first-run',
    '--disable-gpu',
    '--autoplay-policy=no-user-gesture-required',
    '--allow-loopback-in-peer-connection',
    '--disable-features=WebRtcHideLocalIpsWithMdns',
    `--user-data-dir=${mkdtempSync(join(desk.home, 'chromium-'))}`,
  ];
  return desk.spawn('chromium', [...usual, ...flags, address]);
}

/** Answers offers. */
export class Chromium {
  seen = { videos: {} };
  orders = [];
  ssrc = 0;

  /** `answer` and `candidate` carry its words to the other side. */
  static async start(test, desk, { answer, candidate }) {
    const chromium = Object.assign(new Chromium(), { answer, candidate });
    const web = createServer((request, response) => chromium.serve(request, response)).listen(0, '127.0.0.1');
    await once(web, 'listening');
    test.after(() => {
      chromium.isOver = true;
      web.close(); // answers nothing in Debian's Node
      web.closeAllConnections();
    });
    startChromium(desk, `http://127.0.0.1:${web.address().port}/`);
    return chromium;
  }

  /** In place of the stand-in server's own video side. */
  static async behind(test, desk, server) {
    await server.order('relayVideo');
    const chromium = await Chromium.start(test, desk, {
      answer: (sdp) => server.say(line('notifyrtcsessiondescription', { mode: 'answer', sdp })),
      candidate: (candidate) => server.say(line('notifyrtcicecandidate', { media_line: 0, candidate })),
    });
    void chromium.relay(server);
    return chromium;
  }

  /** Passes on what the client says. */
  async relay(server) {
    for (let read = 0; !this.isOver;) {
      const lines = await server.heard().catch(() => []);
      for (const said of lines.slice(read)) {
        const value = (name) => unescape(new RegExp(` ${name}=(\\S+)`).exec(said)?.[1] ?? '');
        if (said.startsWith('rtcsessiondescribe')) this.orders.push({ offer: value('sdp'), sendIn: '10' });
        if (said.startsWith('rtcicecandidate') && value('candidate'))
          this.orders.push({ candidate: value('candidate') });
      }
      read = lines.length;
      await new Promise((done) => setTimeout(done, 50));
    }
  }

  async serve(request, response) {
    if (request.url === '/') {
      response.setHeader('Content-Type', 'text/html');
      return response.end(`<!doctype html><body><script>(${look})()</script>`);
    }
    if (request.url === '/next') {
      await until(() => this.orders.length > 0 || this.isOver, 'a word from the program', 600_000).catch(() => {});
      return response.end(JSON.stringify(this.orders.shift() ?? {}));
    }
    if (request.method !== 'POST') return response.writeHead(404).end();
    let text = '';
    for await (const piece of request) text += piece;
    const body = JSON.parse(text);
    response.end();
    if (request.url === '/seen') this.seen = body;
    if (request.url === '/candidate') await this.candidate(body);
    if (request.url === '/answer') {
      this.ssrc = Number(/a=mid:10[^]*?a=ssrc:(\d+)/.exec(body)?.[1]);
      await this.answer(body);
    }
  }
}
