/** What the message list asks for when the user does something to a message of the open thread. */
import type { ChatMessage, Did, MessageId } from '../foundation/records';

export type MessageActionsPort = {
  /** The emoji that is already the user's own is taken back. */
  sendReaction(did: Did, msgId: MessageId, emoji: string): Promise<void>;
  /** The reaction of a double tap. The bubble gets its short animation. */
  quickReactOnBubble(message: ChatMessage, bubble?: HTMLElement): void;
  beginReplyToMsg(message: ChatMessage, did?: Did): void;
  /** `msgId` is the one that both sides know the message by. */
  jumpToMessage(msgId: MessageId): void;
};

declare module '../foundation/app' {
  interface Services {
    messageActions: MessageActionsPort;
  }
}
