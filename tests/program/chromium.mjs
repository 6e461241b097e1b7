// Debian's Chromium in the place of a voice server's video side: whatever the program sends has to please a peer
// connection that isn't ours.
import { mkdtempSync } from 'node:fs';
import { join } from 'node:path';
import { until } from './driver.mjs';
import { serve } from './screen.mjs';
import { line } from './standin.mjs';

/** Runs in Chromium. It shows what comes, and does what it is told. */
async function look(paint, delayOf, width, height, codec) {
  const post = (path, body) => fetch(path, { method: 'POST', body: JSON.stringify(body) });
  const peer = new RTCPeerConnection();
  peer.onicecandidate = ({ candidate }) => candidate?.candidate && post('/candidate', candidate.candidate);
  const videos = {};
  const sounds = {};
  const ears = new AudioContext();
  /** It gives a sound to a context only while an element plays it too. */
  const hear = (track, mid) => {
    if (sounds[mid]) return; // a track that comes back stays silent there; `energy` tells of it
    const stream = new MediaStream([track]);
    document.body.append(Object.assign(document.createElement('audio'), { muted: true, srcObject: stream }));
    sounds[mid] = new AnalyserNode(ears, { fftSize: 4096, smoothingTimeConstant: 0 });
    new MediaStreamAudioSourceNode(ears, { mediaStream: stream }).connect(sounds[mid]);
  };
  /** The pitches in it, to the next 500 Hz. */
  const tonesOf = (ear) => {
    const levels = new Float32Array(ear.frequencyBinCount);
    ear.getFloatFrequencyData(levels);
    const pitches = [...levels].flatMap((level, bin) =>
      level > -40 ? [500 * Math.round((bin * ears.sampleRate) / ear.fftSize / 500)] : [],
    );
    return [...new Set(pitches)];
  };
  peer.ontrack = ({ track: received, transceiver }) => {
    if (received.kind !== 'video') return hear(received, transceiver.mid);
    const video = Object.assign(document.createElement('video'), { muted: true, autoplay: true });
    video.srcObject = new MediaStream([received]);
    videos[transceiver.mid] = document.body.appendChild(video);
  };
  setInterval(async () => {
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
      const points = Array.from({ length: 100 }, (_, i) => at((i % 10) / 10 + 0.05, Math.floor(i / 10) / 10 + 0.05));
      return [mid, { size: [canvas.width, canvas.height], frames, delay: delayOf(video), points }];
    });
    const facts = await peer.getStats();
    const sent = [...facts.values()].filter(({ type }) => type === 'outbound-rtp');
    const sends = sent.map(({ mid, codecId }) => [mid, facts.get(codecId)?.mimeType]);
    const framesSent = sent.reduce((sum, it) => sum + (it.framesSent ?? 0), 0);
    const energy = [...facts.values()].reduce((sum, it) => sum + (it.totalAudioEnergy ?? 0), 0);
    const tones = Object.entries(sounds).map(([mid, ear]) => [mid, tonesOf(ear)]);
    post('/seen', {
      videos: Object.fromEntries(seen),
      sends: Object.fromEntries(sends),
      tones: Object.fromEntries(tones),
      energy,
      sent: { frames: framesSent, at: performance.now() },
    });
  }, 250);

  const describe = async () => {
    await peer.setLocalDescription();
    await post('/description', peer.localDescription);
  };
  const picture = (section) => {
    const canvas = document.body.appendChild(Object.assign(document.createElement('canvas'), { width, height }));
    const painter = canvas.getContext('2d');
    setInterval(() => paint(painter, section), 33);
    return canvas.captureStream(30).getVideoTracks()[0];
  };
  const tone = (section) => {
    const context = new AudioContext();
    const sound = context.createMediaStreamDestination();
    const oscillator = new OscillatorNode(context, { frequency: 1000 * section });
    oscillator.connect(sound);
    oscillator.start();
    return sound.stream.getAudioTracks()[0];
  };
  const orders = {
    /** The program's session has ended, and this one with it. */
    reset() {
      location.reload();
      return new Promise(() => {});
    },
    candidate: (candidate) => peer.addIceCandidate({ candidate, sdpMLineIndex: 0 }),
    answer: (sdp) => peer.setRemoteDescription({ type: 'answer', sdp }),
    async offer(sdp) {
      await peer.setRemoteDescription({ type: 'offer', sdp });
      const { codecs } = RTCRtpReceiver.getCapabilities('video');
      for (const transceiver of codec ? peer.getTransceivers() : []) {
        if (transceiver.receiver.track.kind === 'video')
          transceiver.setCodecPreferences(codecs.filter(({ mimeType }) => mimeType === codec));
      }
      await describe();
    },
    async send(sections) {
      for (const transceiver of peer.getTransceivers().filter(({ mid }) => sections.includes(mid))) {
        const { mid, sender, receiver } = transceiver;
        transceiver.direction = 'sendonly';
        await sender.replaceTrack(receiver.track.kind === 'video' ? picture(mid) : tone(mid));
      }
      await describe();
    },
    async encode({ section, codec, shrunk = 1 }) {
      const { sender } = peer.getTransceivers().find(({ mid }) => mid === section);
      const parameters = sender.getParameters();
      parameters.encodings[0].codec = parameters.codecs.find(({ mimeType }) => mimeType === codec);
      parameters.encodings[0].scaleResolutionDownBy = shrunk;
      await sender.setParameters(parameters);
    },
  };
  for (;;) {
    for (const [name, details] of Object.entries(await (await fetch('/next')).json())) {
      await orders[name](details).catch((error) => post('/failed', `${name}: ${error}`));
    }
  }
}

