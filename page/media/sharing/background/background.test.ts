import { expect, test, vi } from 'vitest';
import { t } from '../../../i18n';
import { useSharing } from '../state';
import { hideBackground } from './background';

test('who looks for the person gets one picture at a time, and goes with the camera', () => {
  const worker = { postMessage: vi.fn(), terminate: vi.fn(), onmessage: (_: { data: unknown }) => {} };
  vi.stubGlobal('Worker', function () {
    return worker;
  });
  vi.stubGlobal('ImageData', class {});
  const bare = { width: 2, height: 2, pixels: new Uint8ClampedArray(16) };
  const ended = new AbortController();
  const [cover, lay] = [hideBackground(), vi.fn()];
  const show = () => cover(bare, lay, ended.signal);
  show();
  show();
  expect(worker.postMessage).toHaveBeenCalledOnce();
  worker.onmessage({ data: bare });
  worker.onmessage({ data: 'next' });
  show();
  expect([worker.postMessage, lay].map(({ mock }) => mock.calls.length)).toEqual([2, 1]);
  for (let look = 0; look < 5; look++) worker.onmessage({ data: 'late' });
  expect(lay).toHaveBeenCalledOnce();
  expect(useSharing.getState().message).toBe(t('screenShare.allHidden'));
  worker.onmessage({ data: bare });
  expect(useSharing.getState().message).toBe('');
  ended.abort();
  expect(worker.terminate).toHaveBeenCalledOnce();
  vi.unstubAllGlobals();
});
