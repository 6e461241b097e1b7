import { expect, test, vi } from 'vitest';
import type { ChannelVideoBroadcast } from '../../contract';
import { useMediaPanel } from '../../store/media-panel';
import { useMainStore } from '../../store';
import { backEnd } from '../../testing/backEnd';
import { homeTree, startConnected } from '../../testing/server';
import { useSharing } from '../sharing/state';
import { keyOf, personKey, useBroadcasts } from './broadcasts';
import { followWatching, leave, useWatching, watch } from './watching';

test('cameras are watched by themselves once there is a dock for them', async () => {
  await startConnected();
  const camera = { broadcastId: 5, type: 0, clientId: 2 } as ChannelVideoBroadcast;
  useBroadcasts.setState({ list: [camera] });
  const end = followWatching();
  const count = () => Object.keys(useWatching.getState().watched).length;
  expect(count()).toBe(0);
  useMediaPanel.getState().setSlot({} as HTMLElement);
  expect(count()).toBe(1);
  const others = [3, 4, 5].map((clientId) => ({ ...camera, clientId }));
  useBroadcasts.setState({ list: [camera, ...others] });
  expect(count()).toBe(1); // many questions at a time end in a ban

  // The user goes to another channel, and comes back.
  vi.useFakeTimers();
  useBroadcasts.setState({ list: [] });
  await vi.advanceTimersByTimeAsync(1300);
  expect(count()).toBe(0);
  useBroadcasts.setState({ list: [camera] });
  expect(count()).toBe(1);
  leave(keyOf(camera));
  useBroadcasts.setState({ list: [camera] });
  expect(count()).toBe(0);
  vi.useRealTimers();
  end();
});

test('the own camera is not watched, though the list of cameras comes before the tree', async () => {
  await startConnected();
  useMainStore.setState({ tree: [] });
  useMediaPanel.getState().setSlot({} as HTMLElement);
  const list = [1, 2].map((clientId) => ({ broadcastId: clientId, type: 0, clientId }) as ChannelVideoBroadcast);
  useBroadcasts.setState({ list });
  const end = followWatching();
  expect(useWatching.getState().watched).toEqual({});
  useMainStore.setState({ tree: homeTree() });
  expect(Object.keys(useWatching.getState().watched)).toEqual([keyOf(list[1])]);
  end();
});

test('a watched screen that its line has ended shows anew by itself, one that its viewer has left does not', async () => {
  await startConnected();
  backEnd.answer('media:open-road', () => new Promise(() => {}));
  const screen = { broadcastId: 5, type: 1, clientId: 2 } as ChannelVideoBroadcast;
  const shown = () => Object.values(useWatching.getState().watched).map(({ broadcast }) => broadcast.broadcastId);
  useBroadcasts.setState({ list: [screen] });
  const end = followWatching();
  void watch(screen).catch(() => {});
  vi.useFakeTimers();
  useBroadcasts.setState({ list: [] });
  useBroadcasts.setState({ list: [{ ...screen, broadcastId: 6 }] });
  await vi.advanceTimersByTimeAsync(1300);
  expect(shown()).toEqual([6]);
  leave(keyOf({ ...screen, broadcastId: 6 }));
  useBroadcasts.setState({ list: [] });
  useBroadcasts.setState({ list: [{ ...screen, broadcastId: 7 }] });
  expect(shown()).toEqual([]);
  vi.useRealTimers();
  end();
});

test('while a broadcast is about to begin, nothing is watched on another server, which would get its pictures', async () => {
  await startConnected();
  useSharing.setState({ owner: { connectionId: 'b', visit: 1 } });
  const screen = { broadcastId: 5, type: 1, clientId: 2 } as ChannelVideoBroadcast;
  await expect(watch(screen)).rejects.toThrow('anderen Server');
  expect(useWatching.getState().watched).toEqual({});
  useSharing.setState({ owner: null });
});

test('what went wrong is forgotten with the connection that it was about', () => {
  const end = followWatching();
  useWatching.setState({ error: 'no picture' });
  end();
  expect(useWatching.getState().error).toBe('');
});

test("the sound of somebody's screen is muted only while it is watched, but stays as loud as it was set", async () => {
  await startConnected();
  const screen = { broadcastId: 5, type: 1, clientId: 2 } as ChannelVideoBroadcast;
  void watch(screen);
  const volumes = { [personKey(2)]: 0.5 };
  useWatching.setState({ muted: { 2: true, 3: true }, volumes });
  leave(keyOf(screen));
  expect(useWatching.getState()).toMatchObject({ muted: { 2: false, 3: true }, volumes });
  useMainStore.setState({ tree: homeTree() });
  expect(volumes).toHaveProperty(personKey(2));
});

test('the page of videos stays in front while there is a room to join', () => {
  const { setVideoCount, setWatchCount, setView } = useMediaPanel.getState();
  setVideoCount(1);
  setWatchCount(1);
  setView('video');
  setVideoCount(0);
  expect(useMediaPanel.getState().view).toBe('video');
  setWatchCount(0);
  expect(useMediaPanel.getState().view).toBe('info');
});
