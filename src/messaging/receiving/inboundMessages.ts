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
import { batchPerScreenFrame } from '../batchPerScreenFrame';
import { messagesOf } from '../conversations';
import { latestTime } from '../messageClock';
import { isMissing, receiptKey } from '../messageGaps';
import { placeTaken, standingAt } from '../messageOrder';
import { findMessage, lowestId, sharedIdOf } from '../messageReducers';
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
  const show = batchPerScreenFrame<ThreadRow & { follow?(): void }>((rows) => {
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

  /**
   * Deletes the files of messages that have expired. Several messages are collected and handled by one call, because each call searches all
   * messages for others that use the same files.
   */
  const forget = batchPerScreenFrame<Pick<ChatMessage, 'text'>>((gone) => void services.mediaFiles.forget(gone));

  /**
   * Returns a function that finds out which messages of an author are missing here, as ranges of ids. Its parameter `former` is the message
   * that the author sent before the one that has just arrived. Nothing is missing if `former` is stored here, or was sent before the user
   * joined the group. If no earlier message of a group member is stored here, the ids are divided into two ranges, before and after the
   * group's first stored message. Of the first range, the member's app sends only messages that the user has not read on another device.
   */
  const findGaps =
    (threadDid: Did, author: Did) =>
    (former: MessageId): readonly Gap[] => {
      const thread = messagesOf(store.get().conversations, threadDid);
      const first = isGroupDid(threadDid) ? lowestId(thread) : 0;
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
    /** `add` adds messages to the state with a short delay. This function adds them immediately. */
    flush: show.flush,

    /** Drops a message of a blocked person. Notes its id, so that it does not count as missing. */
    refuse(sent: string, { senderDid }: Arrival): void {
      const { text, former } = splitSendingDetails(sent);
      const { id } = decodeEnvelope(text);
      if (id !== undefined) services.receipts.refuse(senderDid, id, former);
    },

    /**
     * Adds a message to its conversation. If it has expired by now, deletes its photo instead: the message may have arrived before, on a
     * page that loaded the photo and was closed before it stored the message.
     */
    add(sent: string, { delivery, senderDid, threadDid, fromMe, relayedAt }: Arrival): void {
      const { text: whole, former, place: claimedPlace, takenAt: claimedTime, editedAt } = splitSendingDetails(sent);
      const text = limitText(whole);
      const { id: claimedId, expireAt: claimedEnd } = decodeEnvelope(text);
      // A message's id and its place in the chat are both times. Use the earlier one as the time of writing, because the id may be in the
      // future: a writer's ids only rise, even after a fast clock was set back.
      const writtenAt = claimedId && Math.min(claimedId, claimedPlace ?? claimedId);
      // If the gateway doubted its own clock when it accepted the message, use the writer's time instead of the gateway's.
      const standsById = delivery.is_doubted && writtenAt !== undefined && writtenAt <= latestTime(now());
      const arrivedAt = standsById ? writtenAt : relayedAt;
      // A message that is sent again contains the time at which it was first sent. Its writer could claim an earlier time, but that would
      // only shorten the time in which the message can be unsent.
      const takenAt = Math.min(claimedTime ?? arrivedAt, arrivedAt);
      const groupId = isGroupDid(threadDid) ? threadDid : undefined;
      // A message that was missing shows the time at which the gateway first accepted it, and not the time of its arrival.
      const wasMissing = claimedId !== undefined && isMissing(receiptKey(senderDid, groupId), claimedId);
      const placedAt = wasMissing ? takenAt : arrivedAt;
      const id = clampMessageId(claimedId, placedAt);
      // `expireAt` was computed with the writer's clock. If that clock was ahead, subtract the difference. But if `expireAt` is before the
      // time of writing, the writer's clock had been set back by then, so `expireAt` is right.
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
      // In a group, a message that is sent again does not get its earlier place back. Otherwise a member could insert a new question
      // above another member's answer.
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
