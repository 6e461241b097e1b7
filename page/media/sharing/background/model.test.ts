import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { withPictureNotes } from './model';

test('the model says how it wants its pictures', () => {
  const path = 'node_modules/@mediapipe/selfie_segmentation/selfie_segmentation.tflite';
  const { buffer, byteOffset, length } = readFileSync(path);
  const model = withPictureNotes(buffer.slice(byteOffset, byteOffset + length) as ArrayBuffer);
  const view = new DataView(model.buffer);
  const follow = (at: number) => at + view.getUint32(at, true);
  const field = (table: number, index: number) =>
    table + view.getUint16(table - view.getInt32(table, true) + 4 + 2 * index, true);
  const buffers = follow(field(follow(0), 4));
  const [metadata] = [follow(follow(field(follow(0), 6)) + 4)];
  const number = view.getUint32(field(metadata, 1), true);
  expect([view.getUint32(buffers, true), number]).toEqual([117, 116]);
  const notes = follow(field(follow(buffers + 4 + 4 * number), 0));
  expect(new TextDecoder().decode(model.subarray(notes + 8, notes + 12))).toBe('M001');
  // What was there before is still in its place: the first buffer is the old one.
  expect(follow(buffers + 4)).toBeGreaterThan(model.length - length);
});
