/** How an attachment stands in a message: the reference to its encrypted bytes, or the placeholder while it uploads. */
import {
  type Fields,
  parseFields,
  readFields,
  readLine,
  readNumber,
  readOneOf,
  readText,
  readTime,
  readWhole,
} from '../foundation/readers';
import type { MediaDescriptor, MessageId } from '../foundation/records';

/** Plain bytes in one encrypted chunk. */
export const MEDIA_CHUNK_BYTES = 768_000;
export const MEDIA_MAX_CHUNKS = 32;
export const MEDIA_MAX_BYTES = MEDIA_MAX_CHUNKS * MEDIA_CHUNK_BYTES;

/** Stands in the sender's own thread until the upload has ended; never sent. */
export type PendingMediaDescriptor = {
  type: 'pending_media_v1';
  id: MessageId;
  mime: string;
  size: number;
  name: string;
  w?: number;
  h?: number;
  /** How far an upload is changes too often to be stored with its message: `uploadPercent` in the state says it. */
  state: 'queued' | 'failed';
  /** Tells the user why it was given up. */
  error?: string;
};

/** A file that a message speaks of: at the gateway, or one of the user's own on its way there. */
export type AnyMedia = MediaDescriptor | PendingMediaDescriptor;

/** What can run when it is opened, whatever it says it is. */
const UNSAFE_TYPES = new Set([
  'image/svg+xml',
  'text/html',
  'application/xhtml+xml',
  'application/javascript',
  'text/javascript',
]);

export const bareMimeType = (mime: string): string => mime.split(';')[0]!.trim().toLowerCase();
export const isUnsafeMimeType = (mime: string): boolean => UNSAFE_TYPES.has(bareMimeType(mime));

/** The type under which a file may be shown or handed on. */
export const safeMimeType = (mime: string): string =>
  isUnsafeMimeType(mime) ? 'application/octet-stream' : bareMimeType(mime) || 'application/octet-stream';

/** How an attachment is drawn. Films are files: they are handed on, and not played here. */
export function mediaKind({ mime }: { mime: string }): 'picture' | 'sound' | 'file' {
  const type = safeMimeType(mime);
  if (type.startsWith('image/')) return 'picture';
  return type.startsWith('audio/') ? 'sound' : 'file';
}

/** Width and height for the place that a picture will take. They come from a peer: good for a shape, never for a size. */
function readMeasures({ w, h }: Fields): { w: number; h: number } | undefined {
  const [width, height] = [readWhole(w) ?? 0, readWhole(h) ?? 0];
  return width > 0 && height > 0 ? { w: width, h: height } : undefined;
}

/** No file system has longer names. */
export const MOST_OF_A_NAME = 255;
/** Addresses, keys and types: undefined for what is too long to be one. */
const readShort = (value: unknown) => (typeof value === 'string' && value.length <= 255 ? value : undefined);

/** The descriptor in a value that is parsed already. Fields that do not belong to it are left behind. */
export function readMediaDescriptor(value: unknown): MediaDescriptor | null {
  const fields = readFields(value);
  if (fields?.type !== 'media_v1') return null;
  const [cid, mime, key, iv] = [fields.cid, fields.mime, fields.key, fields.iv].map(readShort);
  if (!cid || !mime || !key || !iv) return null;
  const [size, name] = [readNumber(fields.size) ?? 0, readLine(fields.name, MOST_OF_A_NAME) ?? ''];
  const descriptor: MediaDescriptor = { type: 'media_v1', cid, mime, size, name, key, iv, ...readMeasures(fields) };

  const { cids, ivs } = fields;
  if (!Array.isArray(cids) || !cids.length) return descriptor;
  if (cids.length > MEDIA_MAX_CHUNKS || !Array.isArray(ivs) || ivs.length !== cids.length) return null;
  return [...cids, ...ivs].every(readShort) ? { ...descriptor, cids, ivs } : null;
}

const parseTyped = (text: string, type: string): Fields | null => {
  const json = text.trim();
  return json.startsWith('{') && json.includes(type) ? parseFields(json) : null;
};

export const parseMediaDescriptor = (text: string): MediaDescriptor | null =>
  readMediaDescriptor(parseTyped(text, 'media_v1'));

/** An attachment that cannot be read is one all the same: a file with a name, and no text to look at. */
export function parseBrokenMedia(text: string): MediaDescriptor | null {
  const fields = parseTyped(text, 'media_v1');
  if (fields?.type !== 'media_v1') return null;
  return {
    type: 'media_v1',
    cid: 'broken',
    mime: '',
    size: 0,
    name: readLine(fields.name, MOST_OF_A_NAME) ?? '',
    key: '',
    iv: '',
  };
}

export const serializeMediaDescriptor = (descriptor: MediaDescriptor): string => JSON.stringify(descriptor);

export function parsePendingMedia(text: string): PendingMediaDescriptor | null {
  const fields = parseTyped(text, 'pending_media_v1');
  const id = readTime(fields?.id);
  if (fields?.type !== 'pending_media_v1' || id === undefined) return null;
  return {
    type: 'pending_media_v1',
    id,
    mime: readText(fields.mime) ?? '',
    size: readNumber(fields.size) ?? 0,
    name: readText(fields.name) ?? '',
    ...readMeasures(fields),
    state: readOneOf(fields.state, ['failed']) ?? 'queued',
    error: readText(fields.error),
  };
}

export const serializePendingMedia = (pending: PendingMediaDescriptor): string => JSON.stringify(pending);
