// Blurring by hand: this web view's canvases ignore filters.

/** Three runs of averages come close to a soft blur. `channels` values belong together, `width` such groups in a row. */
export function blur(values: Uint8ClampedArray, width: number, height: number, channels: number, radius: number): void {
  const reach = Math.max(1, Math.round(radius));
  const line = new Float32Array(Math.max(width, height) + 2 * reach + 1);
  for (let run = 0; run < 3; run++) {
    for (let channel = 0; channel < channels; channel++) {
      for (let y = 0; y < height; y++) {
        smoothen(values, y * width * channels + channel, channels, width, reach, line);
      }
      for (let x = 0; x < width; x++) smoothen(values, x * channels + channel, width * channels, height, reach, line);
    }
  }
}

/** `count` values, `step` apart. Beyond the ends the outermost value goes on. */
function smoothen(
  values: Uint8ClampedArray,
  start: number,
  step: number,
  count: number,
  reach: number,
  line: Float32Array,
): void {
  const last = start + (count - 1) * step;
  for (let i = 0; i < count + 2 * reach + 1; i++) {
    line[i] = values[Math.min(last, Math.max(start, start + (i - reach) * step))];
  }
  const size = 2 * reach + 1;
  let sum = 0;
  for (let i = 0; i < size; i++) sum += line[i];
  for (let i = 0, at = start; i < count; i++, at += step) {
    values[at] = sum / size;
    sum += line[i + size] - line[i];
  }
}
