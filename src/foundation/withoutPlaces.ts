/**
 * Cameras write into a film where it was made. What tells it is blanked where it stands: a film finds its pictures by their distance from
 * its beginning, so nothing may move. Only the part that describes the film is read, however long that is.
 */
import { utf8 } from './bytes';

/** A piece of a film, or of a piece of it: its length, four letters, and what is in it. */
type Box = { type: string; start: number; body: number; end: number };

/** With one of these an MP4, MOV or M4A begins. */
const FIRST = ['ftyp', 'moov', 'mdat', 'wide', 'free', 'skip', 'pnot'];
const HOLDS_BOXES = ['moov', 'trak', 'udta', 'ilst'];
const PLACES = ['\u00a9xyz', 'loci'];
const SPACE = 0x20;
const HEADER_BYTES = 16;

function boxAt(bytes: Uint8Array, at: number, start: number, end: number): Box | undefined {
  if (at + 8 > bytes.length) return undefined;
  const view = new DataView(bytes.buffer, bytes.byteOffset);
  const type = String.fromCharCode(...bytes.subarray(at + 4, at + 8));
  const short = view.getUint32(at);
  const isLong = short === 1 && at + HEADER_BYTES <= bytes.length;
  const size = isLong ? Number(view.getBigUint64(at + 8)) : short || end - start;
  const body = start + (isLong ? HEADER_BYTES : 8);
  return start + size < body || start + size > end ? undefined : { type, start, body, end: start + size };
}

function* boxesIn(bytes: Uint8Array, from: number, end: number): Generator<Box> {
  for (let box = boxAt(bytes, from, from, end); box; box = boxAt(bytes, box.end, box.end, end)) yield box;
}

const textAt = (bytes: Uint8Array, from: number, end: number) => String.fromCharCode(...bytes.subarray(from, end));

/** The numbers of those names that speak of a place: what they stand for is found by the number. */
function placesIn(bytes: Uint8Array, { body, end }: Box): ReadonlySet<number> {
  const found = new Set<number>();
  let number = 0;
  // Behind a version and how many there are.
  for (const name of boxesIn(bytes, body + 8, end)) {
    number++;
    if (/location/i.test(textAt(bytes, name.body, Math.min(name.end, name.body + 200)))) found.add(number);
  }
  return found;
}

/** Whether there was anything. */
function blank(bytes: Uint8Array, from: number, end: number, named: ReadonlySet<number> = new Set()): boolean {
  let hadAny = false;
  let names = named;
  for (const box of boxesIn(bytes, from, end)) {
    const { type, start, body } = box;
    if (PLACES.includes(type)) {
      bytes.set(utf8('free'), start + 4);
      bytes.fill(0, body, box.end);
      hadAny = true;
    } else if (type === 'keys') names = placesIn(bytes, box);
    else if (named.has(new DataView(bytes.buffer, bytes.byteOffset).getUint32(start + 4))) {
      // Each value stands behind its kind and its language.
      for (const value of boxesIn(bytes, body, box.end))
        bytes.fill(SPACE, Math.min(value.body + 8, value.end), value.end);
      hadAny = true;
    } else if (type === 'meta') {
      // In MP4 it has a version, in MOV it has none.
      const boxes = textAt(bytes, body + 4, body + 8) === 'hdlr' ? body : body + 4;
      if (blank(bytes, boxes, box.end)) hadAny = true;
    } else if (HOLDS_BOXES.includes(type) && blank(bytes, body, box.end, names)) hadAny = true;
  }
  return hadAny;
}

/** The same file where it is no film, or says nothing of a place. */
export async function withoutPlaces(file: File): Promise<File> {
  const parts: BlobPart[] = [];
  let kept = 0;
  for (let at = 0; at < file.size; ) {
    const header = new Uint8Array(await file.slice(at, at + HEADER_BYTES).arrayBuffer());
    const box = boxAt(header, 0, at, file.size);
    if (!box || (!at && !FIRST.includes(box.type))) break;
    at = box.end;
    if (!HOLDS_BOXES.includes(box.type) && box.type !== 'meta') continue;
    const bytes = new Uint8Array(await file.slice(box.start, box.end).arrayBuffer());
    if (!blank(bytes, 0, bytes.length)) continue;
    parts.push(file.slice(kept, box.start), bytes);
    kept = box.end;
  }
  if (!parts.length) return file;
  return new File([...parts, file.slice(kept)], file.name, { type: file.type, lastModified: file.lastModified });
}
