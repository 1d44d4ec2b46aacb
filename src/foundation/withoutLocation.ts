/**
 * Removes the location that cameras write into videos. It is overwritten in place, because a video finds its pictures by their distance
 * from the beginning of the file. Only the part that describes the video is read into memory.
 */
import { utf8 } from './bytes';

/**
 * A box, the building block of a video file: a length, a type of four letters, and its content, which can be further boxes. `body` is where
 * the content begins.
 */
type Box = { type: string; start: number; body: number; end: number };

/** The types of box with which an MP4, MOV or M4A file can begin. */
const MP4_BOX_TYPES_AT_FILE_START = ['ftyp', 'moov', 'mdat', 'wide', 'free', 'skip', 'pnot'];
const MP4_BOX_TYPES_THAT_CONTAIN_BOXES = ['moov', 'trak', 'udta', 'ilst'];
const MP4_BOX_TYPES_WITH_GPS_LOCATION = ['\u00a9xyz', 'loci'];
const SPACE_CHARACTER = 0x20;
const MP4_LONG_BOX_HEADER_BYTES = 16;

function boxAt(bytes: Uint8Array, at: number, start: number, end: number): Box | undefined {
  if (at + 8 > bytes.length) return undefined;
  const view = new DataView(bytes.buffer, bytes.byteOffset);
  const type = String.fromCharCode(...bytes.subarray(at + 4, at + 8));
  const short = view.getUint32(at);
  const isLong = short === 1 && at + MP4_LONG_BOX_HEADER_BYTES <= bytes.length;
  const size = isLong ? Number(view.getBigUint64(at + 8)) : short || end - start;
  const body = start + (isLong ? MP4_LONG_BOX_HEADER_BYTES : 8);
  return start + size < body || start + size > end ? undefined : { type, start, body, end: start + size };
}

function* boxesIn(bytes: Uint8Array, from: number, end: number): Generator<Box> {
  for (let box = boxAt(bytes, from, from, end); box; box = boxAt(bytes, box.end, box.end, end)) yield box;
}

const textAt = (bytes: Uint8Array, from: number, end: number) => String.fromCharCode(...bytes.subarray(from, end));

/**
 * A video has a list of names, such as "location", and its values refer to these names by their position in the list. Returns the positions
 * of all names that contain "location", counted from 1.
 */
function locationNumbersIn(bytes: Uint8Array, { body, end }: Box): ReadonlySet<number> {
  const found = new Set<number>();
  let number = 0;
  // In the description of a video, the list of names begins after 8 bytes for its version and length.
  for (const name of boxesIn(bytes, body + 8, end)) {
    number++;
    if (/location/i.test(textAt(bytes, name.body, Math.min(name.end, name.body + 200)))) found.add(number);
  }
  return found;
}

/** Overwrites all GPS locations between the bytes `from` and `end` of a video. Returns whether there were any. */
function blankLocations(bytes: Uint8Array, from: number, end: number, named: ReadonlySet<number> = new Set()): boolean {
  let hadAny = false;
  let names = named;
  for (const box of boxesIn(bytes, from, end)) {
    const { type, start, body } = box;
    if (MP4_BOX_TYPES_WITH_GPS_LOCATION.includes(type)) {
      bytes.set(utf8('free'), start + 4);
      bytes.fill(0, body, box.end);
      hadAny = true;
    } else if (type === 'keys') names = locationNumbersIn(bytes, box);
    else if (named.has(new DataView(bytes.buffer, bytes.byteOffset).getUint32(start + 4))) {
      // In the description of a video, each value begins after 8 bytes for its type and language.
      for (const value of boxesIn(bytes, body, box.end))
        bytes.fill(SPACE_CHARACTER, Math.min(value.body + 8, value.end), value.end);
      hadAny = true;
    } else if (type === 'meta') {
      // A "meta" box begins with a version in MP4 files, but not in MOV files.
      const boxes = textAt(bytes, body + 4, body + 8) === 'hdlr' ? body : body + 4;
      if (blankLocations(bytes, boxes, box.end)) hadAny = true;
    } else if (MP4_BOX_TYPES_THAT_CONTAIN_BOXES.includes(type) && blankLocations(bytes, body, box.end, names))
      hadAny = true;
  }
  return hadAny;
}

/** Removes the location from a video. Returns the same file if it is no video or has no location. */
export async function withoutLocation(file: File): Promise<File> {
  const parts: BlobPart[] = [];
  let kept = 0;
  for (let at = 0; at < file.size; ) {
    const header = new Uint8Array(await file.slice(at, at + MP4_LONG_BOX_HEADER_BYTES).arrayBuffer());
    const box = boxAt(header, 0, at, file.size);
    if (!box || (!at && !MP4_BOX_TYPES_AT_FILE_START.includes(box.type))) break;
    at = box.end;
    if (!MP4_BOX_TYPES_THAT_CONTAIN_BOXES.includes(box.type) && box.type !== 'meta') continue;
    const bytes = new Uint8Array(await file.slice(box.start, box.end).arrayBuffer());
    if (!blankLocations(bytes, 0, bytes.length)) continue;
    parts.push(file.slice(kept, box.start), bytes);
    kept = box.end;
  }
  if (!parts.length) return file;
  return new File([...parts, file.slice(kept)], file.name, { type: file.type, lastModified: file.lastModified });
}
