/**
 * Detects the real type and size of pictures from others by their first bytes. A small file may unpack to gigabytes and crash the page, so
 * very large pictures are not shown. Photos from this app are always small enough, because it makes them smaller before it sends them.
 */
import type { Bytes } from '../../foundation/bytes';

const DO_NOT_SHOW_PICTURES_ABOVE_PIXELS = 4_096 * 4_096;
/**
 * How many bytes of a picture file are read to find its width and height. The first number is enough for pictures from this app. The second
 * is for photos that begin with the long metadata of a camera.
 */
const BYTES_READ_TO_FIND_PICTURE_DIMENSIONS = [4_096, 262_144];

type Picture = { mime: string; width: number; height: number };

const startsWith = (bytes: Bytes, text: string, at = 0) =>
  [...text].every((letter, i) => bytes[at + i] === letter.charCodeAt(0));

/** Reads the dimensions of a JPEG. They are in the first frame header, after segments of any length. */
function readJpeg(view: DataView): Picture | null {
  for (let at = 2; at + 9 <= view.byteLength; at += 2 + view.getUint16(at + 2)) {
    while (view.getUint8(at + 1) === 0xff && at + 10 <= view.byteLength) at++;
    const marker = view.getUint8(at + 1);
    if (view.getUint8(at) !== 0xff) return null;
    const isFrame = marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker);
    if (isFrame) return { mime: 'image/jpeg', height: view.getUint16(at + 5), width: view.getUint16(at + 7) };
  }
  return null;
}

function readWebp(bytes: Bytes, view: DataView): Picture | null {
  const mime = 'image/webp';
  const size24 = (at: number) => 1 + (view.getUint32(at, true) & 0xffffff);
  if (startsWith(bytes, 'VP8X', 12)) return { mime, width: size24(24), height: size24(27) };
  if (startsWith(bytes, 'VP8L', 12)) {
    const bits = view.getUint32(21, true);
    return { mime, width: 1 + (bits & 0x3fff), height: 1 + ((bits >> 14) & 0x3fff) };
  }
  return startsWith(bytes, 'VP8 ', 12)
    ? { mime, width: view.getUint16(26, true) & 0x3fff, height: view.getUint16(28, true) & 0x3fff }
    : null;
}

function readPicture(bytes: Bytes): Picture | null {
  if (bytes.length < 32) return null;
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
  if (startsWith(bytes, '\x89PNG')) return { mime: 'image/png', width: view.getUint32(16), height: view.getUint32(20) };
  if (startsWith(bytes, 'GIF8'))
    return { mime: 'image/gif', width: view.getUint16(6, true), height: view.getUint16(8, true) };
  if (startsWith(bytes, '\xff\xd8')) return readJpeg(view);
  return startsWith(bytes, 'RIFF') && startsWith(bytes, 'WEBP', 8) ? readWebp(bytes, view) : null;
}

/** The MIME type of a picture. Null if the file is no picture or too large to be shown. */
export async function pictureType(content: Blob): Promise<string | null> {
  for (const length of BYTES_READ_TO_FIND_PICTURE_DIMENSIONS) {
    const picture = readPicture(new Uint8Array(await content.slice(0, length).arrayBuffer()));
    if (picture) return picture.width * picture.height <= DO_NOT_SHOW_PICTURES_ABOVE_PIXELS ? picture.mime : null;
    if (content.size <= length) break;
  }
  return null;
}
