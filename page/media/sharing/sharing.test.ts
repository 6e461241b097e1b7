import { beforeEach, expect, test, vi } from 'vitest';
import { t } from '../../i18n';
import { backEnd } from '../../testing/backEnd';
import { takeSnapshot } from '../../store/connection';
import { lateAnswer, settled, startConnected, tabs } from '../../testing/server';
import type { Share } from './capturing';
import { followSharing, shareSound, start, stop } from './sharing';
import { choose, useSharing } from './state';

const made = vi.hoisted(() => ({
  fail: (_: string | null) => {},
  negotiate: (): Promise<unknown> => Promise.resolve(),
  captures: [] as ReturnType<typeof capture>[],
  chosen: async () => {},
  send: async (_slot: string, _capture: string) => {},
  hasSound: false,
  soundIsTaken: true,
  sound: 0,
  loseSound: () => {},
}));
let count = 0;
const capture = () => ({ name: `${++count}`, end: vi.fn(), onGone: () => {} });
vi.mock('../rtc-client', () => ({
  rtc: {
    localTrackCount: 0,
    remoteWatchCount: 0,
    ssrcOf: () => 7,
    isTaken: () => true,
    programSoundSsrc: () => (made.soundIsTaken ? made.sound : 0),
    sendProgramSound: async () => {
      made.sound = made.hasSound ? 9 : 0;
      return made.hasSound;
    },
    stopProgramSound: () => void (made.sound = 0),
    onProgramSoundLost: (listener: () => void) => {
      made.loseSound = listener;
      return () => {};
    },
    setVideo: (slot: string, name: string) => made.send(slot, name),
    clearVideo: () => {},
    limit: () => {},
    negotiate: () => made.negotiate(),
    releaseIfIdle: () => {},
    forceReset: () => {},
    onTransportFailure: (listener: typeof made.fail) => {
      made.fail = listener;
      return () => {};
    },
  },
}));
vi.mock('../peer/captures', () => ({
  capture: async () => {
    await made.chosen();
    made.captures.push(capture());
    return made.captures.at(-1);
  },
}));

const camera = (own = capture()) => {
  const share: Share = { capture: own, frameRate: 30, targetBps: 1, requestedBps: 0, grantedBps: 0 };
  return { slot: 'camera', share } as const;
};
const status = () => useSharing.getState().status;

beforeEach(async () => {
  await startConnected();
  backEnd.answer('media:get-video-permissions', { screen: true, camera: true });
  return followSharing();
});

test('a camera that is starting goes on when the screen is stopped', async () => {
  await start({ slot: 'screen', way: 'picker', preset: 'standard', withSound: false });
  const rights = lateAnswer();
  backEnd.answer('media:get-video-permissions', rights.ask);
  const started = start(camera());
  await settled();
  const stopped = stop('screen');
  rights.give(null);
  await Promise.all([started, stopped]);
  expect(status()).toEqual({ screen: 'idle', camera: 'sharing' });
  expect(backEnd.sent('media:start-camera')).toMatchObject([{ connectionId: 'a' }]);
});

test('a camera that goes while its broadcast begins ends it, with a word', async () => {
  const own = capture();
  const started = start(camera(own));
  own.onGone();
  await started;
  expect([status().camera, useSharing.getState().message]).toEqual(['idle', t('screenShare.error.cameraEnded')]);
  expect(own.end).toHaveBeenCalled();
});

test('a start that loses its path is published again, with the same capture', async () => {
  const own = capture();
  made.negotiate = () => {
    made.negotiate = async () => {};
    made.fail('a');
    return Promise.reject(new Error('released'));
  };
  await start(camera(own));
  await settled();
  expect(status().camera).toBe('sharing');
  expect(own.end).not.toHaveBeenCalled();
});

test('another source that cannot be sent leaves the shared one as it is', async () => {
  made.captures = [];
  await start({ slot: 'screen', way: 'picker', preset: 'standard', withSound: false });
  const sent: unknown[] = [];
  made.send = async (_, name) => {
    if (sent.push(name) === 1) throw new Error('no path');
  };
  await start({ slot: 'screen', way: 'picker', preset: 'smooth', withSound: false });
  const [shared, refused] = made.captures;
  expect(useSharing.getState()).toMatchObject({ message: 'no path', isSwitching: false, captures: { screen: shared } });
  expect([shared, refused].map(({ end }) => end.mock.calls.length)).toEqual([0, 1]);
  expect(sent).toEqual([refused.name, shared.name]);
});

