import { expect, test } from 'vitest';
import { findPerson } from './person-mask';

test('the person in the middle wins over a larger picture on the wall', () => {
  const [width, height] = [96, 54];
  const confidence = new Float32Array(width * height);
  const fill = (left: number, top: number, w: number, h: number) => {
    for (let y = top; y < top + h; y++) confidence.fill(0.9, y * width + left, y * width + left + w);
  };
  fill(0, 0, 24, 30); // 720 pixels in the corner
  fill(38, 18, 20, 34); // 680 in front of the camera
  const person = findPerson({ confidence, width, height });
  expect([person[5 * width + 5], person[30 * width + 48], person[10 * width + 90]]).toEqual([0, 1, 0]);
});
