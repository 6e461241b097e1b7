import { expect, test } from 'vitest';
import { halved } from './pictures';

test('a picture that is halved keeps its places and colours', () => {
  // 6x4 with padded rows: it gets brighter to the right.
  const luma = Array.from({ length: 4 }, () => [10, 10, 20, 20, 30, 30, 0, 0]).flat();
  const source = Uint8Array.from([...luma, 1, 3, 9, 0, 5, 7, 9, 0, 8, 8, 9, 0, 8, 8, 9, 0]);
  const layout = [
    { offset: 0, stride: 8 },
    { offset: 32, stride: 4 },
    { offset: 40, stride: 4 },
  ];
  const { pixels, ...size } = halved(source, layout, 6, 4);
  expect(size).toEqual({ codedWidth: 2, codedHeight: 2 });
  expect([...pixels]).toEqual([10, 20, 10, 20, 4, 8]);
});