test('a shared screen goes on without its sound, and gets it when there is one', async () => {
  const told = () => backEnd.sent('media:start-screen-share').map((it) => (it as { audioSsrc?: number }).audioSsrc);
  const shown = () => [status().screen, useSharing.getState().hasSound, useSharing.getState().message !== ''];
  made.send = async () => {};
  await start({ slot: 'screen', way: 'picker', preset: 'standard', withSound: true });
  expect([shown(), told()]).toEqual([['sharing', false, true], [undefined]]);

  made.hasSound = true;
  await shareSound(true);
  await shareSound(false);
  expect([shown(), told()]).toEqual([
    ['sharing', false, false],
    [undefined, 9, undefined],
  ]);

  await shareSound(true);
  made.loseSound();
  await shareSound(false);
  expect([shown(), told().slice(3)]).toEqual([
    ['sharing', false, true],
    [9, undefined],
  ]);
});

test('what is chosen for one channel is not shown in another one, nor does it hold up what is shared', async () => {
  const isIn = (channel: number) => {
    const { connections, ...rest } = tabs('a');
    takeSnapshot({ ...rest, connections: connections.map((tab) => ({ ...tab, channel })) });
  };
  const told = t('screenShare.ended.moved');
  const shown = () => [status().screen, useSharing.getState().picker, useSharing.getState().message.startsWith(told)];
  const screen = { slot: 'screen', way: 'picker', preset: 'standard', withSound: false } as const;
  const choice = lateAnswer();
  made.chosen = choice.ask;
  isIn(1);
  choose('screen', false);
  isIn(2);
  expect(shown()).toEqual(['idle', null, true]);

  choose('screen', false);
  const started = start(screen);
  await settled();
  isIn(1);
  expect(shown()).toEqual(['idle', null, true]);
  choice.give(null);
  await started;
  expect([shown(), backEnd.sent('media:start-screen-share')]).toEqual([['idle', null, true], []]);

  await start(screen);
  const shared = useSharing.getState().captures.screen;
  const other = lateAnswer();
  made.chosen = other.ask;
  const changed = start(screen);
  await settled();
  isIn(2);
  other.give(null);
  await changed;
  expect([shown(), useSharing.getState().captures.screen]).toEqual([['sharing', null, true], shared]);
  expect(useSharing.getState()).toMatchObject({ message: expect.stringContaining('Vault'), offersEnd: true });
  made.chosen = async () => {};
});

test('what is shared on another server goes on until there is something to show here', async () => {
  await start(camera());
  takeSnapshot(tabs('b'));
  made.chosen = () => Promise.reject(new DOMException('', 'AbortError'));
  const screen = { slot: 'screen', way: 'picker', preset: 'standard', withSound: false } as const;
  await start(screen);
  const cameraStops = () =>
    backEnd.sent('media:stop-stream').filter((it) => (it as { mode: string }).mode === 'camera');
  expect([status(), cameraStops()]).toEqual([{ screen: 'idle', camera: 'sharing' }, []]);
  expect(useSharing.getState().owner).toMatchObject({ connectionId: 'a' });

  made.chosen = async () => {};
  await start(screen);
  expect(status()).toEqual({ screen: 'sharing', camera: 'idle' });
  expect(cameraStops()).toMatchObject([{ connectionId: 'a' }]);
  expect(backEnd.sent('media:start-screen-share')).toMatchObject([{ connectionId: 'b' }]);
});

test('what ends with its connection says so, unless the user has left', async () => {
  for (const [after, message] of [
    [tabs('a', ['a'], 'reconnecting'), 'Kamera: Die Übertragung endete mit der Verbindung zum Server.'],
    [tabs('b', ['b']), ''],
  ] as const) {
    takeSnapshot(tabs('a'));
    await start(camera());
    expect(status().camera).toBe('sharing');
    takeSnapshot(after);
    expect([status().camera, useSharing.getState().message]).toEqual(['idle', message]);
  }
});
