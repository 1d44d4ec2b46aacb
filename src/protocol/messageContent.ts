/** What a message's text holds. Parsed once per message, however often lists and searches ask. */
import type { MediaDescriptor } from '../foundation/records';
import { type ControlMessage, parseControlMessage } from './controlMessage';
import { type PendingMediaDescriptor, parseBrokenMedia, parseMediaDescriptor, parsePendingMedia } from './media';
import { decodeEnvelope, type RichMessage } from './messageEnvelope';
import { parseStructuredBody, type StructuredBody } from './structuredBody';

/** The envelope's fields, and at most one of the others; none for plain text. */
export type MessageContent = RichMessage & {
  control?: ControlMessage;
  media?: MediaDescriptor;
  pendingMedia?: PendingMediaDescriptor;
  card?: StructuredBody;
};

/** Messages are never changed, only replaced, so an entry holds as long as its message. */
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

/** Whether it speaks of a file that is still on its way. */
export const isFilePending = (message: { readonly text: string }): boolean =>
  messageContent(message).pendingMedia !== undefined;

/** What somebody wrote in their own words: none for attachments, cards and control messages. */
export function plainTextOf(message: { readonly text: string }): string | undefined {
  const { body, control, media, pendingMedia, card } = messageContent(message);
  return control || media || pendingMedia || card ? undefined : body;
}
