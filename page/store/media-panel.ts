// A store of its own: which page the media panel shows.
import { create } from 'zustand';
import { combine } from 'zustand/middleware';
import type { OwnStreamViewers } from '../contract';

type Viewers = OwnStreamViewers['viewers'];

const NOTHING = {
  /** Where the videos are docked. */
  slot: null as HTMLElement | null,
  /** The connection whose own broadcasts are shown. */
  own: null as string | null,
  /** By connection: whoever watches goes on while the user looks at another server. */
  viewers: {} as Record<string, Viewers | undefined>,
  videoCount: 0,
  watchCount: 0,
  view: 'info' as 'info' | 'video',
  watchTogetherOpenRequested: false,
  /** Decoration rests meanwhile: without a graphics card each of its frames would cost as much as a video's. */
  showsVideos: false,
};

export const useMediaPanel = create(
  combine(NOTHING, (set) => ({
    setSlot: (slot: HTMLElement | null) => set({ slot }),
    setOwn: (own: string | null) => set((old) => ({ own, view: own && !old.own ? 'video' : old.view })),
    setViewers: (connectionId: string, viewers: Viewers) =>
      set((old) => ({ viewers: { ...old.viewers, [connectionId]: viewers } })),
    setVideoCount: (videoCount: number) =>
      set(({ view, watchCount }) => ({ videoCount, view: watchCount + videoCount > 0 ? view : 'info' })),
    setWatchCount: (watchCount: number) =>
      set(({ view, videoCount }) => ({ watchCount, view: watchCount + videoCount > 0 ? view : 'info' })),
    setView: (view: 'info' | 'video') => set({ view }),
    requestWatchTogether: () => set({ watchTogetherOpenRequested: true }),
    consumeWatchTogetherOpenRequest: () => set({ watchTogetherOpenRequested: false }),
  })),
);
