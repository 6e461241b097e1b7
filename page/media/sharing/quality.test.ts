import { expect, test } from 'vitest';
import { combinedRequest, divide, effectivePreset, limitOf, qualityOf } from './quality';

test('quality keeps to the limit, and screen and camera share it', () => {
  expect([limitOf(null), limitOf(-1), limitOf(900)]).toEqual([2500, Infinity, 900]);
  expect(effectivePreset('standard', 1000)).toBe('smooth');
  expect(qualityOf('smooth', 1000)).toMatchObject({ height: 720, frameRate: 60, target: 1000 });
  expect(qualityOf('smooth', Infinity)).toMatchObject({ height: 1080, target: 6000 });
  expect(combinedRequest(4_000_000, 2500)).toBe(2_500_000);
  expect(divide(2_500_000)).toEqual({ camera: 600_000, screen: 1_900_000 });
  expect(divide(900_000)).toEqual({ camera: 300_000, screen: 600_000 });
});
