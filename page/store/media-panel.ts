// A store of its own: which page the media panel shows.
import { create } from 'zustand';
import type { OwnStreamViewers } from '../contract';

type Viewers = OwnStreamViewers['viewers'];

interface MediaPanel {
  /** Where the videos are docked. */
  slot: HTMLElement | null;
  /** The connection whose own broadcasts are shown. */
  own: string | null;
  /** By connection: whoever watches goes on while the user looks at another server. */
  viewers: Record<string, Viewers | undefined>;
  videoCount: number;
  watchCount: number;
  view: 'info' | 'video';
  watchTogetherOpenRequested: boolean;
  /** Decoration rests meanwhile: without a graphics card each of its frames would cost as much as a video's. */
  showsVideos: boolean;
  setSlot(slot: MediaPanel['slot']): void;
  setOwn(own: MediaPanel['own']): void;
  setViewers(connectionId: string, viewers: Viewers): void;
  setVideoCount(count: number): void;
  setWatchCount(count: number): void;
  setView(view: MediaPanel['view']): void;
  requestWatchTogether(): void;
  consumeWatchTogetherOpenRequest(): void;
}

export const useMediaPanel = create<MediaPanel>((set) => ({
  slot: null,
  own: null,
  viewers: {},
  videoCount: 0,
  watchCount: 0,
  view: 'info',
  watchTogetherOpenRequested: false,
  showsVideos: false,
  setSlot: (slot) => set({ slot }),
  setOwn: (own) => set((old) => ({ own, view: own && !old.own ? 'video' : old.view })),
  setViewers: (connectionId, viewers) => set((old) => ({ viewers: { ...old.viewers, [connectionId]: viewers } })),
  setVideoCount: (videoCount) =>
    set(({ view, watchCount }) => ({ videoCount, view: watchCount + videoCount > 0 ? view : 'info' })),
  setWatchCount: (watchCount) =>
    set(({ view, videoCount }) => ({ watchCount, view: watchCount + videoCount > 0 ? view : 'info' })),
  setView: (view) => set({ view }),
  requestWatchTogether: () => set({ watchTogetherOpenRequested: true }),
  consumeWatchTogetherOpenRequest: () => set({ watchTogetherOpenRequested: false }),
}));
