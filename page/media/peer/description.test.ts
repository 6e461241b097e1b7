import { expect, test } from 'vitest';
import { readDescription, writeDescription } from './description';

const OWN = { ufrag: 'abcd', password: 'secret-secret-secret-22', fingerprint: '0a'.repeat(32) };

test('descriptions offer what voice servers expect, and are read with whatever numbers the other side uses', () => {
  const section = (mid: string, kind: 'audio' | 'video', ssrc = 0) =>
    ({ mid, kind, ssrc, direction: ssrc ? 'sendrecv' : 'recvonly', refused: false }) as const;
  const text = writeDescription(
    {
      sections: [section('0', 'audio'), section('8', 'video', 77), section('1', 'audio', 5)],
      setup: 'actpass',
      version: 1,
    },
    OWN,
  );
  expect(text).toContain('m=audio 9 UDP/TLS/RTP/SAVPF 111 112\r\n');
  expect(text).toContain('m=video 9 UDP/TLS/RTP/SAVPF 120 126\r\n');
  expect(text).toContain('m=audio 9 UDP/TLS/RTP/SAVPF 112 111\r\n');
  expect(text).toContain('a=rtcp-fb:120 nack pli\r\n');
  expect(text).not.toContain('FID');

  const theirs = text.replaceAll('120', '96').replace('a=sendrecv', 'a=sendonly').replaceAll('\r\n', '\r\n\r\n');
  const { sections, ...transport } = readDescription(theirs);
  expect(transport).toMatchObject({ ...OWN, fingerprintType: 'sha-256', setup: 'actpass', feedbackExtension: 3 });
  expect(sections[1]).toMatchObject({ mid: '8', ssrc: 77, direction: 'sendonly', sent: 96 });
  expect(sections.map(({ sent }) => sent)).toEqual([112, 96, 112]);
  const withoutVp8 = readDescription(text.replaceAll('VP8', 'AV1'));
  expect(withoutVp8.sections[1].sent).toBe(126);
  expect(readDescription(text.replace('m=video 9', 'm=video 0')).sections[1]).toMatchObject({ refused: true });
  expect(() => readDescription('v=0')).toThrow();
});
