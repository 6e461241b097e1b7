import { readFileSync } from 'node:fs';
import { afterEach, expect, test, vi } from 'vitest';
import type { ChannelVideoBroadcast } from '../contract';
import { mainStore } from '../store';
import { useMediaPanel } from '../store/media-panel';
import { backEnd } from '../testing/backEnd';
import { settled, startConnected } from '../testing/server';
import { withPictureNotes } from './background/model';
import { findPerson } from './background/person-mask';
import { useBroadcasts } from './broadcasts';
import { readDescription, writeDescription } from './peer/description';
import type { PeerConnection, PeerEvents, Transceiver } from './peer/peer-connection';
import { combinedRequest, divide, effectivePreset, limitOf, qualityOf } from './quality';
import { type RemoteVideo, RtcClient } from './rtc-client';
import { videoIdOf } from './together/links';
import { afterPause, afterReport, type Room } from './together/rooms';
import { hostVideo, runSession } from './together/session';
import { followWatching, useWatching } from './watching';

const OWN = { ufrag: 'abcd', password: 'secret-secret-secret-22', fingerprint: '0a'.repeat(32) };

test('descriptions offer what voice servers expect, and are read with whatever numbers the other side uses', () => {
  const section = (mid: string, kind: 'audio' | 'video', ssrc = 0) =>
    ({ mid, kind, ssrc, direction: ssrc ? 'sendrecv' : 'recvonly', refused: false }) as const;
  const text = writeDescription(
    { sections: [section('0', 'audio'), section('8', 'video', 77)], setup: 'actpass', version: 1 },
    OWN,
  );
  expect(text).toContain('m=audio 9 UDP/TLS/RTP/SAVPF 111 112\r\n');
  expect(text).toContain('m=video 9 UDP/TLS/RTP/SAVPF 120 126\r\n');
  expect(text).toContain('a=rtcp-fb:120 nack pli\r\n');
  expect(text).not.toContain('FID');

  const theirs = text.replaceAll('120', '96').replace('a=sendrecv', 'a=sendonly').replaceAll('\r\n', '\r\n\r\n');
  const { sections, ...transport } = readDescription(theirs);
  expect(transport).toMatchObject({ ...OWN, fingerprintType: 'sha-256', setup: 'actpass', feedbackExtension: 3 });
  expect(sections[1]).toMatchObject({ mid: '8', ssrc: 77, direction: 'sendonly', vp8: 96 });
  expect(readDescription(text.replace('m=video 9', 'm=video 0')).sections[1]).toMatchObject({ refused: true });
  expect(() => readDescription('v=0')).toThrow();
});

test('quality keeps to the limit, and screen and camera share it', () => {
  expect([limitOf(null), limitOf(-1), limitOf(900)]).toEqual([2500, Infinity, 900]);
  expect(effectivePreset('standard', 1000)).toBe('smooth');
  expect(qualityOf('smooth', 1000)).toMatchObject({ height: 720, frameRate: 60, target: 1000 });
  expect(qualityOf('smooth', Infinity)).toMatchObject({ height: 1080, target: 6000 });
  expect(combinedRequest(4_000_000, 2500)).toBe(2_500_000);
  expect(divide(2_500_000)).toEqual({ camera: 600_000, screen: 1_900_000 });
  expect(divide(900_000)).toEqual({ camera: 300_000, screen: 600_000 });
});

test('the person in the middle wins over a larger picture on the wall', () => {
  const [width, height] = [96, 54];
  const confidence = new Float32Array(width * height);
  const fill = (left: number, top: number, w: number, h: number) => {
    for (let y = top; y < top + h; y++) confidence.fill(0.9, y * width + left, y * width + left + w);
  };
  fill(0, 0, 24, 30); // 720 pixels in the corner
  fill(38, 18, 20, 34); // 680 in front of the camera
  const person = findPerson({ confidence, width, height });
  expect([person[5 * width + 5], person[30 * width + 48], person[10 * width + 90]]).toEqual([0, 1, 0]);
});

