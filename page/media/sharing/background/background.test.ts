import { expect, test, vi } from 'vitest';
import { hideBackground } from './background';

vi.mock('../../peer/captures', () => ({ followPreview: () => () => {} }));

test('a camera that ends before the first picture ends the waiting for it, and nothing that begins later', async () => {
  const terminate = vi.fn();
  vi.stubGlobal(
    'Worker',
    class extends EventTarget {
      terminate = terminate;
      postMessage = () => {};
    },
  );
  const track = new EventTarget();
  const camera = { getVideoTracks: () => [track] } as never;
  vi.useFakeTimers();
  const hidden = expect(hideBackground(camera)).rejects.toThrow();
  track.dispatchEvent(new Event('ended'));
  await hidden;

  // Another one that can't begin leaves the worker to the one after it.
  vi.stubGlobal('createImageBitmap', () => Promise.reject(new Error('no picture')));
  await expect(hideBackground(camera, {} as never)).rejects.toThrow('no picture');
  void hideBackground(camera);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(terminate).not.toHaveBeenCalled();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});
