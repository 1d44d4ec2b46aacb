/** What sending asks of subsystems that are built on top of it. */
import type { Contact, Did, GroupId } from '../../foundation/records';
import type { RelayEnvelope } from '../../gateway/wire';

export type GroupSending = {
  /** My key for the group, to those members who have not had it. */
  shareSenderKeyToMembers(groupId: GroupId, memberDids: readonly Did[]): Promise<void>;
  buildGroupFanout(
    groupId: GroupId,
    groupName: string,
    memberDids: readonly Did[],
    text: string,
    options?: { notify?: boolean; mentionedDids?: readonly Did[] },
  ): Promise<RelayEnvelope>;
  /** Keys that some members, or this one, still have to get. */
  flushSenderKeys(receiverDid?: Did): Promise<unknown>;
  /** Messages that came before their key. */
  drainDecryptRetries(): Promise<unknown>;
};

/** Hears every text that the user sends, answers those that ask it, and leaves the others alone. */
export type Assistant = { hear(thread: Contact, body: string): void };

declare module '../../foundation/features' {
  interface Rooms {
    outbound: { groups?: GroupSending; assistant?: Assistant };
  }
}
