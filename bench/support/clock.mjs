import { startChromium } from '../../tests/program/chromium.mjs';
import { serve } from '../../tests/program/screen.mjs';

/** Runs in a page: lines that scroll, and the time of day in black and white along the upper edge. */
export function paintClock(painter) {
  const { width, height } = painter.canvas;
  const now = Date.now();
  painter.fillStyle = '#ddd';
  painter.fillRect(0, 0, width, height);
  painter.fillStyle = '#123';
  const text = 'a text that scrolls by, like those that people share '.repeat(7);
  for (let y = 0; y < height + 20; y += 20) painter.fillText(`line ${y} of ${text}`, 4, y - ((now / 20) % 20));
  for (let bit = 0; bit < 16; bit++) {
    painter.fillStyle = (now >> bit) & 1 ? '#fff' : '#000';
    painter.fillRect((bit * width) / 16, 0, width / 16 + 1, height * 0.06);
  }
}

/** Runs in a page: how late the clock in that picture is, in milliseconds. */
export function readClock(video) {
  const context = Object.assign(document.createElement('canvas'), { width: 16, height: 1 }).getContext('2d');
  const { videoWidth: width, videoHeight: height } = video;
  for (let bit = 0; bit < 16; bit++)
    context.drawImage(video, ((bit + 0.4) * width) / 16, height * 0.02, width / 80, height * 0.02, bit, 0, 1, 1);
  const { data } = context.getImageData(0, 0, 16, 1);
  const told = Array.from({ length: 16 }, (_, bit) => (data[4 * bit] > 128 ? 2 ** bit : 0));
  return (Date.now() - told.reduce((sum, value) => sum + value)) & 0xffff;
}

/** Runs in the program's page: how many frames of a watched broadcast have come, and how late the last one is. */
export const clockInTile = `() => {
  const video = document.querySelector('.video-tile video');
  return video?.videoWidth ? { frames: video.getVideoPlaybackQuality().totalVideoFrames, delay: (${readClock})(video) } : null;
}`;

/** Fills the screen with the clock. A program of its own paints it, so that the figures are those of sharing alone. */
export async function showClock(run, desk) {
  const page = `<!doctype html><style>canvas { position: fixed; inset: 0 }</style><body><script>
    const canvas = document.body.appendChild(document.createElement('canvas'));
    const painter = canvas.getContext('2d');
    const paint = () => {
      if (canvas.width !== innerWidth) Object.assign(canvas, { width: innerWidth, height: innerHeight });
      (${paintClock})(painter);
      requestAnimationFrame(paint);
    };
    paint();
  </script>`;
  const address = await serve(run, (_request, response) => {
    response.setHeader('Content-Type', 'text/html');
    response.end(page);
  });
  return startChromium(desk, address, ['--kiosk']);
}
