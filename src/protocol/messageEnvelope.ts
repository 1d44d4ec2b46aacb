/**
 * The content of a message before it is encrypted: either only its body, or JSON with the body, id, expiry, quoted message, mentions,
 * forward mark and `SendingDetails`. The keys of the JSON are short and have a fixed order.
 */
import { cutText } from '../foundation/characters';
import { sharedNow } from '../foundation/clock';
import { normalizeDid } from '../foundation/did';
import { MAX_PERSON_NAME_LENGTH_IN_MESSAGES } from '../foundation/nickname';
import { type Fields, parseFields, readFields, readLine, readList, readText, readTime } from '../foundation/readers';
import type { Did, MessageId, Time } from '../foundation/records';

/** Before encryption, a message begins with this if it is JSON with several fields, and not only plain text. */
export const ENVELOPE_PREFIX = '__hv:msg:v1:';
/**
 * The largest accepted difference between a message id, which is a time in milliseconds, and the time at which the
 * gateway accepted the message.
 */
export const MAX_UNCORRECTED_MESSAGE_TIME_ERROR_MS = 300_000;
/** For this long after a message was sent, its writer can unsend it: it is then deleted for everybody. */
export const RECALL_WINDOW_MS = 120_000;
export const EDIT_WINDOW_MS = 120_000;

/**
 * The maximum length of a message in characters. If a received message is more than about twice as long, it is cut. A conversation is one
 * database record of at most 127 MB, which has to hold a thousand messages of this length.
 */
export const MAX_MESSAGE_TEXT_LENGTH = 16_000;

/** No group has so many members, so a longer list of mentions is an attack. Only its beginning is read. */
const MAX_MENTIONS_READ_PER_MESSAGE = 1_000;

export type QuotedMessage = { id: MessageId; senderDid: Did; senderName: string; text: string };

export type RichMessage = {
  /** The body of a message: plain text, or the JSON of an attachment or card. */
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
    f: forward && { sn: forward.senderName.slice(0, MAX_PERSON_NAME_LENGTH_IN_MESSAGES) },
  };
  return ENVELOPE_PREFIX + JSON.stringify(fields);
}

/**
 * Details that are added when a message leaves the device. `former` is the id of the message that its writer sent before it. Messages are
 * sorted by their ids, which are times; if this one is sorted by another time, `place` is that time. A message that is sent again also
 * carries the time at which the gateway first accepted it, and that of its last edit, because earlier edits may arrive later.
 */
export type SendingDetails = { former?: MessageId; place?: Time; takenAt?: Time; editedAt?: Time };

/**
 * Adds the `SendingDetails`, such as the message's place, to an encoded message. The reader's app removes them again, so that a message
 * that is sent twice has the same text both times.
 */
export function withSendingDetails(text: string, { former, place, takenAt, editedAt }: SendingDetails): string {
  if (!text.startsWith(ENVELOPE_PREFIX)) return text;
  const fields = Object.entries({ p: former, l: place, t: takenAt, e: editedAt }).filter(
    ([, value]) => value !== undefined,
  );
  return `${text.slice(0, -1)}${fields.map(([key, value]) => `,"${key}":${value}`).join('')}}`;
}

export function splitSendingDetails(sent: string): SendingDetails & { text: string } {
  if (!sent.startsWith(ENVELOPE_PREFIX)) return { text: sent };
  const [end, ...digits] = /(?:,"p":(\d{1,15}))?(?:,"l":(\d{1,15}))?(?:,"t":(\d{1,15}))?(?:,"e":(\d{1,15}))?\}$/.exec(
    sent,
  ) ?? [''];
  const [former, place, takenAt, editedAt] = digits.map((one) => (one ? Number(one) : undefined));
  return { text: `${sent.slice(0, -end.length)}}`, former, place, takenAt, editedAt };
}

const didOrRaw = (text: string) => normalizeDid(text) || text;

