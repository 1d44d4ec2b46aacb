/**
 * How cards are drawn. A kind that no feature draws shows the line that the chat list shows, too, so that a message is always
 * something a person can read.
 */
import type { ComponentType } from 'react';
import type { ChatMessage } from '../../foundation/records';
import type { StructuredBody } from '../../protocol/structuredBody';

type Bodies = {
  [K in StructuredBody['type']]: Extract<StructuredBody, { type: K }>;
};
export type BodyKind = keyof Bodies;
export type BodyProps<K extends BodyKind = BodyKind> = { body: Bodies[K]; message: ChatMessage };

declare module '../../foundation/features' {
  interface Rooms {
    bodies: { readonly [K in BodyKind]?: ComponentType<BodyProps<K>> };
  }
}
