/** What the code for sending needs from features that are built on top of it, such as groups. */
import type { ChatMessage, Contact, Did, GroupId } from '../../foundation/records';
import type { RelayEnvelope } from '../../gateway/wire';
import type { SendResult } from './entrySender';

export type GroupSending = {
  /**
   * Encrypts a text for the present members of a group. Members who lack the key get it right afterwards. `earlierEnvelope`: the envelope
   * of an earlier attempt, which is used again unless a member has left since. `id`: the id for the new envelope.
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
  /**
   * Sends messages again to one member, whose device never received them. `areRead`: the member has already read them on another device.
   */
  sendAgain(groupId: GroupId, to: Did, texts: readonly string[], areRead: boolean): Promise<void>;
  /** Sends the group keys, invitations and requests that wait, either to one person or to everybody. */
  flushSenderKeys(receiverDid?: Did): Promise<unknown>;
  /**
   * Sends requests for keys, messages and membership again to a person who has begun a new session, because the requests or their answers
   * may be lost with the old session.
   */
  askAgain(did: Did): Promise<unknown>;
  /** Tries again to decrypt group messages that arrived before their key. */
  drainDecryptRetries(): Promise<unknown>;
};

/** The assistant answers messages that are addressed to it, and ignores all others. */
export type Assistant = {
  /**
   * Called with each message that the user has typed into a conversation, but not with forwarded or shared ones. `sending` resolves with
   * whether the message was sent.
   */
  hear(thread: Contact, question: ChatMessage, sending: Promise<SendResult>): void;
};

declare module '../../foundation/features' {
  interface ExtensionPoints {
    outbound: {
      groups?: GroupSending;
      /**
       * Whether this device knows the group's present rules. Right after the start, it only knows those from when the app was last open.
       */
      knowsGroup?(groupId: GroupId): boolean;
      assistant?: Assistant;
      /** Sends posts, comments, likes and deletions that friends have not received yet. */
      moments?: { flush(): Promise<unknown> };
      /**
       * Copies the user's message to their other devices. Called with each message to a group, and with a message to a single person if the
       * gateway accepts it at the first attempt.
       */
      ownDevices?(did: Did, text: string): void;
    };
  }
}
