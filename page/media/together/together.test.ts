import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { ConnectionState, WatchTogetherMessage } from '../../contract';
import { mainStore, useMainStore } from '../../store';
import { here } from '../../store/access';
import { takeSnapshot } from '../../store/connection';
import { backEnd } from '../../testing/backEnd';
import { startConnected, tabs } from '../../testing/server';
import { videoIdOf } from './links';
import { afterPause, afterReport, followRooms, isJoinable, type Room, roomsAt } from './rooms';
import { attachPlayer, follow, hostVideo, report, runSession, useSession } from './session';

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
  expect(rooms.filter(isJoinable)).toEqual([]); // "v" is no video
  for (const host of [7, 8, 9]) rooms = afterReport(rooms, report(2, host, 9500, 'update-status'));
  expect(names(rooms)).toEqual(['n1()', '(n2)']); // whoever names many hosts follows one
});

const VIDEO = 'abcdefghi-_';
const A = { connectionId: 'a', visit: undefined };
const ME = { clientId: 1, clientUniqueId: 'uid-Me', clientName: 'Me' };
const ANN = { clientId: 2, clientUniqueId: 'uid-Ann', clientName: 'Ann' };

/** On the server "a". */
function says(person: typeof ANN, type: WatchTogetherMessage['type'], payload: WatchTogetherMessage['payload'] = {}) {
  const notice = { ...person, timestamp: Date.now(), connectionId: 'a', message: { type, payload } };
  backEnd.emit('media:on-watch-together', notice);
}
const annIs = (status: 'playing' | 'paused', time: number, more = {}) =>
  says(ANN, 'update-status', {
    videoUrl: `https://youtu.be/${VIDEO}`,
    status: { status, time },
    guestControl: true,
    ...more,
  });

/** What the others have heard: "paused 43" of a host, "asks paused 43" of a guest. */
const told = () =>
  (backEnd.sent('media:watch-together-send') as WatchTogetherMessage[]).flatMap(({ type, payload: { status } }) =>
    status ? `${type === 'control' ? 'asks ' : ''}${status.status} ${Math.round(status.time ?? 0)}` : type,
  );
const asked = () => told().filter((it) => it.startsWith('asks'));

