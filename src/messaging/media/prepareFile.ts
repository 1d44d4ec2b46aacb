/** Prepares chosen files for sending. Photos are drawn again, which removes all metadata, especially the location. */
import { decodePicture } from '../../device/decodePicture';
import { ErrorForUser } from '../../foundation/ErrorForUser';
import type { TextKey } from '../../foundation/texts/catalogs';
import { MEDIA_CHUNK_BYTES } from '../../protocol/media';
import { checkFile, isPicture } from './fileTypes';

export type PreparedFile = { content: Blob; mime: string; name: string; w?: number; h?: number };

const MAX_SENT_PHOTO_EDGE_LENGTH_PX = 1280;
const PHOTO_JPEG_QUALITY = 0.74;
const PROFILE_PHOTO_EDGE_PX = 256;
const PROFILE_PHOTO_JPEG_QUALITY = 0.84;

type Texts = Record<'notPicture' | 'process' | 'compress' | 'stillLarge', TextKey>;
const PHOTO_ERROR_TEXTS: Texts = {
  notPicture: 'mediaErr.notImage',
  process: 'mediaErr.imageProcess',
  compress: 'mediaErr.imageCompress',
  stillLarge: 'mediaErr.imageStillLarge',
};
const PROFILE_PHOTO_ERROR_TEXTS: Texts = {
  notPicture: 'mediaErr.pickPhoto',
  process: 'mediaErr.photoProcess',
  compress: 'mediaErr.photoCompress',
  stillLarge: 'mediaErr.photoLarge',
};

/** The part of a picture that is drawn, and the size of the result. */
type Frame = { x: number; y: number; width: number; height: number; w: number; h: number };

async function redraw(file: File, frameOf: (w: number, h: number) => Frame, quality: number, texts: Texts) {
  if (!isPicture(file)) throw new ErrorForUser(texts.notPicture);
  const picture = await decodePicture(file);
  const canvas = document.createElement('canvas');
  const pen = canvas.getContext('2d');
  if (!picture || !pen) throw new ErrorForUser(texts.process);
  const { x, y, width, height, w, h } = frameOf(picture.width || 1, picture.height || 1);
  [canvas.width, canvas.height] = [w, h];
  // JPEG has no transparency. Without a background, transparent parts would become black.
  pen.fillStyle = 'white';
  pen.fillRect(0, 0, w, h);
  pen.imageSmoothingQuality = 'high';
  pen.drawImage(picture, x, y, width, height, 0, 0, w, h);
  if ('close' in picture) picture.close();
  const jpeg = await new Promise<Blob | null>((done) => canvas.toBlob(done, 'image/jpeg', quality));
  if (!jpeg) throw new ErrorForUser(texts.compress);
  if (jpeg.size > MEDIA_CHUNK_BYTES) throw new ErrorForUser(texts.stillLarge);
  return { content: jpeg, mime: 'image/jpeg', w, h };
}

function wholePicture(width: number, height: number): Frame {
  const scale = Math.min(1, MAX_SENT_PHOTO_EDGE_LENGTH_PX / Math.max(width, height));
  const [w, h] = [width, height].map((edge) => Math.max(1, Math.round(edge * scale))) as [number, number];
  return { x: 0, y: 0, width, height, w, h };
}

function middleSquare(width: number, height: number): Frame {
  const side = Math.min(width, height);
  const [x, y] = [Math.floor((width - side) / 2), Math.floor((height - side) / 2)];
  return { x, y, width: side, height: side, w: PROFILE_PHOTO_EDGE_PX, h: PROFILE_PHOTO_EDGE_PX };
}

/** Makes photos smaller and leaves other files as they are. Throws an error with a text for the user. */
export async function prepareFile(file: File): Promise<PreparedFile> {
  checkFile(file);
  if (!isPicture(file))
    return {
      content: file.slice(),
      mime: file.type || 'application/octet-stream',
      name: file.name || 'attachment',
    };
  const photo = await redraw(file, wholePicture, PHOTO_JPEG_QUALITY, PHOTO_ERROR_TEXTS);
  return { ...photo, name: `${file.name.replace(/\.[^.]*$/, '') || 'photo'}.jpg` };
}

/** Makes a profile photo: a small square. Throws an error with a text for the user. */
export const prepareAvatar = async (file: File): Promise<PreparedFile> => ({
  ...(await redraw(file, middleSquare, PROFILE_PHOTO_JPEG_QUALITY, PROFILE_PHOTO_ERROR_TEXTS)),
  name: 'avatar.jpg',
});
