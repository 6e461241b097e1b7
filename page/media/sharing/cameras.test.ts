import { expect, test } from 'vitest';
import { cameraErrorText } from './cameras';

test.each([
  [
    new DOMException("Device '/dev/video0' is busy", 'NotReadableError'),
    'wird gerade von einem anderen Programm benutzt',
  ],
  [new DOMException('No picture comes.', 'NotReadableError'), 'konnte nicht gestartet werden'],
  [new DOMException('', 'NotAllowedError'), 'Der Zugriff auf die Kamera wurde verweigert.'],
  [new Error('Das Bild fehlt.'), 'Das Bild fehlt.'],
])('%s is told as "%s"', (error, text) => expect(cameraErrorText(error)).toContain(text));
