/**
 * The text that carries a chat message inside its encryption: the bare body, or the body together with the message's id, expiry,
 * quoted message, mentions and forward mark. Keys are short and their order is fixed.
 */
import { cutText } from '../foundation/characters';
import { sharedNow } from '../foundation/clock';
import { normalizeDid } from '../foundation/did';
import { MAX_TOLD_NAME_LENGTH } from '../foundation/nickname';
import { type Fields, parseFields, readFields, readLine, readList, readText, readTime } from '../foundation/readers';
import type { Did, MessageId, Time } from '../foundation/records';

export const ENVELOPE_PREFIX = '__hv:msg:v1:';
/** Farthest that a claimed message id may lie from the time at which the gateway took the message. */
export const MESSAGE_ID_SKEW_MS = 300_000;
export const RECALL_WINDOW_MS = 120_000;
export const EDIT_WINDOW_MS = 120_000;

/**
 * Longer ones cannot be written, and are cut when somebody sends them all the same. A conversation is one record of the
 * database, of 127 MB at most: a thousand of the longest have to fit, or nothing would be saved any more.
 */
export const MAX_TEXT_LENGTH = 16_000;

/** More than any group has members; a longer list is somebody's prank. */
const MAX_MENTIONS = 1_000;

export type QuotedMessage = { id: MessageId; senderDid: Did; senderName: string; text: string };

export type RichMessage = {
  /** Plain text, or the JSON of an attachment or card. */
  body: string;
  id?: MessageId;
  reply?: QuotedMessage;
  mentions?: Did[];
  forward?: { senderName: string };
  expireAt?: Time;
};

export function encodeRichMessage({ body, id, reply, mentions = [], forward, expireAt }: RichMessage): string {
  const mentioned = mentions.filter(Boolean);
  if (!reply && !forward && !mentioned.length && id === undefined && expireAt === undefined) return body;
  const fields = {
    b: body,
    i: readTime(id),
    x: readTime(expireAt),
    r: reply && { id: reply.id, sd: reply.senderDid, sn: reply.senderName, t: cutText(reply.text, 160) },
    m: mentioned.length ? mentioned : undefined,
    f: forward && { sn: forward.senderName.slice(0, MAX_TOLD_NAME_LENGTH) },
  };
  return ENVELOPE_PREFIX + JSON.stringify(fields);
}

/**
 * The text that left before this one, and where this one stands, if not at its id. If it was sent before, also when the gateway first took
 * it, and when it was last edited: earlier edits may come after it.
 */
export type Passage = { former?: MessageId; place?: Time; takenAt?: Time; editedAt?: Time };

/** Put behind the rest, and taken off again by its reader: two copies of one text stay the same. */
export function withPassage(text: string, { former, place, takenAt, editedAt }: Passage): string {
  if (!text.startsWith(ENVELOPE_PREFIX)) return text;
  const fields = Object.entries({ p: former, l: place, t: takenAt, e: editedAt }).filter(
    ([, value]) => value !== undefined,
  );
  return `${text.slice(0, -1)}${fields.map(([key, value]) => `,"${key}":${value}`).join('')}}`;
}

export function splitPassage(sent: string): Passage & { text: string } {
  if (!sent.startsWith(ENVELOPE_PREFIX)) return { text: sent };
  const [end, ...digits] = /(?:,"p":(\d{1,15}))?(?:,"l":(\d{1,15}))?(?:,"t":(\d{1,15}))?(?:,"e":(\d{1,15}))?\}$/.exec(
    sent,
  ) ?? [''];
  const [former, place, takenAt, editedAt] = digits.map((one) => (one ? Number(one) : undefined));
  return { text: `${sent.slice(0, -end.length)}}`, former, place, takenAt, editedAt };
}

const didOrRaw = (text: string) => normalizeDid(text) || text;

/** A sender's name as others may show it: never a DID. */
const readName = (value: unknown) => {
  const name = readLine(value, MAX_TOLD_NAME_LENGTH) ?? '';
  return /^did:/i.test(name) ? '' : name;
};

function readReply(fields: Fields | null): QuotedMessage | undefined {
  const [id, senderDid] = [readTime(fields?.id), readText(fields?.sd)];
  if (!fields || id === undefined || senderDid === undefined) return undefined;
  return { id, senderDid: didOrRaw(senderDid), senderName: readName(fields.sn), text: readText(fields.t) ?? '' };
}

/** Anything that is no envelope is a body. */
export function decodeEnvelope(text: string): RichMessage {
  const fields = text.startsWith(ENVELOPE_PREFIX) ? parseFields(text.slice(ENVELOPE_PREFIX.length)) : null;
  if (!fields) return { body: text };
  const forwardedFrom = readLine(readFields(fields.f)?.sn, MAX_TOLD_NAME_LENGTH);
  return {
    body: readText(fields.b) ?? text,
    id: readTime(fields.i),
    expireAt: readTime(fields.x),
    reply: readReply(readFields(fields.r)),
    mentions: readList(fields.m, MAX_MENTIONS, (entry) => readText(entry))
      ?.map(didOrRaw)
      .filter(Boolean),
    forward: forwardedFrom ? { senderName: forwardedFrom } : undefined,
  };
}

/** The same text, of whose quote only the name is left. */
export function emptyQuote(text: string): string {
  const { reply, ...message } = decodeEnvelope(text);
  return reply?.text ? encodeRichMessage({ ...message, reply: { ...reply, text: '' } }) : text;
}

/** A text as it came from a peer, made short enough to be kept. */
export function limitText(text: string): string {
  // Quotes, mentions and escapes take some room too.
  if (text.length <= 2 * MAX_TEXT_LENGTH) return text;
  const { body, id, expireAt } = decodeEnvelope(text);
  const cutAt = (length: number) => encodeRichMessage({ body: `${body.slice(0, length)}…`, id, expireAt });
  const short = cutAt(MAX_TEXT_LENGTH);
  // Quotes and line breaks take two characters, and what nobody types takes six.
  return short.length < 3 * MAX_TEXT_LENGTH ? short : cutAt(MAX_TEXT_LENGTH / 3);
}

/** A long history is asked for this: whatever has no expiry, as nearly all texts, is not read at all. */
export const envelopeExpiry = (text: string): number | undefined =>
  text.includes('"x":') ? decodeEnvelope(text).expireAt : undefined;

/**
 * The id under which an inbound message is filed. `now` is the time at which the gateway took the message, so that one which
 * waited for days keeps the id that its sender uses for it.
 */
export const clampMessageId = (claimedId: unknown, now = sharedNow()): MessageId => {
  const id = readTime(claimedId);
  return id !== undefined && Math.abs(id - now) <= MESSAGE_ID_SKEW_MS ? id : now;
};

const within =
  (windowMs: number) =>
  (sentAtMs: number, now = sharedNow()) =>
    Number.isFinite(sentAtMs) && sentAtMs <= now && now - sentAtMs <= windowMs;

/**
 * May a message with this id still be unsent? For a request that came in, `now` is the later of the id and the time at which the
 * gateway took the request: the sender's clock may be a few seconds fast, and the request may have waited.
 */
export const withinRecallWindow = within(RECALL_WINDOW_MS);
/** The same for a new text. */
export const withinEditWindow = within(EDIT_WINDOW_MS);
