/** Puts what people wrote into their threads, here and in the other tabs, and tells them that it arrived. */
import type { Store } from '../../foundation/app';
import type { SharedClock } from '../../foundation/clock';
import { isGroupDid, sameDid } from '../../foundation/did';
import { senderDisplayName } from '../../foundation/displayNames';
import { hasExpired } from '../../foundation/expiry';
import type { ChatMessage, Did, MessageId } from '../../foundation/records';
import type { Gap } from '../../protocol/controls/messageControls';
import { clampMessageId, decodeEnvelope, limitText, splitPassage } from '../../protocol/messageEnvelope';
import type { Arrival } from '../arrival';
import { messagesOf } from '../conversations';
import { isMissing, receiptKey } from '../formerTexts';
import { latestTime } from '../messageClock';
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

  /** Each look for what else speaks of these files goes through all messages. */
  const forget = perFrame<Pick<ChatMessage, 'text'>>((gone) => void services.mediaFiles.forget(gone));

  /**
   * What is missing before a text that names `former`. Nothing if that one stands here, or left before the user came into the group. Where
   * a member has written nothing here yet, what they wrote before the first row is asked for by itself: see `owedTexts`.
   */
  const findGaps =
    (threadDid: Did, author: Did) =>
    (former: MessageId): readonly Gap[] => {
      const thread = messagesOf(store.get().conversations, threadDid);
      const first = isGroupDid(threadDid) ? (thread[0]?.id ?? former) : 0;
      const isEarlier = isGroupDid(threadDid) && former <= first;
      if (isEarlier || former > latestTime(now()) || findMessage(thread, { msgId: former, author })) return [];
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
    /** What was added stands in the state when this returns. */
    flush: show.flush,

    /** From somebody who is blocked. They are not asked for it later. */
    refuse(sent: string, { senderDid }: Arrival): void {
      const { text, former } = splitPassage(sent);
      const { id } = decodeEnvelope(text);
      if (id !== undefined) services.receipts.refuse(senderDid, id, former);
    },

    /**
     * What disappeared on its way leaves no trace. A photo may have been seen before: it comes once more when the page ended before
     * its message was stored.
     */
    add(sent: string, { delivery, senderDid, threadDid, fromMe, relayedAt }: Arrival): void {
      const { text: whole, former, place: claimedPlace, takenAt: claimedTime, editedAt } = splitPassage(sent);
      const text = limitText(whole);
      const { id: claimedId, expireAt: claimedEnd } = decodeEnvelope(text);
      // While the gateway doubts its clock, its writer has no other time than the id either.
      const standsById = delivery.is_doubted && claimedId !== undefined && claimedId <= latestTime(now());
      const arrivedAt = standsById ? claimedId : relayedAt;
      // When it first left, if it was sent again. An earlier time gives its writer nothing: they can unsend it for a shorter while.
      const takenAt = Math.min(claimedTime ?? arrivedAt, arrivedAt);
      const groupId = isGroupDid(threadDid) ? threadDid : undefined;
      // A text that was missing here shows the time at which the gateway first took it. `cameLater` marks it if the user has written since.
      const wasMissing = claimedId !== undefined && isMissing(receiptKey(senderDid, groupId), claimedId);
      const placedAt = wasMissing ? takenAt : arrivedAt;
      const id = clampMessageId(claimedId, placedAt);
      // A writer whose clock was ahead has counted from there, unless it was set right before the text left.
      const aheadMs = claimedId && claimedEnd && claimedId < claimedEnd ? Math.max(0, claimedId - id) : 0;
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
      // Not in a group: a member could slip a question in above an answer that somebody else has given.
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
