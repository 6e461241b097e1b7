import { expect, test, vi } from 'vitest';
import { hideBackground } from './background';

test('who looks for the person stays for the next camera, gets one picture at a time, and goes when none needs it', async () => {
  const terminate = vi.fn();
  const asked: { id: number }[] = [];
  let worker!: EventTarget;
  vi.stubGlobal('ImageData', class {});
  vi.stubGlobal(
    'Worker',
    class extends EventTarget {
      terminate = terminate;
      postMessage = (message: { id: number }) => void asked.push(message);
      constructor() {
        super();
        worker = this;
      }
    },
  );
  vi.useFakeTimers();
  const bare = { width: 2, height: 2, pixels: new Uint8ClampedArray(16) };
  const camera = () => {
    const ended = new AbortController();
    const [cover, lay] = [hideBackground(), vi.fn()];
    return { lay, shows: () => cover(bare, lay, ended.signal), end: () => ended.abort() };
  };
  const [first, second] = [camera(), camera()];
  first.shows();
  first.shows();
  expect(asked).toHaveLength(1);
  worker.dispatchEvent(new MessageEvent('message', { data: { id: asked[0].id, person: bare } }));
  first.shows();
  expect([asked.length, first.lay.mock.calls.length]).toEqual([2, 1]);
  first.end();
  second.shows();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(terminate).not.toHaveBeenCalled();
  second.end();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(terminate).toHaveBeenCalledOnce();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});
