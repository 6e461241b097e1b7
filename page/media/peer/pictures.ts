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
