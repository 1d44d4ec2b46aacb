import { mustBeReadable } from './mustBeReadable';

/**
 * Null for what is no picture. Some browsers read more kinds of them in an element. Both ways stand a photo upright, as its camera
 * noted.
 */
export async function decodePicture(file: Blob): Promise<ImageBitmap | HTMLImageElement | null> {
  await mustBeReadable(file);
  const bitmap = await createImageBitmap(file, { imageOrientation: 'from-image' }).catch(() => null);
  if (bitmap) return bitmap;
  const image = new Image();
  image.src = URL.createObjectURL(file);
  try {
    return await image.decode().then(
      () => image,
      () => null,
    );
  } finally {
    URL.revokeObjectURL(image.src);
  }
}