/** Reads the name of a sender. Returns an empty text for a DID, which is no name to show. */
const readName = (value: unknown) => {
  const name = readLine(value, MAX_PERSON_NAME_LENGTH_IN_MESSAGES) ?? '';
  return /^did:/i.test(name) ? '' : name;
};

function readReply(fields: Fields | null): QuotedMessage | undefined {
  const [id, senderDid] = [readTime(fields?.id), readText(fields?.sd)];
  if (!fields || id === undefined || senderDid === undefined) return undefined;
  return { id, senderDid: didOrRaw(senderDid), senderName: readName(fields.sn), text: readText(fields.t) ?? '' };
}

/** Reads the encoded text of a message. If the text has another format, all of it becomes the body. */
export function decodeEnvelope(text: string): RichMessage {
  const fields = text.startsWith(ENVELOPE_PREFIX) ? parseFields(text.slice(ENVELOPE_PREFIX.length)) : null;
  if (!fields) return { body: text };
  const forwardedFrom = readLine(readFields(fields.f)?.sn, MAX_PERSON_NAME_LENGTH_IN_MESSAGES);
  return {
    body: readText(fields.b) ?? text,
    id: readTime(fields.i),
    expireAt: readTime(fields.x),
    reply: readReply(readFields(fields.r)),
    mentions: readList(fields.m, MAX_MENTIONS_READ_PER_MESSAGE, (entry) => readText(entry))
      ?.map(didOrRaw)
      .filter(Boolean),
    forward: forwardedFrom ? { senderName: forwardedFrom } : undefined,
  };
}

/**
 * Used when a quoted message was unsent or has expired: removes its text from a message that quotes it. The name of the quoted writer
 * stays.
 */
export function emptyQuote(text: string): string {
  const { reply, ...message } = decodeEnvelope(text);
  return reply?.text ? encodeRichMessage({ ...message, reply: { ...reply, text: '' } }) : text;
}

/** If a message from a peer is too long to be stored, cuts its text. */
export function limitText(text: string): string {
  // Quoted messages, mentions and escaped characters also need space, so the encoded message may be twice as long as its text.
  if (text.length <= 2 * MAX_MESSAGE_TEXT_LENGTH) return text;
  const { body, id, expireAt } = decodeEnvelope(text);
  const cutAt = (length: number) => encodeRichMessage({ body: `${body.slice(0, length)}…`, id, expireAt });
  const short = cutAt(MAX_MESSAGE_TEXT_LENGTH);
  // Nobody types control characters, but in JSON, each takes six characters. A text full of them is still too long, so cut more of it.
  return short.length < 3 * MAX_MESSAGE_TEXT_LENGTH ? short : cutAt(MAX_MESSAGE_TEXT_LENGTH / 3);
}

/**
 * The time at which a message disappears; undefined if it stays. This function is called for all messages of a conversation, so it only
 * parses those that have such a time.
 */
export const envelopeExpiry = (text: string): number | undefined =>
  text.includes('"x":') ? decodeEnvelope(text).expireAt : undefined;

/**
 * The id under which a received message is stored: the one that its sender gave it, or `now` if the two differ too much. `now` is the time
 * at which the gateway accepted the message, so a message that waited there for days keeps its id.
 */
export const clampMessageId = (claimedId: unknown, now = sharedNow()): MessageId => {
  const id = readTime(claimedId);
  return id !== undefined && Math.abs(id - now) <= MAX_UNCORRECTED_MESSAGE_TIME_ERROR_MS ? id : now;
};

const isWithinWindow =
  (windowMs: number) =>
  (sentAtMs: number, now = sharedNow()) =>
    Number.isFinite(sentAtMs) && sentAtMs <= now && now - sentAtMs <= windowMs;

/** Whether a message that was sent at the time `sentAtMs` can still be unsent at the time `now`. */
export const withinRecallWindow = isWithinWindow(RECALL_WINDOW_MS);
/** Whether a message that was sent at the time `sentAtMs` can still be edited at the time `now`. */
export const withinEditWindow = isWithinWindow(EDIT_WINDOW_MS);
