import { mustBeReadable } from './mustBeReadable';

/**
 * Decodes a picture file, and rotates a photo as its camera was held. If `createImageBitmap` fails, this uses an image element, which
 * supports more formats in some browsers. Null if the file is not a picture.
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
