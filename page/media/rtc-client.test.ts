import { afterEach, expect, test, vi } from 'vitest';
import { backEnd } from '../testing/backEnd';
import { settled, startConnected } from '../testing/server';
import type { PeerConnection, PeerEvents, Transceiver } from './peer/peer-connection';
import { type RemoteVideo, RtcClient } from './rtc-client';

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
    answer = () => {
      this.done.push('answer');
      return 'own answer';
    };
    takeAnswer = () => void (this.signalingState = 'stable');
    addCandidate = (candidate: string) => void this.done.push(candidate);
    expect = () => {};
    close = () => {};
  },
}));

const described = (mode: string) => backEnd.emit('media:on-rtc-description', { mode, sdp: 'x', connectionId: 'a' });

async function connectedClient(): Promise<RtcClient> {
  await startConnected();
  const client = new RtcClient();
  client.at = { connectionId: 'a', visit: 7 };
  return client;
}
afterEach(() => vi.useRealTimers());

test("the server's offer counts as the answer to an own one", async () => {
  const client = await connectedClient();
  const negotiated = client.negotiate();
  await settled();
  backEnd.emit('media:on-rtc-ice-candidate', { candidate: 'early', connectionId: 'a' });
  peer.events.onCandidate('candidate:1 1 udp 1 x.local 9 typ host');
  peer.events.onCandidate('candidate:own');
  described('offer');
  await negotiated;
  expect(peer.done).toEqual(['answer', 'candidate:early']);
  expect(backEnd.sent('media:rtc-description')).toMatchObject([{ mode: 'offer' }, { mode: 'answer' }]);
  expect(backEnd.sent('media:rtc-ice-candidate')).toEqual([
    { mediaLine: 0, candidate: 'candidate:own', connectionId: 'a', visit: 7 },
  ]);
});

test('all who begin to watch at once share one exchange', async () => {
  const client = await connectedClient();
  const ready = [client.prepareForWatch(), client.prepareForWatch()];
  await settled();
  described('answer');
  await Promise.all(ready);
  expect(backEnd.sent('media:rtc-description')).toHaveLength(1);
});

test('what a server still says about an ended session is not for the next one', async () => {
  const client = await connectedClient();
  for (const _ of ['one', 'another']) {
    const negotiated = client.negotiate();
    await settled();
    described('answer');
    await negotiated;
    client.releaseIfIdle();
    backEnd.emit('media:on-rtc-ice-candidate', { candidate: 'late', connectionId: 'a' });
  }
  expect(peer.done).toEqual([]);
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

test('a server without video says so at once', async () => {
  const client = await connectedClient();
  backEnd.answer('media:rtc-description', () => {
    throw Object.assign(new Error('command not found'), { id: 256 });
  });
  await expect(client.negotiate()).rejects.toThrow('unterstützt keine Video');
});

test('a picture is shown once the server says whose it is, and a failed session is reset once', async () => {
  vi.stubGlobal(
    'MediaStream',
    class {
      active = true;
      getVideoTracks = () => [];
    },
  );
  const client = await connectedClient();
  const videos: Omit<RemoteVideo, 'stream'>[] = [];
  const failures: unknown[] = [];
  client.onRemoteVideo(({ stream: _, ...about }) => videos.push(about));
  client.onTransportFailure((id) => failures.push(id));
  const negotiated = client.negotiate();
  await settled();
  described('answer');
  await negotiated;
  peer.events.onTrack(500, {} as never);
  expect(videos).toEqual([]);
  backEnd.emit('media:on-rtc-stream-assignment', { streamid: '500', sclid: '3', media: '3', connectionId: 'a' });
  backEnd.emit('media:on-rtc-stream-assignment', { streamid: '500', sclid: '4', media: '3', connectionId: 'b' });
  expect(videos).toEqual([{ clientId: 3, type: 1 }]);
  peer.events.onTooLarge(500, '5120 × 2880');
  expect([videos[1], client.videoOf(3, 1)!.stream]).toEqual([{ ...videos[0], tooLarge: '5120 × 2880' }, null]);
  peer.events.onTooLarge(500, '');
  expect(videos[2]).toEqual(videos[0]);
  Object.assign(client.videoOf(3, 1)!.stream!, { active: false });
  expect(client.videoOf(3, 1)).toBeUndefined();
  peer.events.onState('failed', 'no path');
  peer.events.onState('failed', 'no path');
  expect([failures, backEnd.sent('media:rtc-session-reset')]).toEqual([['a'], [{ connectionId: 'a', visit: 7 }]]);
  vi.unstubAllGlobals();
});
