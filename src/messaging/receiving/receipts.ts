/**
 * Tells people which of their messages have arrived on this device, and which its user has read. A receipt covers all earlier messages.
 * So while a delivery could not be processed, receipts only name messages from before it. This file notes which receipts are due, and
 * `receiptSender` sends them.
 */
import type { Store } from '../../foundation/app';
import { normalizeDid } from '../../foundation/did';
import type { Did, GroupId, MessageId } from '../../foundation/records';
import { type Gap, isInGap } from '../../protocol/controls/messageControls';
import { hasAnswered, takesSignals } from '../contactList';
import { messagesOf } from '../conversations';
import {
  closeGaps,
  forgetUnseen,
  lastStored,
  missingFrom,
  noteArrived,
  noteRefused,
  noteStored,
  noteUnseen,
  readReceiptKey,
  receiptKey,
  unseenFrom,
  wasRefused,
  writersToAsk,
} from '../messageGaps';
import { findMessage, sharedIdOf } from '../messageReducers';
import type { SendControl } from '../sending/sendControl';
import { isConnected, type Session } from '../session';
import type { StateSaver } from '../stored/stateSaver';
import type { DeliveryQueue } from './deliveryQueue';
import type { OtherDevice } from './otherDevice';
import type { PresenceGuard } from './presenceGuard';
import { createReceiptSender, ID_BEFORE_ALL_MESSAGES } from './receiptSender';
import { createStoredReceipts } from './storedReceipts';

/** This long after a login, the gateway has delivered everything that it has kept for the user. */
const GIVE_UP_FAILED_DELIVERIES_IF_NOT_RESENT_AFTER_LOGIN_WITHIN_MS = 30_000;

type Deps = {
  store: Store;
  services: {
    sendControl: SendControl;
    session: { gateway: Pick<Session['gateway'], 'isReady'> } | null;
    presenceGuard: Pick<PresenceGuard, 'mayAnswer' | 'whenMayAnswer'>;
    otherDevice: Pick<OtherDevice, 'mayTell' | 'mayActForAccount'>;
    deliveryQueue: Pick<DeliveryQueue, 'isOpen'>;
    stateSaver: Pick<StateSaver, 'onSaved'>;
  };
  now(): number;
};

