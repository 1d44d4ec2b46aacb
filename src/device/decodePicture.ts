/** Some browsers read more kinds of picture in an element. Both ways stand a photo upright, as its camera noted. */
export async function decodePicture(file: Blob): Promise<ImageBitmap | HTMLImageElement> {
  const bitmap = await createImageBitmap(file, { imageOrientation: 'from-image' }).catch(() => null);
  if (bitmap) return bitmap;
  const image = new Image();
  image.src = URL.createObjectURL(file);
  try {
    await image.decode();
    return image;
  } finally {
    URL.revokeObjectURL(image.src);
  }
}