test('the model says how it wants its pictures', () => {
  const path = 'node_modules/@mediapipe/selfie_segmentation/selfie_segmentation.tflite';
  const { buffer, byteOffset, length } = readFileSync(path);
  const model = withPictureNotes(buffer.slice(byteOffset, byteOffset + length) as ArrayBuffer);
  const view = new DataView(model.buffer);
  const follow = (at: number) => at + view.getUint32(at, true);
  const field = (table: number, index: number) =>
    table + view.getUint16(table - view.getInt32(table, true) + 4 + 2 * index, true);
  const buffers = follow(field(follow(0), 4));
  const [metadata] = [follow(follow(field(follow(0), 6)) + 4)];
  const number = view.getUint32(field(metadata, 1), true);
  expect([view.getUint32(buffers, true), number]).toEqual([117, 116]);
  const notes = follow(field(follow(buffers + 4 + 4 * number), 0));
  expect(new TextDecoder().decode(model.subarray(notes + 8, notes + 12))).toBe('M001');
  // What was there before is still in its place: the first buffer is the old one.
  expect(follow(buffers + 4)).toBeGreaterThan(model.length - length);
});

test.each([
  ['https://youtu.be/abcdefghi-_?t=3', 'abcdefghi-_'],
  ['https://www.youtube.com/watch?x=1&v=abcdefghi-_', 'abcdefghi-_'],
  ['https://m.youtube.com/shorts/abcdefghi-_', 'abcdefghi-_'],
  ['https://youtube.com.evil.example/watch?v=abcdefghi-_', undefined],
  ['javascript://youtube.com/watch?v=abcdefghi-_', undefined],
  ['abcdefghi-_', undefined],
])('%s is the video %s', (text, id) => expect(videoIdOf(text)).toBe(id));

test('rooms are known from what people report, and forgotten when they stop', () => {
  const report = (
    clientId: number,
    followingId: number,
    timestamp: number,
    type: 'update-status' | 'player-closed',
  ) => ({
    clientId,
    clientUniqueId: `u${clientId}`,
    clientName: `n${clientId}`,
    timestamp,
    message: { type, payload: { followingId, followingUniqueId: `u${followingId}`, videoUrl: 'v' } },
  });
  const names = (rooms: Room[]) => rooms.map(({ name, followers }) => `${name}(${followers.map((f) => f.name)})`);
  let rooms = afterReport([], report(1, 0, 0, 'update-status'));
  rooms = afterReport(rooms, report(2, 1, 1000, 'update-status'));
  expect(names(rooms)).toEqual(['n1(n2)']);
  rooms = afterReport(rooms, report(1, 0, 9000, 'update-status'));
  expect(names(afterPause(rooms, 11_500))).toEqual(['n1()']);
  expect(names(afterReport(rooms, report(2, 0, 9500, 'update-status')))).toEqual(['n1()', 'n2()']);
  expect(names(afterReport(rooms, report(1, 0, 9500, 'player-closed')))).toEqual([]);
});

test('a session ends with its tab, and only its own server is told', async () => {
  await startConnected();
  const end = runSession();
  hostVideo('abcdefghi-_');
  await mainStore().setActiveConnection('b');
  end();
  expect(backEnd.sent('media:watch-together-send')).toMatchObject([
    { type: 'update-status', connectionId: 'a' },
    { type: 'player-closed', connectionId: 'a' },
  ]);
});

// ── The client, with a made-up transport below ──

