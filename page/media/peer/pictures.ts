// Pictures in the forms that the web view and the encoder want.

/** VP8 is always BT.601; the web view takes every large picture for BT.709, whatever its decoder is told. */
export const COLOURS: VideoColorSpaceInit = {
  matrix: 'smpte170m',
  primaries: 'bt709',
  transfer: 'iec61966-2-1',
  fullRange: false,
};

export const HEAD_SIZE = 24;

/** What stands in front of every frame on the socket, little-endian (src/video/frame.hpp). */
export function readHead(data: ArrayBuffer) {
  const view = new DataView(data);
  return {
    ssrc: view.getUint32(0, true),
    width: view.getUint16(4, true),
    height: view.getUint16(6, true),
    payloadType: view.getUint8(8),
    key: view.getUint8(9) === 1,
    descriptionSize: view.getUint16(10, true),
    timestamp: view.getFloat64(16, true),
  };
}

interface Pixels {
  /** Four bytes each. */
  source: Uint32Array;
  stride: number;
  /** 16 for BGRA, 0 for RGBA. */
  redShift: number;
}

/** To I420, BT.601. Width and height are even. */
export function toI420(pixels: Pixels, out: Uint8Array, width: number, height: number): void {
  for (let y = 0; y < height; y += 2) convertTwoRows(pixels, out, width, height, y);
}

// A function of its own, so that it is soon compiled well.
function convertTwoRows(
  { source, stride, redShift }: Pixels,
  out: Uint8Array,
  width: number,
  height: number,
  y: number,
): void {
  // Red and blue lie 16 bits apart, so one multiplication weighs both.
  const weights = redShift ? (25 << 16) | 66 : (66 << 16) | 25;
  const luma = (p: number) => ((Math.imul(p & 0xff00ff, weights) >>> 16) + 129 * ((p >> 8) & 255) + 4224) >> 8;
  const quarter = (width * height) >> 2;
  let from = y * stride;
  let to = y * width;
  let chroma = width * height + ((y * width) >> 2);
  for (const end = to + width; to < end; from += 2, to += 2, chroma++) {
    const a = source[from] | 0;
    const b = source[from + 1] | 0;
    const c = source[from + stride] | 0;
    const d = source[from + stride + 1] | 0;
    out[to] = luma(a);
    out[to + 1] = luma(b);
    out[to + width] = luma(c);
    out[to + width + 1] = luma(d);
    const both = (a & 0xff00ff) + (b & 0xff00ff) + (c & 0xff00ff) + (d & 0xff00ff);
    const red = (both >> redShift) & 1023;
    const blue = (both >> (16 - redShift)) & 1023;
    const green = ((a & 0xff00) + (b & 0xff00) + (c & 0xff00) + (d & 0xff00)) >> 8;
    out[chroma] = (112 * blue - 38 * red - 74 * green + 131584) >> 10;
    out[chroma + quarter] = (112 * red - 94 * green - 18 * blue + 131584) >> 10;
  }
}

/** Half as wide and high, I420 again. */
export function halved(source: Uint8Array, layout: PlaneLayout[], width: number, height: number) {
  const size = { codedWidth: (width >> 2) * 2, codedHeight: (height >> 2) * 2 };
  const pixels = new Uint8Array(size.codedWidth * size.codedHeight * 1.5);
  let to = 0;
  layout.forEach((plane, at) => {
    const [across, down] = [size.codedWidth, size.codedHeight].map((length) => (at === 0 ? length : length / 2));
    halvePlane(source, plane, pixels.subarray(to, (to += across * down)), across);
  });
  return { pixels, ...size };
}

function halvePlane(source: Uint8Array, { offset, stride }: PlaneLayout, out: Uint8Array, width: number): void {
  for (let to = 0, row = offset; to < out.length; row += 2 * stride) {
    for (let from = row, end = to + width; to < end; to++, from += 2) {
      out[to] = (source[from] + source[from + 1] + source[from + stride] + source[from + stride + 1] + 2) >> 2;
    }
  }
}