export function createReceipts({ store, services, now }: Deps) {
  const stored = createStoredReceipts();
  /** Messages that have arrived but are not stored in their conversation yet. They do not count as missing. */
  const beingStored = new Set<string>();
  /**
   * The newest message that has arrived from each person since the app started. Messages from before the start are left out, because
   * nobody knows whether they arrived before or after a delivery that failed.
   */
  const newest = new Map<Did, MessageId>();
  /**
   * For each person, their deliveries that could not be processed. Once the app goes on with the person's later deliveries, `before` is the
   * newest message that arrived before the failed ones. Receipts cover no later message.
   */
  const failedDeliveries = new Map<Did, { deliveries: Set<string>; before?: MessageId }>();
  /** Deliveries that failed before the last login and that the gateway has not sent again since, each with its sender. */
  let awaited = new Map<string, Did>();
  let gone: ReturnType<typeof setTimeout> | undefined;
  const nameOf = (from: string, id: MessageId) => `${from} ${id}`;
  function isStored(from: string, id: MessageId): boolean {
    const { peerDid: author, groupId } = readReceiptKey(from);
    const thread = messagesOf(store.get().conversations, groupId ?? author);
    return !beingStored.has(nameOf(from, id)) && findMessage(thread, { msgId: id, author }) !== undefined;
  }
  const sender = createReceiptSender({ store, services, now, stored, newest, failedDeliveries, isStored });
  const { send, sendSoon, resendReceipt } = sender;

  /**
   * To be called when the user has read messages. Sends "read" receipts to their authors. For each author, `upToByDid` has the id of the
   * latest message that was read.
   */
  function readAll(upToByDid: ReadonlyMap<Did, MessageId>, groupId?: GroupId): void {
    const read = [...upToByDid].filter(([did]) => takesSignals(store.get().contacts, did));
    if (!read.length) return;
    const due = read.map(([did, upTo]) => [receiptKey(did, groupId), upTo] as const);
    for (const [from, upTo] of due) if (forgetUnseen(from, upTo)) resendReceipt(from);
    stored.raiseRead(Object.fromEntries(due), () => sendSoon('read'));
  }

  return {
    send,
    readAll,
    read: (peerDid: Did, upTo: MessageId, groupId?: GroupId): void => readAll(new Map([[peerDid, upTo]]), groupId),

    /**
     * Called when the user has read messages in another tab. If an earlier receipt already covers such a message, the message arrived late
     * and needs a new receipt. The other tab may not know that, because changes of local storage reach other tabs with a delay.
     */
    readElsewhere(upToByDid: ReadonlyMap<Did, MessageId>, groupId?: GroupId): void {
      if (!store.get().isCryptoLeader) return;
      for (const [did, upTo] of upToByDid) {
        const from = receiptKey(did, groupId);
        if (forgetUnseen(from, upTo) || upTo <= (stored.load('told')[from] ?? 0)) resendReceipt(from);
      }
    },

    /**
     * Whether the user has already read this message. It arrives again if the page was closed after the user had read it, and before it was
     * stored.
     */
    wasRead(peerDid: Did, id: MessageId, groupId?: GroupId): boolean {
      const from = receiptKey(peerDid, groupId);
      return id <= (stored.load('read')[from] ?? 0) && !isInGap(unseenFrom(from), id);
    },

    /**
     * To be called before a message is shown. Finds out whether earlier messages of its writer are missing. `former` is the message that
     * the writer sent before this one.
     */
    follow(
      peerDid: Did,
      id: MessageId,
      former: MessageId | undefined,
      groupId?: GroupId,
      findGaps: (former: MessageId) => readonly Gap[] = (last) => [[0, last]],
    ): void {
      const from = receiptKey(peerDid, groupId);
      const isNew = noteArrived(from, id, former, (last) =>
        beingStored.has(nameOf(from, last)) ? [] : findGaps(last),
      );
      beingStored.add(nameOf(from, id));
      if (isNew && id <= (stored.load('read')[from] ?? 0)) noteUnseen(from, id, former);
      services.stateSaver.onSaved(() => {
        beingStored.delete(nameOf(from, id));
        const isNews = noteStored(from, id, former);
        const asks = groupId && hasAnswered(store.get(), groupId) && missingFrom(from, Number.POSITIVE_INFINITY).length;
        if (asks) stored.raise('arrived', from, ID_BEFORE_ALL_MESSAGES);
        if (isNews || asks) resendReceipt(from);
        // The user may have read the message before it was stored. Its "read" receipt has waited for that.
        else if (id <= (stored.load('read')[from] ?? 0)) sendSoon('read');
      });
    },

    /** Notes a message of a blocked person, so that it never counts as read, and does not count as missing either. */
    refuse(peerDid: Did, id: MessageId, former: MessageId | undefined): void {
      noteRefused(normalizeDid(peerDid), id);
      this.follow(peerDid, id, former, undefined, () => []);
    },

    /** The person's app cannot send more of the missing messages in these ranges, so this device stops asking for them. */
    closeGaps(peerDid: Did, gaps: readonly Gap[], groupId?: GroupId): void {
      if (!store.get().isCryptoLeader) return;
      const from = receiptKey(peerDid, groupId);
      services.stateSaver.onSaved(() => {
        closeGaps(from, gaps);
        // A friend's app learns nothing from another receipt, because all that was missing has reached the user's other device or is gone. And
        // it would write to this device from then on, although the user may have moved on to the other one meanwhile.
        if (groupId) resendReceipt(from);
      });
    },

    /**
     * Whether this message must not be shown when it arrives, because it was unsent before, or first arrived while its writer was blocked.
     */
    wasRefused: (peerDid: Did, id: MessageId): boolean => wasRefused(normalizeDid(peerDid), id),

    /** To be called when a person's message has been added to the conversation. Sends a "delivered" receipt once the message is stored. */
    arrived(peerDid: Did, id: MessageId): void {
      const did = normalizeDid(peerDid);
      if (!takesSignals(store.get().contacts, did)) return;
      // If an earlier receipt already covers this message, the person's app has sent it late or again, and expects a new receipt.
      if (sender.isCovered(did, id)) resendReceipt(did);
      newest.set(did, Math.max(id, newest.get(did) ?? 0));
      // The receipt waits until the message is stored. If this device sent the receipt first and then lost the message, the writer's app
      // would never send the message again.
      services.stateSaver.onSaved(() => {
        stored.raise('arrived', did, id);
        sendSoon('delivered');
      });
    },

    /**
     * To be called when a person has begun a new session, perhaps on another device. Earlier receipts may have gone to the person's
     * former device, so the latest one is sent again.
     */
    sayAgain(peerDid: Did): void {
      const theirs = messagesOf(store.get().conversations, peerDid).filter(
        ({ isSelf, isSystem }) => !isSelf && !isSystem,
      );
      if (theirs.length) this.arrived(peerDid, Math.max(...theirs.map(sharedIdOf)));
    },

    /**
     * To be called when a delivery from this person could not be processed. Until it was processed, receipts only name messages from before
     * it.
     */
    noteFailedDelivery(did: Did, deliveryId: string): void {
      const entry = failedDeliveries.get(did) ?? { deliveries: new Set() };
      entry.deliveries.add(deliveryId);
      failedDeliveries.set(did, entry);
      awaited.delete(deliveryId);
    },

    /**
     * To be called after each login. Asks again for missing messages. Also gives up failed deliveries that do not arrive again after this
     * login, because the gateway does not have them.
     */
    loggedIn(): void {
      for (const { from, latest } of writersToAsk(now())) {
        resendReceipt(from);
        // The last page may have been closed before it stored the latest messages.
        const upTo = readReceiptKey(from).groupId ? 0 : lastStored(from, latest, (id) => isStored(from, id));
        stored.raise('arrived', from, Math.max(ID_BEFORE_ALL_MESSAGES, upTo));
      }
      clearTimeout(gone);
      awaited = new Map(
        [...failedDeliveries].flatMap(([did, { deliveries }]) => [...deliveries].map((id) => [id, did] as const)),
      );
      if (!awaited.size) return;
      gone = setTimeout(() => {
        // Without a connection, the gateway could not send the failed deliveries again. So they are given up after the next login at the
        // earliest.
        if (!isConnected(store.get(), services.session)) return;
        for (const [id, did] of awaited) if (!services.deliveryQueue.isOpen(id)) this.forgetFailedDelivery(did, id);
      }, GIVE_UP_FAILED_DELIVERIES_IF_NOT_RESENT_AFTER_LOGIN_WITHIN_MS);
    },

    /**
     * To be called when a delivery from this person could not be processed, and the app goes on with the person's later deliveries. Until
     * the failed one is processed, receipts only name messages that arrived before this call.
     */
    letPass(did: Did): void {
      const entry = failedDeliveries.get(did);
      if (entry) entry.before ??= newest.get(did) ?? 0;
    },

    /**
     * To be called when a failed delivery was processed after all, or turned out to be impossible to process. Then receipts may cover later
     * messages again.
     */
    forgetFailedDelivery(did: Did, deliveryId: string): void {
      const entry = failedDeliveries.get(did);
      if (!entry?.deliveries.delete(deliveryId) || entry.deliveries.size) return;
      failedDeliveries.delete(did);
      void send();
    },
  };
}

export type Receipts = ReturnType<typeof createReceipts>;

declare module '../../foundation/app' {
  interface Services {
    receipts: Receipts;
  }
}
