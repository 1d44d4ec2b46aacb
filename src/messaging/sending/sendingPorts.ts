/** What sending needs from subsystems that are built on top of it. */
import type { ChatMessage, Contact, Did, GroupId } from '../../foundation/records';
import type { RelayEnvelope } from '../../gateway/wire';
import type { SendResult } from './leave';

export type GroupSending = {
  /**
   * Encrypts for the present members. Those who lack the key get it right after this. `former`: the envelope of an earlier attempt, which
   * is used again unless a member has left since. `id`: the id for the new envelope.
   */
  buildGroupFanout(
    groupId: GroupId,
    text: string,
    options?: {
      notify?: boolean;
      service?: true;
      mentionedDids?: readonly Did[];
      earlierEnvelope?: RelayEnvelope;
      id?: string;
    },
  ): Promise<{ recipients: readonly Did[]; fanout: RelayEnvelope }>;
  /** Sends messages again to one member's device that never got them. `areRead`: the member has read them on another device. */
  sendAgain(groupId: GroupId, to: Did, texts: readonly string[], areRead: boolean): Promise<void>;
  /** Sends waiting group keys, invitations and requests: to one person, or to everybody. */
  flushSenderKeys(receiverDid?: Did): Promise<unknown>;
  /** Repeats questions to a person who began a new session, because the questions or their answers may be lost with the old one. */
  askAgain(did: Did): Promise<unknown>;
  /** Decrypts group messages that arrived before their key. */
  drainDecryptRetries(): Promise<unknown>;
};

/** Answers messages that ask it, and ignores all others. */
export type Assistant = {
  /** Gets what the user has just typed into a conversation, and nothing else. `delivery` resolves with what became of the message. */
  hear(thread: Contact, question: ChatMessage, delivery: Promise<SendResult>): void;
};

declare module '../../foundation/features' {
  interface ExtensionPoints {
    outbound: {
      groups?: GroupSending;
      /** Whether the group's present rules are known, and not only those from when the app was last open. */
      knowsGroup?(groupId: GroupId): boolean;
      assistant?: Assistant;
      /** Sends the news of Moments that friends have yet to get. */
      moments?: { flush(): Promise<unknown> };
      /** Called with every message that the user has sent, to show it on their other devices. */
      ownDevices?(did: Did, text: string): void;
    };
  }
}
