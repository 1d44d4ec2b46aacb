/*
 * Checks in a real browser how chosen pictures are redrawn for sending and how picture types are
 * recognised from bytes. The tests paint pictures on a canvas and encode them, one of them with
 * camera metadata spliced in. Prepared photos are decoded again so that single pixels can be
 * compared, while pictureType gets a Blob without a type and can go only by the bytes.
 */
import { expect, test } from 'vitest';
import type { Bytes } from '../../foundation/bytes';
import { utf8 } from '../../foundation/bytes';
import { pictureType } from './pictureType';
import { prepareAvatar, prepareFile } from './prepareFile';

type Paint = (pen: CanvasRenderingContext2D) => void;

async function draw(width: number, height: number, type: string, paint: Paint): Promise<Bytes> {
  const canvas = Object.assign(document.createElement('canvas'), { width, height });
  paint(canvas.getContext('2d')!);
  // For a type that the browser cannot encode, toBlob falls back to PNG, so the WebP round below
  // needs a browser that can write WebP.
  const blob = await new Promise<Blob | null>((done) => canvas.toBlob(done, type));
  return new Uint8Array(await blob!.arrayBuffer());
}

const red: Paint = (pen) => {
  pen.fillStyle = 'red';
  pen.fillRect(0, 0, 10_000, 10_000);
};

/** Adds the metadata of a camera: that the photo was taken upright (TIFF tag 274, value 6), and the location. */
function asPhoto(jpeg: Bytes): Bytes {
  const tiff = [0x49, 0x49, 42, 0, 8, 0, 0, 0, 1, 0, 0x12, 1, 3, 0, 1, 0, 0, 0, 6, 0, 0, 0, 0, 0, 0, 0];
  const exif = [...utf8('Exif\0\0'), ...tiff, ...utf8('GPS 48.2082 N 16.3738 E')];
  // A JPEG segment length counts its own two bytes but not the marker. Here 6 + 26 + 23 bytes give
  // 55, so 57 is written, and readJpeg jumps from 2 to 2 + 2 + 57 = 61.
  const length = exif.length + 2;
  return new Uint8Array([...jpeg.subarray(0, 2), 0xff, 0xe1, length >> 8, length & 255, ...exif, ...jpeg.subarray(2)]);
}

/** Reads the colour of one pixel of a photo. */
async function colourAt(content: Blob, x: number, y: number): Promise<number[]> {
  const bitmap = await createImageBitmap(content);
  const pen = new OffscreenCanvas(bitmap.width, bitmap.height).getContext('2d')!;
  pen.drawImage(bitmap, 0, 0);
  return [...pen.getImageData(x, y, 1, 1).data.subarray(0, 3)];
}
/**
 * JPEG changes colours slightly, so they are compared in coarse steps: 248 to 255 all become 16,
 * and 0 to 7 become 0.
 */
const near = (colour: number[]) => colour.map((part) => Math.round(part / 16));

test('a photo is sent upright, made smaller, and without the location where it was taken', async () => {
  // A camera stores an upright photo lying on its side: its top is on the left.
  const lying = await draw(4_000, 3_000, 'image/jpeg', (pen) => {
    red(pen);
    pen.fillStyle = 'blue';
    pen.fillRect(0, 0, 400, 3_000);
  });
  const { content, mime, name, w, h } = await prepareFile(new File([asPhoto(lying)], 'IMG 1.x.HEIC.jpeg'));
  // Upright, the photo is 3,000 by 4,000. The scale 1,280 / 4,000 = 0.32 gives 960 by 1,280, and
  // the blue strip of 400 becomes the top 128 rows, so row 20 is blue and row 900 red.
  expect([mime, name, w, h]).toEqual(['image/jpeg', 'IMG 1.x.HEIC.jpg', 960, 1_280]);
  expect(near(await colourAt(content, 480, 20))).toEqual(near([0, 0, 255]));
  expect(near(await colourAt(content, 480, 900))).toEqual(near([255, 0, 0]));
  // Latin-1 turns every byte into one character, so text inside binary data can be searched.
  const text = new TextDecoder('latin1').decode(await content.arrayBuffer());
  expect([text.includes('Exif'), text.includes('GPS')]).toEqual([false, false]);
});

test('transparent parts of a photo become white, small photos keep their size, and profile photos are cut to a square', async () => {
  const png = new File([await draw(300, 200, 'image/png', () => {})], 'logo.png', { type: 'image/png' });
  const photo = await prepareFile(png);
  expect([photo.w, photo.h, near(await colourAt(photo.content, 9, 9))]).toEqual([300, 200, near([255, 255, 255])]);
  const face = await prepareAvatar(png);
  expect([face.w, face.h, face.name]).toEqual([256, 256, 'avatar.jpg']);
  const broken = new File(['no picture'], 'photo.png', { type: 'image/png' });
  await expect(prepareFile(broken)).rejects.toThrow();
  await expect(prepareAvatar(new File(['x'], 'a.pdf'))).rejects.toThrow();
});

test('only real pictures of a reasonable size are shown, whatever type their sender claims', async () => {
  const typeOf = (bytes: Bytes) => pictureType(new Blob([bytes]));
  for (const type of ['image/png', 'image/jpeg', 'image/webp'])
    expect(await typeOf(await draw(40, 30, type, red)), type).toBe(type);
  expect(await typeOf(asPhoto(await draw(40, 30, 'image/jpeg', red)))).toBe('image/jpeg');
  const bomb = await draw(40, 30, 'image/png', red);
  // Only the size fields change: 20,000 × 20,000 is 400 million pixels, above the limit of 4,096 ×
  // 4,096.
  new DataView(bomb.buffer).setUint32(16, 20_000);
  new DataView(bomb.buffer).setUint32(20, 20_000);
  const page = utf8('<svg xmlns="http://www.w3.org/2000/svg"><script>alert(1)</script></svg>');
  for (const bytes of [bomb, page, utf8(''), bomb.subarray(0, 20), new Uint8Array(40).fill(0xff)])
    expect(await typeOf(bytes)).toBe(null);
});
