// Who shows a video to whom. There is no central list: everybody keeps one from what the others report.
import { create } from 'zustand';
import { orvaneOn } from '../../bridge';
import type { Visit, WatchTogetherNotify } from '../../contract';
import { useMainStore } from '../../store';
import { here, visitOf } from '../../store/access';
import { videoIdOf } from './links';

export interface Person {
  clientId: number;
  uniqueId: string;
  name: string;
  status: 'playing' | 'paused';
  /** The position in the video, in seconds, at `updated`. */
  time: number;
  updated: number;
}

/** Where a film is, or should be. */
export type Place = Pick<Person, 'status' | 'time' | 'updated'>;

/** Somebody who hosts a video. */
export interface Room extends Person {
  videoUrl: string;
  guestControl: boolean;
  followers: Person[];
}

/** Followers may be known before their host has said what is on, and a peer may say anything. */
export const isJoinable = ({ videoUrl }: Room) => videoIdOf(videoUrl) !== undefined;

const FORGET_MS = 10_000;
const PRUNE_MS = 2000;

type Identity = Pick<Person, 'clientId' | 'uniqueId'>;
export const isSame = (a: Identity, b: Identity) => a.clientId === b.clientId && a.uniqueId === b.uniqueId;

/** Where somebody is in the video by now: reports come seldom. */
export const timeOf = ({ time, status, updated }: Place, now: number) =>
  time + (status === 'playing' ? Math.max(0, now - updated) / 1000 : 0);

/** By visit: whoever watches goes on while the user looks at another server. */
export const useRooms = create<Record<string, Room[]>>(() => ({}));

const NO_ROOMS: Room[] = [];
const keyOf = ({ connectionId, visit }: Visit) => `${connectionId} ${visit}`;
export const roomsAt = (at: Visit): Room[] => useRooms.getState()[keyOf(at)] ?? NO_ROOMS;

/** Those of the server that is shown, unless another one is named. */
export function useRoomsAt(at?: Visit | null): Room[] {
  const shown = useMainStore(() => keyOf(here()));
  const key = at ? keyOf(at) : shown;
  return useRooms((rooms) => rooms[key] ?? NO_ROOMS);
}

/** A room that only its followers have told of goes with the last of them: somebody may name thousands of hosts. */
const withoutFollower = (rooms: Room[], person: Identity) =>
  rooms
    .map((room) =>
      room.followers.some((follower) => isSame(follower, person))
        ? { ...room, followers: room.followers.filter((follower) => !isSame(follower, person)) }
        : room,
    )
    .filter((room) => room.videoUrl || room.followers.length > 0);

function put<T extends Identity>(list: T[], entry: T): T[] {
  return list.some((old) => isSame(old, entry))
    ? list.map((old) => (isSame(old, entry) ? entry : old))
    : [...list, entry];
}

/** The list after somebody's report. */
export function afterReport(rooms: Room[], notice: WatchTogetherNotify): Room[] {
  const { message, clientId, clientUniqueId: uniqueId, clientName: name, timestamp: updated } = notice;
  if (message.type === 'control') return rooms;
  const { followingId = 0, followingUniqueId = '', status, videoUrl, guestControl = false } = message.payload;
  const person: Person = {
    clientId,
    uniqueId,
    name,
    status: status?.status ?? 'paused',
    time: status?.time ?? 0,
    updated,
  };
  const others = withoutFollower(rooms, person);
  if (message.type === 'player-closed') return others.filter((room) => !isSame(room, person));
  const old = rooms.find((room) => isSame(room, person));
  if (followingId === 0) {
    const { followers = [] } = old ?? {};
    return put(others, { ...person, videoUrl: videoUrl ?? old?.videoUrl ?? '', guestControl, followers });
  }
  const host = { clientId: followingId, uniqueId: followingUniqueId };
  const room = rooms.find((known) => isSame(known, host)) ?? {
    ...host,
    name: '',
    status: 'paused' as const,
    time: 0,
    updated,
    videoUrl: '',
    guestControl: false,
    followers: [],
  };
  const hosts = others.filter((known) => !isSame(known, person));
  return put(hosts, { ...room, followers: put(room.followers, person) });
}

/** Whoever hasn't reported for ten seconds is gone. The same list when nobody is. */
export function afterPause(rooms: Room[], now: number): Room[] {
  const isHere = ({ updated }: Person) => now - updated < FORGET_MS;
  if (rooms.every((room) => isHere(room) && room.followers.every(isHere))) return rooms;
  return rooms.filter(isHere).map((room) => ({ ...room, followers: room.followers.filter(isHere) }));
}

function setRooms(key: string, rooms: Room[]): void {
  const { [key]: old = NO_ROOMS, ...others } = useRooms.getState();
  if (rooms !== old) useRooms.setState(rooms.length > 0 ? { ...others, [key]: rooms } : others, true);
}

export function takeReport(at: Visit, notice: WatchTogetherNotify): void {
  setRooms(keyOf(at), afterReport(roomsAt(at), notice));
}

/** On all servers, until the result is called. */
export function followRooms(): () => void {
  let timer: ReturnType<typeof setInterval> | undefined;
  const prune = () => {
    for (const [key, rooms] of Object.entries(useRooms.getState())) setRooms(key, afterPause(rooms, Date.now()));
    if (Object.keys(useRooms.getState()).length > 0) return;
    clearInterval(timer);
    timer = undefined;
  };
  const stopped = useRooms.subscribe(() => (timer ??= setInterval(prune, PRUNE_MS)));
  const stop = orvaneOn('media:on-watch-together', (notice) => takeReport(visitOf(notice.connectionId), notice));
  return () => {
    stop();
    stopped();
    clearInterval(timer);
    useRooms.setState({}, true);
  };
}
