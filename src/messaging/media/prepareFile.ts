/**
 * Makes of what the user chose what leaves the device. Photos are drawn anew, and so lose whatever the camera wrote into them:
 * the place, above all.
 */
import { decodePicture } from '../../device/decodePicture';
import { ErrorForUser } from '../../foundation/ErrorForUser';
import type { TextKey } from '../../foundation/texts/catalogs';
import { MEDIA_CHUNK_BYTES } from '../../protocol/media';
import { checkFile, isPicture } from './fileTypes';

export type PreparedFile = { content: Blob; mime: string; name: string; w?: number; h?: number };

const PHOTO_EDGE_PX = 1280;
const PHOTO_QUALITY = 0.74;
const AVATAR_PX = 256;
const AVATAR_QUALITY = 0.84;

type Texts = Record<'notPicture' | 'process' | 'compress' | 'stillLarge', TextKey>;
const PHOTO_TEXTS: Texts = {
  notPicture: 'mediaErr.notImage',
  process: 'mediaErr.imageProcess',
  compress: 'mediaErr.imageCompress',
  stillLarge: 'mediaErr.imageStillLarge',
};
const AVATAR_TEXTS: Texts = {
  notPicture: 'mediaErr.pickPhoto',
  process: 'mediaErr.photoProcess',
  compress: 'mediaErr.photoCompress',
  stillLarge: 'mediaErr.photoLarge',
};

/** What to cut out, and how large it becomes. */
type Frame = { x: number; y: number; width: number; height: number; w: number; h: number };

async function redraw(file: File, frameOf: (w: number, h: number) => Frame, quality: number, texts: Texts) {
  if (!isPicture(file)) throw new ErrorForUser(texts.notPicture);
  const picture = await decodePicture(file);
  const canvas = document.createElement('canvas');
  const pen = canvas.getContext('2d');
  if (!picture || !pen) throw new ErrorForUser(texts.process);
  const { x, y, width, height, w, h } = frameOf(picture.width || 1, picture.height || 1);
  [canvas.width, canvas.height] = [w, h];
  // JPEG knows no transparency: without a ground it would turn black.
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
  const scale = Math.min(1, PHOTO_EDGE_PX / Math.max(width, height));
  const [w, h] = [width, height].map((edge) => Math.max(1, Math.round(edge * scale))) as [number, number];
  return { x: 0, y: 0, width, height, w, h };
}

function middleSquare(width: number, height: number): Frame {
  const side = Math.min(width, height);
  const [x, y] = [Math.floor((width - side) / 2), Math.floor((height - side) / 2)];
  return { x, y, width: side, height: side, w: AVATAR_PX, h: AVATAR_PX };
}

/** Fails with a text for the user. */
export async function prepareFile(file: File): Promise<PreparedFile> {
  checkFile(file);
  if (!isPicture(file))
    return {
      content: file.slice(),
      mime: file.type || 'application/octet-stream',
      name: file.name || 'attachment',
    };
  const photo = await redraw(file, wholePicture, PHOTO_QUALITY, PHOTO_TEXTS);
  return { ...photo, name: `${file.name.replace(/\.[^.]*$/, '') || 'photo'}.jpg` };
}

/** Fails with a text for the user. */
export const prepareAvatar = async (file: File): Promise<PreparedFile> => ({
  ...(await redraw(file, middleSquare, AVATAR_QUALITY, AVATAR_TEXTS)),
  name: 'avatar.jpg',
});
