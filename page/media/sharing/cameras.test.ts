import { expect, test, vi } from 'vitest';
import { settled } from '../../testing/server';
import { cameraErrorText, openCamera } from './cameras';

test.each([
  ['OverconstrainedError', [], 'Es wurde keine Kamera gefunden.'],
  ['NotReadableError', ['videoinput'], 'Die Kamera wird gerade von einem anderen Programm benutzt.'],
  ['NotAllowedError', ['videoinput'], 'Der Zugriff auf die Kamera wurde verweigert.'],
])('%s with cameras %j is told as "%s"', async (name, kinds, text) => {
  vi.stubGlobal('navigator', {
    mediaDevices: {
      enumerateDevices: async () => kinds.map((kind) => ({ kind })),
      getUserMedia: () => Promise.reject(new DOMException('', name)),
    },
  });
  expect(cameraErrorText(await openCamera('', {}).catch((error) => error))).toBe(text);
  vi.unstubAllGlobals();
});

test('a camera that is pulled out ends', async () => {
  const cameras = [{ kind: 'videoinput', deviceId: 'only', label: 'Only' }];
  const track = Object.assign(new EventTarget(), {
    readyState: 'live',
    getSettings: () => ({ deviceId: 'only' }),
  });
  const mediaDevices = Object.assign(new EventTarget(), {
    enumerateDevices: async () => cameras,
    getUserMedia: async () => ({ getVideoTracks: () => [track] }),
  });
  vi.stubGlobal('navigator', { mediaDevices });
  await openCamera('', {});
  const ended = vi.fn();
  track.addEventListener('ended', ended);
  mediaDevices.dispatchEvent(new Event('devicechange'));
  await settled();
  expect(ended).not.toHaveBeenCalled();
  cameras.pop();
  vi.useFakeTimers();
  mediaDevices.dispatchEvent(new Event('devicechange'));
  await vi.advanceTimersByTimeAsync(2000);
  vi.useRealTimers();
  expect(ended).toHaveBeenCalled();
  vi.unstubAllGlobals();
});
