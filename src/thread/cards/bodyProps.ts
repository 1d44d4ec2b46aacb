/** The React props that a component gets to draw a card in a message, for each kind of card. */
import type { ChatMessage } from '../../foundation/records';
import type { StructuredBody } from '../../protocol/structuredBody';

type Bodies = {
  [K in StructuredBody['type']]: Extract<StructuredBody, { type: K }>;
};
export type BodyKind = keyof Bodies;
export type BodyProps<K extends BodyKind = BodyKind> = { body: Bodies[K]; message: ChatMessage };