describe('a session', () => {
  let end: () => void;
  let ends: (() => void)[];
  const userIsActive = (isActive: boolean) => Object.assign(navigator, { userActivation: { isActive } });
  beforeEach(async () => {
    await startConnected();
    backEnd.answer('media:watch-together-send', ME);
    vi.useFakeTimers();
    userIsActive(false);
    ends = [followRooms(), (end = runSession())];
  });
  afterEach(() => {
    ends.reverse().forEach((stop) => stop());
    vi.useRealTimers();
    useSession.setState({ ending: '' });
  });
  const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

  /** Speaks as the video service's player does, and answers what it was told to do. */
  function madeUpPlayer() {
    const frame = document.body.appendChild(document.createElement('iframe'));
    frame.src = 'http://player.test/embed';
    const orders: string[] = [];
    frame.contentWindow!.postMessage = (text: string) => {
      const { func, args = [] } = JSON.parse(text);
      if (func && func !== 'addEventListener') orders.push([func, ...args.slice(0, 1).map(Math.round)].join(' '));
    };
    ends.push(attachPlayer(frame), () => frame.remove());
    const send = (event: string, info?: object) => {
      const data = JSON.stringify({ event, info });
      window.dispatchEvent(new MessageEvent('message', { source: frame.contentWindow, data }));
    };
    send('onReady');
    const does = (playerState: number, currentTime?: number) => send('infoDelivery', { playerState, currentTime });
    return {
      orders: () => orders.splice(0),
      plays: (at?: number) => does(1, at),
      pauses: (at?: number) => does(2, at),
      loads: (at?: number) => does(3, at),
      isMuted: () => send('infoDelivery', { muted: true }),
      /** The web view tells of a click for five seconds. */
      click: () => {
        frame.focus();
        userIsActive(true);
        setTimeout(() => userIsActive(false), 5000);
      },
    };
  }

  test('a film is for those beside whom the window was opened, unless the user has left them', async () => {
    useSession.setState({ home: here() });
    takeSnapshot(tabs('b'));
    hostVideo(VIDEO);
    expect(useSession.getState().at).toEqual(A);
    takeSnapshot(tabs('b', ['b']));
    hostVideo(VIDEO);
    expect(useSession.getState().at).toMatchObject({ connectionId: 'b' });
    useSession.setState({ home: null });
  });

  test('whoever joins a paused film sees its picture, however long the player takes to begin', async () => {
    annIs('paused', 43);
    follow(roomsAt(here())[0]);
    const player = madeUpPlayer();
    expect(player.orders()).toEqual(['seekTo 43']);
    player.loads(43);
    await pass(6000);
    player.click(); // as somebody does who waits
    player.plays(43);
    expect(player.orders()).toEqual(['pauseVideo']);
    player.pauses(43);
    await pass(1000);
    expect(asked()).toEqual([]);
    expect(useSession.getState().status).toBe('paused');
  });

  test('only the own hand of a guest moves the film for others', async () => {
    annIs('playing', 20);
    follow(roomsAt(here())[0]);
    const player = madeUpPlayer();
    player.plays(20);
    await pass(9000);
    player.plays(29);
    player.loads(29);
    await pass(4000);
    player.plays(29); // it catches up, and nobody else notices
    annIs('playing', 33);
    await pass(1000);
    expect(player.orders()).toEqual(['seekTo 20', 'playVideo', 'seekTo 33']);
    player.pauses(34); // nobody did that
    expect(player.orders()).toEqual(['playVideo']);
    player.plays(34);
    expect(asked()).toEqual([]);

    player.click();
    player.pauses(34);
    expect(asked()).toEqual(['asks paused 34']);
    annIs('playing', 34); // sent before she heard of it
    expect(player.orders()).toEqual([]);
    annIs('paused', 34);
    await pass(6000);
    player.click();
    player.loads(34);
    await pass(8000); // the click is long forgotten
    player.plays(34);
    expect(asked()).toEqual(['asks paused 34', 'asks playing 34']);
    annIs('playing', 34);
    player.click();
    player.loads(80);
    player.plays(80);
    expect(asked().slice(2)).toEqual(['asks playing 80']);
    expect(player.orders()).toEqual([]);

    annIs('playing', 80, { guestControl: false });
    player.pauses(80);
    expect(player.orders()).toEqual(['playVideo']);
    expect(asked()).toHaveLength(3);
  });

  test('a player that loads for long after each jump aims ahead, and is with the others again', async () => {
    annIs('playing', 20);
    follow(roomsAt(here())[0]);
    const player = madeUpPlayer();
    player.loads(20);
    await pass(5000);
    player.orders();
    player.plays(20);
    expect(player.orders()).toEqual(['seekTo 30']);
    player.loads(30);
    await pass(5000);
    player.plays(30);
    annIs('playing', 30);
    await pass(20_000);
    expect(player.orders()).toEqual([]);
  });

  test('what the player was told to do is no click, also right after one', async () => {
    annIs('playing', 20);
    follow(roomsAt(here())[0]);
    const player = madeUpPlayer();
    player.plays(20);
    player.click();
    annIs('paused', 20);
    annIs('playing', 20);
    player.pauses(20);
    player.plays(20);
    annIs('playing', 90);
    player.plays(21); // hasn't heard it yet
    player.plays(90);
    expect(asked()).toEqual([]);
  });

  test('the film of a host stands with their picture, and guests may move it', async () => {
    hostVideo(VIDEO);
    const player = madeUpPlayer();
    player.plays(0);
    await pass(2000);
    player.loads(2);
    await pass(500);
    player.plays(2); // too short to matter
    await pass(500);
    player.loads(2);
    await pass(1600);
    player.plays(2);
    expect(told()).toEqual(['paused 0', 'playing 0', 'paused 2', 'playing 2']);

    const kim = { clientId: 3, clientUniqueId: 'uid-Kim', clientName: 'Kim' };
    const toMe = { followingId: 1, followingUniqueId: 'uid-Me' };
    const asks = () => says(kim, 'control', { ...toMe, status: { status: 'paused', time: 60 } });
    player.orders();
    asks(); // she doesn't follow
    expect(player.orders()).toEqual([]);
    says(kim, 'update-status', toMe);
    asks();
    expect(player.orders()).toEqual(['seekTo 60', 'pauseVideo']);
    await pass(250);
    expect(told().at(-1)).toBe('paused 60');
  });

  test('muted speakers silence the film, and what is muted in the player stays so', () => {
    const mute = (deafened: boolean) => useMainStore.setState({ voiceState: { ...mainStore().voiceState, deafened } });
    hostVideo(VIDEO);
    const player = madeUpPlayer();
    mute(true);
    mute(false);
    expect(player.orders()).toEqual(['mute', 'unMute']);
    player.isMuted();
    mute(true);
    mute(false);
    expect(player.orders()).toEqual([]);
  });

  test('a film stays with its server, and whoever watches reads what has ended it', async () => {
    const connections = (state: ConnectionState, visit?: number) =>
      takeSnapshot({
        ...tabs('b', ['b']),
        connections: [...tabs('b', ['b']).connections, ...tabs('a', ['a'], state, visit).connections],
      });
    const { getState } = useSession;
    annIs('playing', 20);
    follow(roomsAt(here())[0]);
    await mainStore().setActiveConnection('b');
    connections('reconnecting');
    expect(getState()).toMatchObject({ videoId: VIDEO, isConnectionLost: true });
    await pass(70_000);
    connections('connected');
    await pass(20_000);
    expect(getState()).toMatchObject({ videoId: VIDEO, isConnectionLost: false, isHostSilent: true });
    says({ ...ANN, clientId: 9 }, 'update-status', { videoUrl: `https://youtu.be/${VIDEO}` }); // she was away, too
    expect(getState()).toMatchObject({ host: { clientId: 9 }, isHostSilent: false });
    const sent = backEnd.sent('media:watch-together-send') as { connectionId: string }[];
    expect(sent.every(({ connectionId }) => connectionId === 'a')).toBe(true);

    says({ ...ANN, clientId: 9 }, 'player-closed');
    expect(getState()).toMatchObject({ videoId: null, ending: 'Ann hat das Video beendet.' });
    for (const [what, text] of [
      [() => pass(61_000), 'Das Video ist zu Ende: Von Ann kam seit einer Minute nichts mehr.'],
      [() => connections('connected', 2), 'Das Video ist mit der Verbindung zu seinem Server zu Ende gegangen.'],
    ] as const) {
      annIs('playing', 20);
      follow(roomsAt(A)[0], A);
      await what();
      expect(getState()).toMatchObject({ videoId: null, ending: text });
    }
  });

  test('a failed report is forgotten with the next one, and so is a goodbye that comes too late', async () => {
    backEnd.answer('media:watch-together-send', () => Promise.reject(new Error('flooding')));
    hostVideo(VIDEO);
    await pass(0);
    expect(useSession.getState().error).toBe('flooding');
    backEnd.answer('media:watch-together-send', ME);
    report();
    await pass(0);
    expect(useSession.getState().error).toBe('');
    backEnd.answer('media:watch-together-send', () => Promise.reject(new Error('not connected')));
    end();
    await pass(0);
    expect(useSession.getState().error).toBe('');
  });
});
