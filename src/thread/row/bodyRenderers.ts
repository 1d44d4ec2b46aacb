/**
 * How bodies are drawn that are no text: attachments and cards. A kind that no feature draws shows the line that the chat list
 * shows, too, so that a message is always something a person can read.
 */
import type { ComponentType } from 'react';
import type { ChatMessage, MediaDescriptor } from '../../foundation/records';
import type { PendingMediaDescriptor } from '../../protocol/media';
import type { MessageContent } from '../../protocol/messageContent';
import type { StructuredBody } from '../../protocol/structuredBody';

type Bodies = { media_v1: MediaDescriptor; pending_media_v1: PendingMediaDescriptor } & {
  [K in StructuredBody['type']]: Extract<StructuredBody, { type: K }>;
};
export type BodyKind = keyof Bodies;
export type BodyProps<K extends BodyKind = BodyKind> = { body: Bodies[K]; message: ChatMessage };

declare module '../../foundation/features' {
  interface Rooms {
    bodies: { readonly [K in BodyKind]?: ComponentType<BodyProps<K>> };
  }
}

/** Null for plain text. */
export const specialBody = ({ media, pendingMedia, card }: Readonly<MessageContent>): Bodies[BodyKind] | null =>
  media ?? pendingMedia ?? card ?? null;
