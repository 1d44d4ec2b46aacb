import { mustBeReadable } from './mustBeReadable';

/**
 * Null if the file is not a picture. Some browsers decode more formats in an image element, so that is the second attempt. Both turn a
 * photo upright.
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
