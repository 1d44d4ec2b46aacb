/*
 * Builds tiny video and sound files out of nested boxes and passes them through `withoutLocation`.
 * Each file in the first table hides the same location in another kind of box, and the checks
 * compare the result with the input byte by byte. The second table holds files that must come back
 * untouched.
 */
import { expect, test } from 'vitest';
import { withoutLocation } from './withoutLocation';

const GPS_LOCATION_STORED_IN_VIDEO = '+27.5916+086.5640+8850/';
const encode = (text: string) => Buffer.from(text, 'latin1');
const number = (value: number) => {
  const bytes = Buffer.alloc(4);
  bytes.writeUInt32BE(value);
  return bytes;
};
/**
 * The length counts its own 4 bytes and the 4 of the type, so an empty box has length 8. A numeric
 * type is for values that refer to a name by its position.
 */
const box = (type: string | number, ...content: (string | Buffer)[]) => {
  const body = Buffer.concat(content.map((one) => (typeof one === 'string' ? encode(one) : one)));
  return Buffer.concat([number(8 + body.length), typeof type === 'string' ? encode(type) : number(type), body]);
};
const zero = number(0);
/**
 * The 0x17 is 23, the length of the location text.
 */
const xyz = box('\u00a9xyz', '\0\x17\x15\xc7', GPS_LOCATION_STORED_IN_VIDEO);
/**
 * The location is the second name, so `blankLocations` must blank the value box of type 2 below
 * and leave 'Camera' in box 1.
 */
const keys = box(
  'keys',
  zero,
  number(2),
  box('mdta', 'com.apple.quicktime.make'),
  box('mdta', 'com.apple.quicktime.location.ISO6709'),
);
const values = box(
  'ilst',
  box(1, box('data', number(1), zero, 'Camera')),
  box(2, box('data', number(1), zero, GPS_LOCATION_STORED_IN_VIDEO)),
);
const track = box('trak', box('mdia', 'pictures'));
const pictures = box('mdat', `pictures ${GPS_LOCATION_STORED_IN_VIDEO.slice(0, 4)}`);

test.each<[what: string, film: Buffer<ArrayBuffer>, stays: string]>([
  ['an MP4 video', Buffer.concat([box('ftyp', 'isom'), pictures, box('moov', track, box('udta', xyz))]), 'pictures'],
  [
    'an MP4 video that begins with its description',
    Buffer.concat([
      box('ftyp', 'isom'),
      box('moov', box('udta', box('loci', GPS_LOCATION_STORED_IN_VIDEO)), track),
      pictures,
    ]),
    'pictures',
  ],
  [
    'a MOV video, which stores names and values apart',
    Buffer.concat([box('ftyp', 'qt  '), box('moov', track, box('meta', box('hdlr', 'mdta'), keys, values)), pictures]),
    'Camera',
  ],
  [
    'an audio file',
    Buffer.concat([
      box('ftyp', 'M4A '),
      box('moov', box('udta', box('meta', zero, box('hdlr', ''), box('ilst', xyz)))),
      pictures,
    ]),
    'pictures',
  ],
])('the location is removed from a video or sound file without moving other data: %s', async (_what, film, stays) => {
  const sent = Buffer.from(
    await (await withoutLocation(new File([film], 'film.mp4', { type: 'video/mp4' }))).arrayBuffer(),
  );
  expect(sent.includes(GPS_LOCATION_STORED_IN_VIDEO)).toBe(false);
  // Players find pictures by their distance from the beginning of the file, so neither the length
  // nor the place of 'mdat' may change.
  expect([sent.length, sent.indexOf('mdat'), sent.includes(stays)]).toEqual([film.length, film.indexOf('mdat'), true]);
  const changed = [...film].filter((byte, i) => byte !== sent[i]).length;
  // The limit is one whole location box: 8 + 4 + 23 = 35 bytes. The MOV case changes only the 23
  // bytes of the text.
  expect(changed).toBeLessThanOrEqual(xyz.length);
});

// The truncated 'moov' claims 51 bytes but has 30, so `boxAt` returns undefined and the loop ends.
test.each<[what: string, content: Buffer<ArrayBuffer>]>([
  ['a video without a location', Buffer.concat([box('ftyp', 'isom'), box('moov', track), pictures])],
  ['a truncated video', Buffer.concat([box('ftyp', 'isom'), box('moov', box('udta', xyz)).subarray(0, 30)])],
  ['a file that is no video', encode(`a letter about ${GPS_LOCATION_STORED_IN_VIDEO}`)],
  ['an empty file', Buffer.alloc(0)],
])('a file without a readable location is not changed: %s', async (_what, content) => {
  const file = new File([content], 'a.mp4');
  expect(await withoutLocation(file)).toBe(file);
});
