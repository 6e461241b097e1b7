const LONGEST_SIDE = 1920;
const SMALL_ENOUGH = 1_500_000;
const QUALITY = 0.86;

function isOpaque(drawing: CanvasRenderingContext2D): boolean {
  const { data } = drawing.getImageData(0, 0, drawing.canvas.width, drawing.canvas.height);
  for (let alpha = 3; alpha < data.length; alpha += 4) if (data[alpha] !== 255) return false;
  return true;
}

async function redraw(file: Blob): Promise<Blob | null> {
  const picture = await createImageBitmap(file);
  const scale = Math.min(1, LONGEST_SIDE / Math.max(picture.width, picture.height));
  if (scale === 1 && file.size <= SMALL_ENOUGH) return null;

  const canvas = document.createElement('canvas');
  canvas.width = Math.max(1, Math.round(picture.width * scale));
  canvas.height = Math.max(1, Math.round(picture.height * scale));
  const drawing = canvas.getContext('2d')!;
  drawing.drawImage(picture, 0, 0, canvas.width, canvas.height);
  const encode = (type: string) => new Promise<Blob | null>((done) => canvas.toBlob(done, type, QUALITY));
  // A web view that can't write WebP hands back a PNG without a word.
  const encoded = await encode('image/webp');
  return encoded?.type !== 'image/webp' && isOpaque(drawing) ? encode('image/jpeg') : encoded;
}

/** A smaller picture for the upload where there is one to be had, else the file itself. A GIF keeps its motion. */
export async function shrinkImage(file: Blob): Promise<Blob> {
  const redrawn = file.type === 'image/gif' ? null : await redraw(file).catch(() => null);
  return redrawn && redrawn.size < file.size ? redrawn : file;
}