const inOneColour = (painter, section) => {
  painter.fillStyle = section === '10' ? 'lime' : 'red';
  painter.fillRect(0, 0, painter.canvas.width, painter.canvas.height);
};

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

export class Chromium {
  seen = { videos: {}, sends: {}, tones: {}, energy: 0 };
  orders = [];
  /** By section. */
  ssrcs = {};

  /**
   * `describe` and `candidate` carry its words to the other side. `paint` makes the picture that it can send, `delayOf`
   * tells how late one is that it shows. With a `codec` such as "video/H264" it takes no other pictures.
   */
  static async start(
    test,
    desk,
    { describe, candidate, paint = inOneColour, delayOf = () => 0, size = [640, 360], codec = '' },
  ) {
    const chromium = Object.assign(new Chromium(), { describe, candidate });
    const page = `<!doctype html><body><script>(${look})(${paint}, ${delayOf}, ${size}, '${codec}')</script>`;
    const address = await serve(test, (request, response) => chromium.serve(request, response, page));
    test.after(() => (chromium.isOver = true));
    chromium.process = startChromium(desk, address);
    return chromium;
  }

  /** In place of the stand-in server's own video side; `network` may lie in between. */
  static async behind(test, desk, server, { network, ...how } = {}) {
    await server.order('relayVideo');
    const through = (side, candidate) => (network ? network.candidateOf(side, candidate) : candidate);
    const chromium = await Chromium.start(test, desk, {
      ...how,
      describe: ({ type, sdp }) => server.say(line('notifyrtcsessiondescription', { mode: type, sdp })),
      async candidate(text) {
        const candidate = through('chromium', text);
        if (candidate) await server.say(line('notifyrtcicecandidate', { media_line: 0, candidate }));
      },
    });
    void chromium.relay(server, (candidate) => through('program', candidate));
    return chromium;
  }

  /** Passes on what the client says. */
  async relay(server, through) {
    for (let read = 0; !this.isOver;) {
      const lines = await server.heard().catch(() => []);
      for (const said of lines.slice(read)) {
        const value = (name) => unescape(new RegExp(` ${name}=(\\S+)`).exec(said)?.[1] ?? '');
        if (said.startsWith('rtcsessionreset')) this.orders.push({ reset: true });
        if (said.startsWith('rtcsessiondescribe')) this.orders.push({ [value('mode')]: value('sdp') });
        const candidate = said.startsWith('rtcicecandidate') && through(value('candidate'));
        if (candidate) this.orders.push({ candidate });
      }
      read = lines.length;
      await new Promise((done) => setTimeout(done, 50));
    }
  }

  /**
   * Sends a picture or a tone in each of these sections, by an offer of its own, and answers their SSRCs. The picture
   * of section 10 is green, others are red; the tone of section 1 has 1000 Hz, that of section 2 has 2000.
   */
  async send(...sections) {
    this.orders.push({ send: sections });
    return until(() => sections.every((mid) => this.ssrcs[mid]) && sections.map((mid) => this.ssrcs[mid]), 'its offer');
  }

  async serve(request, response, page) {
    if (request.url === '/') {
      response.setHeader('Content-Type', 'text/html');
      return response.end(page);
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
    if (request.url === '/failed') console.error(`Chromium: ${body}`);
    if (request.url === '/candidate') await this.candidate(body);
    if (request.url === '/description') {
      for (const [section, mid] of body.sdp.matchAll(/a=mid:(\d+)(?:(?!\nm=)[^])*/g))
        this.ssrcs[mid] = Number(/a=ssrc:(\d+)/.exec(section)?.[1] ?? 0);
      await this.describe(body);
    }
  }
}
