// The picture that takes the background's place.
import { t } from '../../../i18n';

export async function loadImage(address: string): Promise<HTMLImageElement> {
  const image = new Image();
  image.crossOrigin = 'anonymous';
  image.src = address;
  await image.decode().catch(() => {
    throw new Error(t('screenShare.backgroundNotLoaded'));
  });
  if (!image.naturalWidth || !image.naturalHeight) throw new Error(t('screenShare.backgroundInvalid'));
  return image;
}

/** A chosen file as a JPEG data URL that fits 1920 x 1080. */
export async function shrinkImage(file: File): Promise<string> {
  const address = URL.createObjectURL(file);
  try {
    const image = await loadImage(address);
    const scale = Math.min(1, 1920 / image.naturalWidth, 1080 / image.naturalHeight);
    const [width, height] = [image.naturalWidth, image.naturalHeight].map((size) => Math.round(size * scale));
    const canvas = Object.assign(document.createElement('canvas'), { width, height });
    canvas.getContext('2d')!.drawImage(image, 0, 0, width, height);
    return canvas.toDataURL('image/jpeg', 0.88);
  } finally {
    URL.revokeObjectURL(address);
  }
}
