/** What sending asks of subsystems that are built on top of it. */
import type { ChatMessage, Contact, Did, GroupId } from '../../foundation/records';
import type { RelayEnvelope } from '../../gateway/wire';
import type { Delivery } from './leave';

export type GroupSending = {
  /**
   * Encrypts for those who belong to the group at this moment, each of whom has the key by then or gets it right
   * behind. `former`: what was made of this text before, and may be there. Unless somebody has gone since, it is the
   * same one again. `id`: that of an envelope in whose place it goes.
   */
  buildGroupFanout(
    groupId: GroupId,
    text: string,
    options?: {
      notify?: boolean;
      service?: true;
      mentionedDids?: readonly Did[];
      former?: RelayEnvelope;
      id?: string;
    },
  ): Promise<{ recipients: readonly Did[]; fanout: RelayEnvelope }>;
  /** Texts that have left, for one member's device that never got them. `areRead`: they have read them on another one. */
  sendAgain(groupId: GroupId, to: Did, texts: readonly string[], areRead: boolean): Promise<void>;
  /** Keys, invitations and requests that still have to leave: to one person, or all. */
  flushSenderKeys(receiverDid?: Did): Promise<unknown>;
  /** A new session with this person has begun: their answers, and the questions to them, may be lost with the former one. */
  askAgain(did: Did): Promise<unknown>;
  /** Messages that came before their key. */
  drainDecryptRetries(): Promise<unknown>;
};

/** Answers those texts that ask it, and leaves the others alone. */
export type Assistant = {
  /** What the user has just written into a conversation, and nothing else: `delivery` says what becomes of it. */
  hear(thread: Contact, question: ChatMessage, delivery: Promise<Delivery>): void;
};

declare module '../../foundation/features' {
  interface Rooms {
    outbound: {
      groups?: GroupSending;
      /** Whether its rules are known as they are now, and not only as they were when the app was last open. */
      knowsGroup?(groupId: GroupId): boolean;
      assistant?: Assistant;
      /** What friends have yet to hear of Moments. */
      moments?: { flush(): Promise<unknown> };
      /** The user has sent this text into that conversation. */
      ownDevices?(did: Did, text: string): void;
    };
  }
}