let peer: Pick<PeerConnection, 'transceivers'> & { events: PeerEvents; done: string[] };
vi.mock('./peer/peer-connection', () => ({
  PeerConnection: class {
    signalingState = 'stable';
    connectionState = 'new';
    transceivers: Transceiver[] = [];
    ready = Promise.resolve();
    done: string[] = [];
    constructor(public events: PeerEvents) {
      peer = this as never;
    }
    addTransceiver(kind: string) {
      const transceiver = { mid: null, kind, ssrc: this.transceivers.length, remoteSsrc: 0, received: null } as never;
      this.transceivers.push(transceiver);
      return transceiver;
    }
    offer() {
      this.signalingState = 'have-local-offer';
      return 'own offer';
    }
    rollback = () => void (this.signalingState = 'stable');
    takeOffer = () => void this.done.push(`offer while ${this.signalingState}`);
    answer = () => 'own answer';
    takeAnswer = () => void (this.signalingState = 'stable');
    addCandidate = (candidate: string) => void this.done.push(candidate);
    expect = () => {};
    setHeard = () => {};
    close = () => {};
  },
}));

const described = (mode: string) => backEnd.emit('media:on-rtc-description', { mode, sdp: 'x', connectionId: 'a' });

async function connectedClient(): Promise<RtcClient> {
  await startConnected();
  const client = new RtcClient();
  client.bind('a');
  return client;
}
afterEach(() => vi.useRealTimers());

test("the server's offer wins over an own one, and counts as its answer", async () => {
  const client = await connectedClient();
  const negotiated = client.negotiate();
  await settled();
  backEnd.emit('media:on-rtc-ice-candidate', { candidate: 'early', connectionId: 'a' });
  peer.events.onCandidate('candidate:1 1 udp 1 x.local 9 typ host');
  peer.events.onCandidate('candidate:own');
  described('offer');
  await negotiated;
  expect(peer.done).toEqual(['offer while stable', 'candidate:early']);
  expect(backEnd.sent('media:rtc-description')).toMatchObject([{ mode: 'offer' }, { mode: 'answer' }]);
  expect(backEnd.sent('media:rtc-ice-candidate')).toEqual([
    { mediaLine: 0, candidate: 'candidate:own', connectionId: 'a' },
  ]);
});

test('a lost answer fails one negotiation, not the next', async () => {
  const client = await connectedClient();
  vi.useFakeTimers();
  const lost = expect(client.negotiate()).rejects.toThrow('nicht bestätigt');
  await vi.advanceTimersByTimeAsync(12_000);
  await lost;
  const next = client.negotiate();
  await vi.advanceTimersByTimeAsync(1);
  described('answer');
  await next;
});

test('a picture is shown once the server says whose it is, and a failed session is reset once', async () => {
  vi.stubGlobal(
    'MediaStream',
    class {
      getVideoTracks = () => [];
    },
  );
  const client = await connectedClient();
  const videos: Partial<RemoteVideo>[] = [];
  const failures: unknown[] = [];
  client.onRemoteVideo(({ clientId, type }) => videos.push({ clientId, type }));
  client.onTransportFailure((id) => failures.push(id));
  const negotiated = client.negotiate();
  await settled();
  described('answer');
  await negotiated;
  peer.events.onTrack({ ...peer.transceivers[10], remoteSsrc: 500 }, {} as never);
  expect(videos).toEqual([]);
  backEnd.emit('media:on-rtc-stream-assignment', { streamid: '500', sclid: '3', media: '3', connectionId: 'a' });
  backEnd.emit('media:on-rtc-stream-assignment', { streamid: '500', sclid: '4', media: '3', connectionId: 'b' });
  expect(videos).toEqual([{ clientId: 3, type: 1 }]);
  peer.events.onState('failed', 'no path');
  peer.events.onState('failed', 'no path');
  expect([failures, backEnd.sent('media:rtc-session-reset')]).toEqual([['a'], [{ connectionId: 'a' }]]);
  vi.unstubAllGlobals();
});

test('cameras are watched by themselves once there is a dock for them', async () => {
  await startConnected();
  const camera = { broadcastId: 5, type: 0, clientId: 2 } as ChannelVideoBroadcast;
  useBroadcasts.setState({ list: [camera] });
  const end = followWatching();
  const count = () => Object.keys(useWatching.getState().watched).length;
  expect(count()).toBe(0);
  useMediaPanel.getState().setSlot({} as HTMLElement);
  expect(count()).toBe(1);
  end();
});
