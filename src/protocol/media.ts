/** How an attachment stands in a message: the reference to its encrypted bytes, or the placeholder while it uploads. */
import { type Fields, parseFields, readFields, readNumber, readOneOf, readText } from '../foundation/readers';
import type { MediaDescriptor, MessageId } from '../foundation/records';

export const MEDIA_MAX_CHUNKS = 32;

/** Stands in the sender's own thread until the upload has ended; never sent. */
export type PendingMediaDescriptor = {
  type: 'pending_media_v1';
  id: MessageId;
  mime: string;
  size: number;
  name: string;
  state: 'queued' | 'uploading' | 'failed';
  /** 0 to 100. */
  progress?: number;
  error?: string;
};

/** The descriptor in a value that is parsed already. Fields that do not belong to it are left behind. */
export function readMediaDescriptor(value: unknown): MediaDescriptor | null {
  const fields = readFields(value);
  if (fields?.type !== 'media_v1') return null;
  const [cid, mime, key, iv] = [fields.cid, fields.mime, fields.key, fields.iv].map((field) => readText(field));
  if (!cid || !mime || !key || !iv) return null;
  const [size, name] = [readNumber(fields.size) ?? 0, readText(fields.name) ?? ''];
  const descriptor: MediaDescriptor = { type: 'media_v1', cid, mime, size, name, key, iv };

  const { cids, ivs } = fields;
  if (!Array.isArray(cids) || !cids.length) return descriptor;
  if (cids.length > MEDIA_MAX_CHUNKS || !Array.isArray(ivs) || ivs.length !== cids.length) return null;
  return [...cids, ...ivs].every((entry) => typeof entry === 'string') ? { ...descriptor, cids, ivs } : null;
}

const parseTyped = (text: string, type: string): Fields | null => {
  const json = text.trim();
  return json.startsWith('{') && json.includes(type) ? parseFields(json) : null;
};

export const parseMediaDescriptor = (text: string): MediaDescriptor | null =>
  readMediaDescriptor(parseTyped(text, 'media_v1'));

export const serializeMediaDescriptor = (descriptor: MediaDescriptor): string => JSON.stringify(descriptor);

export function parsePendingMedia(text: string): PendingMediaDescriptor | null {
  const fields = parseTyped(text, 'pending_media_v1');
  const id = readNumber(fields?.id);
  if (fields?.type !== 'pending_media_v1' || id === undefined) return null;
  return {
    type: 'pending_media_v1',
    id,
    mime: readText(fields.mime) ?? '',
    size: readNumber(fields.size) ?? 0,
    name: readText(fields.name) ?? '',
    state: readOneOf(fields.state, ['queued', 'uploading']) ?? 'failed',
    progress: readNumber(fields.progress),
    error: readText(fields.error),
  };
}

export const serializePendingMedia = (pending: PendingMediaDescriptor): string => JSON.stringify(pending);
