import { expect, test, vi } from 'vitest';
import { hideBackground } from './background';

vi.mock('./segmenter', () => ({ loadSegmenter: () => new Promise(() => {}) }));

test('a camera that ends before the first picture ends the waiting for it, and nothing that begins later', async () => {
  vi.stubGlobal(
    'OffscreenCanvas',
    class {
      getContext = () => ({});
    },
  );
  const ended = { getReader: () => ({ read: async (): Promise<unknown> => ({ done: true }) }) };
  vi.stubGlobal(
    'MediaStreamTrackProcessor',
    class {
      readable = ended;
    },
  );
  vi.stubGlobal(
    'VideoTrackGenerator',
    class {
      writable = { getWriter: () => ({ close: async () => {} }) };
    },
  );
  // The worker runs in this page.
  const terminate = vi.fn();
  vi.stubGlobal(
    'Worker',
    class extends EventTarget {
      terminate = terminate;
      postMessage = async (data: unknown) => {
        await import('./background-worker');
        self.postMessage = (data: unknown) => this.dispatchEvent(new MessageEvent('message', { data }));
        self.onmessage!(new MessageEvent('message', { data }));
      };
    },
  );
  const track = { clone: () => track, stop: vi.fn() };
  const camera = { getVideoTracks: () => [track] } as never;
  vi.useFakeTimers();
  await expect(hideBackground(camera)).rejects.toThrow();
  expect(track.stop).toHaveBeenCalled();

  // Another one that can't begin leaves the worker to the one after it.
  vi.stubGlobal('createImageBitmap', () => Promise.reject(new Error('no picture')));
  await expect(hideBackground(camera, {} as never)).rejects.toThrow('no picture');
  ended.getReader = () => ({ read: () => new Promise(() => {}) });
  void hideBackground(camera);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(terminate).not.toHaveBeenCalled();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});
