/** Attachments in messages: the reference to the encrypted file, or a placeholder while it is uploaded. */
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

/** Attachments are uploaded in chunks. This is the size of a chunk before encryption. */
export const MEDIA_CHUNK_BYTES = 768_000;
export const MEDIA_MAX_CHUNKS = 32;
export const MEDIA_MAX_BYTES = MEDIA_MAX_CHUNKS * MEDIA_CHUNK_BYTES;

/** The placeholder for an attachment in the sender's own chat until the upload has ended. The placeholder is never sent. */
export type PendingMediaDescriptor = {
  type: 'pending_media_v1';
  id: MessageId;
  mime: string;
  size: number;
  name: string;
  w?: number;
  h?: number;
  /** The state of the upload. Its progress is in the app's state (`uploadPercent`), because it changes too often to be stored. */
  state: 'queued' | 'failed';
  /** A text that tells the user why the upload failed. */
  error?: string;
};

/** The file of a message: at the gateway, or still being uploaded by the user. */
export type AnyMedia = MediaDescriptor | PendingMediaDescriptor;

/** File types that a browser may execute when they are opened. */
const UNSAFE_MIME_TYPES = new Set([
  'image/svg+xml',
  'text/html',
  'application/xhtml+xml',
  'application/javascript',
  'text/javascript',
]);

export const bareMimeType = (mime: string): string => mime.split(';')[0]!.trim().toLowerCase();
export const isUnsafeMimeType = (mime: string): boolean => UNSAFE_MIME_TYPES.has(bareMimeType(mime));

/** The type under which a file may be opened or saved. Types that a browser could execute become plain binary data. */
export const safeMimeType = (mime: string): string =>
  isUnsafeMimeType(mime) ? 'application/octet-stream' : bareMimeType(mime) || 'application/octet-stream';

/** How an attachment is shown. Videos count as files, because the app does not play them. */
export function mediaKind({ mime }: { mime: string }): 'picture' | 'sound' | 'file' {
  const type = safeMimeType(mime);
  if (type.startsWith('image/')) return 'picture';
  return type.startsWith('audio/') ? 'sound' : 'file';
}

/**
 * Width and height of a picture, to reserve space for it on the screen. They come from the sender and may be wrong, so use only their
 * ratio.
 */
function readDimensions({ w, h }: Fields): { w: number; h: number } | undefined {
  const [width, height] = [readWhole(w) ?? 0, readWhole(h) ?? 0];
  return width > 0 && height > 0 ? { w: width, h: height } : undefined;
}

/** The longest file name that file systems allow. */
export const MAX_FILE_NAME_LENGTH = 255;
/** Reads the id, key or type of a file. Undefined if the text is too long to be valid. */
const readShort = (value: unknown) => (typeof value === 'string' && value.length <= 255 ? value : undefined);

/** Reads the reference to a file from parsed JSON. Unknown fields are dropped. */
export function readMediaDescriptor(value: unknown): MediaDescriptor | null {
  const fields = readFields(value);
  if (fields?.type !== 'media_v1') return null;
  const [cid, mime, key, iv] = [fields.cid, fields.mime, fields.key, fields.iv].map(readShort);
  if (!cid || !mime || !key || !iv) return null;
  const [size, name] = [readNumber(fields.size) ?? 0, readLine(fields.name, MAX_FILE_NAME_LENGTH) ?? ''];
  const descriptor: MediaDescriptor = { type: 'media_v1', cid, mime, size, name, key, iv, ...readDimensions(fields) };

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

/** Reads an invalid attachment as a file that only has a name. Otherwise its JSON would be shown as text. */
export function parseBrokenMedia(text: string): MediaDescriptor | null {
  const fields = parseTyped(text, 'media_v1');
  if (fields?.type !== 'media_v1') return null;
  return {
    type: 'media_v1',
    cid: 'broken',
    mime: '',
    size: 0,
    name: readLine(fields.name, MAX_FILE_NAME_LENGTH) ?? '',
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
    ...readDimensions(fields),
    state: readOneOf(fields.state, ['failed']) ?? 'queued',
    error: readText(fields.error),
  };
}

export const serializePendingMedia = (pending: PendingMediaDescriptor): string => JSON.stringify(pending);
