/** Parses the content of a message. The result is cached, because lists and searches ask for it often. */
import type { MediaDescriptor } from '../foundation/records';
import { type ControlMessage, parseControlMessage } from './controlMessage';
import { type PendingMediaDescriptor, parseBrokenMedia, parseMediaDescriptor, parsePendingMedia } from './media';
import { decodeEnvelope, type RichMessage } from './messageEnvelope';
import { parseStructuredBody, type StructuredBody } from './structuredBody';

/**
 * The content of a message: its own fields, and at most one of control, media, pendingMedia and card. A plain text has
 * none of these four.
 */
export type MessageContent = RichMessage & {
  control?: ControlMessage;
  media?: MediaDescriptor;
  pendingMedia?: PendingMediaDescriptor;
  card?: StructuredBody;
};

/** Message objects are never changed, only replaced, so the cached content stays valid. */
const parsed = new WeakMap<object, MessageContent>();

function parse(text: string): MessageContent {
  const control = parseControlMessage(text);
  if (control) return { body: text, control };
  const envelope = decodeEnvelope(text);
  const media = parseMediaDescriptor(envelope.body) ?? parseBrokenMedia(envelope.body);
  if (media) return { ...envelope, media };
  const pendingMedia = parsePendingMedia(envelope.body);
  if (pendingMedia) return { ...envelope, pendingMedia };
  const card = parseStructuredBody(envelope.body);
  return card ? { ...envelope, card } : envelope;
}

export function messageContent(message: { readonly text: string }): Readonly<MessageContent> {
  const content = parsed.get(message) ?? parse(message.text);
  parsed.set(message, content);
  return content;
}

/** Whether the message's file is still being uploaded. */
export const isFilePending = (message: { readonly text: string }): boolean =>
  messageContent(message).pendingMedia !== undefined;

/** The text that a person typed; undefined for attachments, cards (such as a location), signals and notices. */
export function plainTextOf(message: { readonly text: string }): string | undefined {
  const { body, control, media, pendingMedia, card } = messageContent(message);
  return control || media || pendingMedia || card ? undefined : body;
}
