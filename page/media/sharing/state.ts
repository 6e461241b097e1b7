// What the own broadcasts look like to the views. Small, since the toolbar reads it before anything is shared.
import { create } from 'zustand';
import { orvaneInvoke } from '../../bridge';
import type { Answer, Visit } from '../../contract';
import { get, here } from '../../store/access';
import type { Capture } from '../peer/captures';
import type { VideoSlot } from '../slots';

type ShareStatus = 'idle' | 'starting' | 'sharing' | 'error';

/** For whom something is chosen: for those in that channel, during that visit. */
export interface Audience {
  at: Visit;
  channel?: number;
}

type VideoRights = Answer<'media:get-video-permissions'>;

interface SharingState {
  status: Record<VideoSlot, ShareStatus>;
  captures: Partial<Record<VideoSlot, Capture>>;
  /** The shared screen comes with what other programs play. */
  hasSound: boolean;
  /** The server on which the own channel sees the broadcasts. */
  owner: Visit | null;
  isSwitching: boolean;
  message: string;
  /** What the message is about; nothing for both. */
  about?: VideoSlot;
  /** The message says that something goes on, and can end it. */
  offersEnd?: boolean;
  rights: VideoRights;
  /** What the user is choosing a source for; `replacing` the one that is shared. */
  picker: (Audience & { slot: VideoSlot; replacing: boolean }) | null;
}

export const NO_RIGHTS_KNOWN: VideoRights = { screen: true, camera: true, maxKbps: null };

export const useSharing = create<SharingState>(() => ({
  status: { screen: 'idle', camera: 'idle' },
  captures: {},
  hasSound: false,
  owner: null,
  isSwitching: false,
  message: '',
  rights: NO_RIGHTS_KNOWN,
  picker: null,
}));

export const isShared = (slot: VideoSlot) => useSharing.getState().status[slot] === 'sharing';

export function setStatus(slot: VideoSlot, status: ShareStatus): void {
  useSharing.setState((old) => ({ status: { ...old.status, [slot]: status } }));
}

export function fetchRights(at: Visit): Promise<VideoRights | null> {
  return orvaneInvoke('media:get-video-permissions', at).catch(() => null);
}

/** Nothing once the visit is over. */
export const tabOf = ({ connectionId, visit }: Visit) =>
  get().connections.find((tab) => tab.id === connectionId && tab.visit === visit);

export function audienceHere(): Audience {
  const at = here();
  return { at, channel: tabOf(at)?.channel };
}

/** Whether the user is still with them. */
export const isWith = ({ at, channel }: Audience) => (tabOf(at)?.channel || channel) === channel;

/** What went wrong there before no longer matters. */
export function forgive(slot: VideoSlot): void {
  if ((useSharing.getState().about ?? slot) === slot) complain('');
}

export const complain = (message: string, about?: VideoSlot, offersEnd = false) =>
  useSharing.setState({ message, about, offersEnd });

export function choose(slot: VideoSlot, replacing: boolean): void {
  forgive(slot);
  useSharing.setState({ picker: { slot, replacing, ...audienceHere() } });
}

export const closePicker = () => useSharing.setState({ picker: null });
