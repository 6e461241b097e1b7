import { expect, test, vi } from 'vitest';
import { hideBackground } from './background';

vi.mock('./segmenter', () => ({ loadSegmenter: () => new Promise(() => {}) }));

test('a camera that ends before the first picture ends the waiting for it', async () => {
  vi.stubGlobal(
    'OffscreenCanvas',
    class {
      getContext = () => ({});
    },
  );
  const ended = { getReader: () => ({ read: async () => ({ done: true }) }) };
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
  vi.stubGlobal(
    'Worker',
    class extends EventTarget {
      postMessage = async (data: unknown) => {
        await import('./background-worker');
        self.postMessage = (data: unknown) => this.dispatchEvent(new MessageEvent('message', { data }));
        self.onmessage!(new MessageEvent('message', { data }));
      };
    },
  );
  const track = { clone: () => track, stop: vi.fn() };
  await expect(hideBackground({ getVideoTracks: () => [track] } as never)).rejects.toThrow();
  expect(track.stop).toHaveBeenCalled();
  vi.unstubAllGlobals();
});
