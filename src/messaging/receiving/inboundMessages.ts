/** Adds arriving messages to their conversations, here and in the other tabs, and sends "delivered" and "read" receipts for them. */
import type { Store } from '../../foundation/app';
import type { SharedClock } from '../../foundation/clock';
import { isGroupDid, sameDid } from '../../foundation/did';
import { senderDisplayName } from '../../foundation/displayNames';
import { hasExpired } from '../../foundation/expiry';
import type { ChatMessage, Did, MessageId } from '../../foundation/records';
import type { Gap } from '../../protocol/controls/messageControls';
import { clampMessageId, decodeEnvelope, limitText, splitSendingDetails } from '../../protocol/messageEnvelope';
import type { Arrival } from '../arrival';
import { messagesOf } from '../conversations';
import { latestTime } from '../messageClock';
import { isMissing, receiptKey } from '../messageGaps';
import { placeTaken, standingAt } from '../messageOrder';
import { findMessage, sharedIdOf } from '../messageReducers';
import { perFrame } from '../perFrame';
import { placeRows, type ThreadRow } from '../placeMessages';
import { clockTimeLabel } from '../wording/timeLabels';
import type { OtherTabs } from './otherTabs';
import type { Receipts } from './receipts';
import { type UnreadOptions, unreadOptions } from './unread';

type Deps = {
  store: Store;
  services: {
    otherTabs: Pick<OtherTabs, 'post' | 'postRead'>;
    mediaFiles: { forget(gone: readonly Pick<ChatMessage, 'text'>[]): Promise<unknown> };
    receipts: Pick<Receipts, 'arrived' | 'follow' | 'refuse' | 'wasRead' | 'wasRefused'>;
    unread: { bumpUnread(did: Did, options: UnreadOptions): void; maybeSendReceiptForThread(did: Did): void };
  };
  now(): number;
  clock: Pick<SharedClock, 'isSure'>;
};

