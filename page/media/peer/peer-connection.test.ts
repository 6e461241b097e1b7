import { afterEach, expect, test, vi } from 'vitest';
import type { ChannelVideoBroadcast } from '../../contract';
import { setLocale } from '../../i18n';
import { backEnd } from '../../testing/backEnd';
import { startConnected } from '../../testing/server';
import type { Broadcaster } from '../watching/broadcasts';
import { followWatching, useWatching, watch, watchAllOf } from '../watching/watching';
import { PeerConnection } from './peer-connection';
import type { FromWorker } from './worker-messages';

const workers: { take(message: FromWorker): void; close(): void }[] = [];
vi.mock('./workers', () => ({
  startWorker: (_address: string, _first: object, take: (message: FromWorker) => void) => {
    const worker = { take, close: vi.fn(), post: () => {}, order: () => {} };
    workers.push(worker);
    return worker;
  },
}));
afterEach(() => vi.useRealTimers());

test('a connection that never gets ready is given up, and what was watched is joined by a new one', async () => {
  await startConnected();
  backEnd.answer('media:open-road', { address: 'ws://127.0.0.1:1/x', localAddress: '' });
  const end = followWatching();
  vi.useFakeTimers();
  void watch({ broadcastId: 5, type: 1, clientId: 2 } as ChannelVideoBroadcast);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(workers).toHaveLength(2);
  expect(workers[0].close).toHaveBeenCalled();
  workers[1].take({ own: { ufrag: 'abcd', password: 'secret', fingerprint: '0a' } });
  await vi.advanceTimersByTimeAsync(1);
  expect(backEnd.sent('media:rtc-description')).toMatchObject([{ mode: 'offer', connectionId: 'a' }]);

  // The same again soon after is told.
  workers[1].take({ state: 'failed', why: 'no path' });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(useWatching.getState()).toMatchObject({ watched: {}, error: expect.stringContaining('kein Bild') });
  end();
});

test("what is wrong with a server's description is told in the user's language", async () => {
  await startConnected();
  setLocale('en');
  backEnd.answer('media:open-road', { address: 'ws://127.0.0.1:1/x', localAddress: '' });
  const before = workers.length;
  void watchAllOf({ screen: { broadcastId: 5, type: 1, clientId: 2 } } as Broadcaster);
  await vi.waitUntil(() => workers.length > before);
  workers.at(-1)!.take({ own: { ufrag: 'abcd', password: 'secret', fingerprint: '0a' } });
  await vi.waitUntil(() => backEnd.sent('media:rtc-description').length > 0);
  backEnd.emit('media:on-rtc-description', { mode: 'answer', sdp: 'v=0', connectionId: 'a' });
  await vi.waitUntil(() => useWatching.getState().error);
  expect(useWatching.getState().error).toBe(
    "The server's description of the video could not be used: it is incomplete",
  );
  setLocale('de');
});

test('offers that go on adding sections are refused, and so is one too long to be read', async () => {
  await startConnected();
  backEnd.answer('media:open-road', { address: 'ws://127.0.0.1:1/x', localAddress: '' });
  const ignore = () => {};
  const onState = vi.fn();
  const events = {
    ...{ onCandidate: ignore, onTrack: ignore, onTooLarge: ignore, onSound: ignore, onProgramSoundLost: ignore },
    onState,
  };
  const peer = new PeerConnection(events, {});
  await vi.waitUntil(() => workers.length === 4);
  workers[3].take({ own: { ufrag: 'abcd', password: 'secret', fingerprint: '0a' } });
  await peer.ready;
  const offer = (name: string) => {
    const section = (index: number) =>
      `m=video 9 UDP/TLS/RTP/SAVPF 120\na=mid:${name}${index}\na=rtpmap:120 VP8/90000\n`;
    const sections = Array.from({ length: 90 }, (_, index) => section(index)).join('');
    return `v=0\na=ice-ufrag:a\na=ice-pwd:b\na=fingerprint:sha-256 AA\n${sections}`;
  };
  for (const name of ['a', 'b', 'a']) {
    peer.offer();
    peer.answer(offer(name));
    expect(peer.signalingState).toBe('stable'); // the own offer has given way
  }
  expect(onState).not.toHaveBeenCalled();
  expect(() => peer.answer(offer('c'))).toThrow('zu lang');
  expect(onState).toHaveBeenCalledWith('failed', '270 sections'); // whoever watches begins anew
  expect(() => peer.answer(offer('a') + 'a=x\n'.repeat(100_000))).toThrow('zu lang');
  expect(peer.transceivers).toHaveLength(180);
});
