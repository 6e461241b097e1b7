import { expect, test, vi } from 'vitest';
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