export function createInboundMessages({ store, services, now, clock }: Deps) {
  const show = perFrame<ThreadRow & { follow?(): void }>((rows) => {
    for (const { follow } of rows) follow?.();
    const isRead = (message: ChatMessage) =>
      services.receipts.wasRead(message.senderDid, sharedIdOf(message), message.groupId);
    store.together(() => {
      for (const { threadDid, message } of placeRows(store, rows)) {
        services.otherTabs.post(threadDid, message);
        if (message.isSelf) continue;
        if (isRead(message)) services.otherTabs.postRead(threadDid, [message.id]);
        else services.unread.bumpUnread(threadDid, unreadOptions(message));
      }
    });
    const newest = new Map<Did, MessageId>();
    for (const { threadDid, message } of rows)
      if (!message.isSelf) newest.set(threadDid, Math.max(sharedIdOf(message), newest.get(threadDid) ?? 0));
    for (const [did, id] of newest) {
      services.receipts.arrived(did, id);
      services.unread.maybeSendReceiptForThread(did);
    }
  });

  /** Collects deleted files, because each search for other messages that use them goes through all messages. */
  const forget = perFrame<Pick<ChatMessage, 'text'>>((gone) => void services.mediaFiles.forget(gone));

  /**
   * Finds which messages of this author are missing before one that names `former` as its predecessor. None are if `former` is stored
   * here, or was sent before the user joined the group. If nothing of a member is stored here, their messages from before the first one
   * in the group are a gap of their own, which their app fills only with messages that the user never read.
   */
  const findGaps =
    (threadDid: Did, author: Did) =>
    (former: MessageId): readonly Gap[] => {
      const thread = messagesOf(store.get().conversations, threadDid);
      const first = isGroupDid(threadDid) ? (thread[0]?.id ?? former) : 0;
      const isEarlier = isGroupDid(threadDid) && former <= first;
      if (isEarlier || findMessage(thread, { msgId: former, author })) return [];
      const isBefore = (row: ChatMessage) =>
        !row.isSystem && sameDid(row.senderDid, author) && sharedIdOf(row) < former;
      const before = thread.findLast(isBefore);
      if (before) return [[sharedIdOf(before), former]];
      return first
        ? [
            [0, first - 1],
            [first, former],
          ]
        : [[0, former]];
    };

  return {
    /** Puts all messages that were added into the state before it returns. */
    flush: show.flush,

    /** Drops a message of a blocked person, and notes that nobody should ask for it later. */
    refuse(sent: string, { senderDid }: Arrival): void {
      const { text, former } = splitSendingDetails(sent);
      const { id } = decodeEnvelope(text);
      if (id !== undefined) services.receipts.refuse(senderDid, id, former);
    },

    /**
     * Adds a message to its conversation. One that has already expired is not shown, but its photo is deleted: an earlier page may have
     * shown the message and closed before it was stored.
     */
    add(sent: string, { delivery, senderDid, threadDid, fromMe, relayedAt }: Arrival): void {
      const { text: whole, former, place: claimedPlace, takenAt: claimedTime, editedAt } = splitSendingDetails(sent);
      const text = limitText(whole);
      const { id: claimedId, expireAt: claimedEnd } = decodeEnvelope(text);
      // The id may be in the future: ids only rise, and an earlier one may come from a clock that was ahead.
      const writtenAt = claimedId && Math.min(claimedId, claimedPlace ?? claimedId);
      // While the gateway doubts its own clock, the message takes the time that its writer gave it.
      const standsById = delivery.is_doubted && writtenAt !== undefined && writtenAt <= latestTime(now());
      const arrivedAt = standsById ? writtenAt : relayedAt;
      // A message that is sent again carries the time at which it first left. A false earlier time gains its writer nothing: it only
      // shortens the time for unsending the message.
      const takenAt = Math.min(claimedTime ?? arrivedAt, arrivedAt);
      const groupId = isGroupDid(threadDid) ? threadDid : undefined;
      // A message that was missing shows the time at which the gateway first accepted it. `cameLater` marks it if the user has written
      // since.
      const wasMissing = claimedId !== undefined && isMissing(receiptKey(senderDid, groupId), claimedId);
      const placedAt = wasMissing ? takenAt : arrivedAt;
      const id = clampMessageId(claimedId, placedAt);
      // If the writer's clock was ahead, `expireAt` is too late by the same time, unless the clock was corrected before the message
      // left.
      const aheadMs = writtenAt && claimedEnd && writtenAt < claimedEnd ? Math.max(0, writtenAt - id) : 0;
      const expireAt = claimedEnd && claimedEnd - aheadMs;
      if (!groupId && !fromMe && claimedId !== undefined && services.receipts.wasRefused(senderDid, claimedId)) return;
      const follow = () => {
        if (claimedId !== undefined && !fromMe)
          services.receipts.follow(senderDid, claimedId, former, groupId, findGaps(threadDid, senderDid));
      };
      if (clock.isSure() && hasExpired({ expireAt }, now())) {
        follow();
        forget.add({ text });
        return;
      }
      const left = claimedPlace ?? claimedId ?? id;
      // In a group, messages that are sent again do not keep their place: a member could insert a question above another member's
      // answer.
      const keepsPlace = standsById || (claimedTime !== undefined && !groupId);
      const place = keepsPlace ? Math.min(left, standsById ? latestTime(now()) : arrivedAt) : placeTaken(left, takenAt);
      const { contacts, myIdentity } = store.get();
      show.add({
        threadDid,
        follow,
        message: {
          id,
          ...(claimedId !== undefined && claimedId !== id && { claimedId }),
          takenAt,
          causalEntry: place === (claimedId ?? id) ? undefined : standingAt(place, senderDid),
          sender: senderDisplayName(senderDid, contacts, myIdentity),
          senderDid,
          text,
          ...(editedAt && { isEdited: true, editedAt }),
          time: clockTimeLabel(placedAt),
          isSelf: fromMe,
          expireAt,
          ...(groupId && { groupId }),
        },
      });
    },
  };
}

export type InboundMessages = ReturnType<typeof createInboundMessages>;

declare module '../../foundation/app' {
  interface Services {
    inboundMessages: InboundMessages;
  }
}
