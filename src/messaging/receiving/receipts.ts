/**
 * Tells people which of their messages have arrived on this device, and which its user has read. A receipt covers all earlier messages.
 * So while a delivery could not be processed, receipts only name messages from before it.
 */
import type { Store } from '../../foundation/app';
import { normalizeDid } from '../../foundation/did';
import type { Did, GroupId, MessageId } from '../../foundation/records';
import { encodeDeliveredControl, encodeReceiptControl } from '../../protocol/controlMessage';
import { type Gap, isInGap, type ReceiptExceptions } from '../../protocol/controls/messageControls';
import { hasAnswered, takesSignals } from '../contactList';
import { isBlocked } from '../contacts/blocklist';
import { messagesOf } from '../conversations';
import {
  closeGaps,
  forgetUnseen,
  missingFrom,
  noteArrived,
  noteRefused,
  noteStored,
  noteUnseen,
  readReceiptKey,
  receiptKey,
  refusedFrom,
  unseenFrom,
  wasRefused,
  writersToAsk,
} from '../messageGaps';
import { sharedIdOf } from '../messageReducers';
import type { SendControl } from '../sending/sendControl';
import { isConnected, type Session } from '../session';
import type { StateSaver } from '../stored/stateSaver';
import type { DeliveryQueue } from './deliveryQueue';
import { createMissedMembers } from './missedMembers';
import type { OtherDevice } from './otherDevice';
import type { PresenceGuard } from './presenceGuard';
import { createStoredReceipts } from './storedReceipts';

/**
 * Receipts are sent after these pauses, so that new messages appear on the screen first, and one receipt covers all messages that arrive
 * close together.
 */
const [READ_RECEIPT_DELAY_MS, DELIVERED_RECEIPT_DELAY_MS] = [120, 300];
/** The first and the longest pause before a retry, if a receipt could not be sent although there is a connection. */
const [MIN_RECEIPT_RETRY_MS, MAX_RECEIPT_RETRY_MS] = [2_000, 300_000];
/**
 * A receipt that names this id covers no message, because ids are times and this one is long ago. Such a receipt only tells a member of a
 * group which of their messages are missing.
 */
const ID_BEFORE_ALL_MESSAGES: MessageId = 1;
/** This long after a login, the gateway has delivered everything that it has kept for the user. */
const MAX_MAILBOX_DELIVERY_TIME_AFTER_LOGIN_MS = 30_000;
/**
 * If a friend's message arrived here less than this long ago, the friend's app writes to this device anyway. So a receipt can be sent
 * without making that app change the device to which it writes.
 */
const MAX_MESSAGE_AGE_TO_SEND_RECEIPT_FROM_UNUSED_DEVICE_MS = 2_000;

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
  const showMissed = createMissedMembers({ store, now });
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
  const missing = new Map<Did, { deliveries: Set<string>; before?: MessageId }>();
  /** Deliveries that failed before the last login and that the gateway has not sent again since, each with its sender. */
  let awaited = new Map<string, Did>();
  let gone: ReturnType<typeof setTimeout> | undefined;
  /** For each person, the latest message that is covered by a "delivered" receipt sent since the page was opened. */
  const reported = new Map<string, MessageId>();
  let timer: ReturnType<typeof setTimeout> | undefined;
  let nextAt = Number.POSITIVE_INFINITY;
  let retryMs = MIN_RECEIPT_RETRY_MS;
  let isRunning = false;
  let isWanted = false;

  type Receipt = { did: Did; from: string; upTo: MessageId; text: string; sent(): void };
  /**
   * The receipt that is being sent. If a message that it covers arrives again before the gateway has confirmed the receipt, the receipt
   * is outdated.
   */
  let beingSent: { from: string; upTo: MessageId; isOutdated?: true } | undefined;

  /**
   * Friends write to the device from which they last heard, so a receipt could make them change the device. If the user has another
   * device, receipts are therefore only sent right after the friend's message, which was written to this device anyway. Otherwise they
   * wait until this device is in use. Requests for missing messages of a group are also sent while another device is connected: that
   * device has received these messages from the gateway, and cannot pass them on.
   */
  const maySendTo = (did: Did, upTo: MessageId): boolean =>
    services.otherDevice.mayTell() ||
    (upTo === ID_BEFORE_ALL_MESSAGES && services.otherDevice.mayActForAccount()) ||
    Math.abs(now() - (newest.get(did) ?? 0)) < MAX_MESSAGE_AGE_TO_SEND_RECEIPT_FROM_UNUSED_DEVICE_MS;
  const pause = (ms: number) => (services.otherDevice.mayTell() ? ms : 0);

  /** People whose receipts wait, because they must not notice that the user is online. */
  const unanswered = new Set<Did>();
  function mustWait(did: Did): boolean {
    const { presenceGuard } = services;
    if (presenceGuard.mayAnswer(did)) return false;
    if (!unanswered.has(did))
      void presenceGuard.whenMayAnswer(did).then(() => {
        unanswered.delete(did);
        sendIn(0);
      });
    unanswered.add(did);
    return true;
  }

  const knownOf = (from: string) => Math.max(stored.load('told')[from] ?? 0, reported.get(from) ?? 0);

  /**
   * Makes a receipt, which also lists missing and unread messages. If that list changes while the receipt is being sent, the receipt does
   * not count as sent, and another one follows.
   */
  function covering(
    { did, upTo, from = did }: { did: Did; upTo: MessageId; from?: string },
    encode: (but: Required<ReceiptExceptions>) => string,
    sent: () => void,
  ): Receipt {
    // The writer's app sends only some missing messages at a time, and the receipt for these requests the next ones. So list all missing
    // messages, even those after `upTo`, the last message that the receipt covers. But while deliveries from this person fail, stop at
    // `upTo`, because later messages may have arrived without being processed.
    const end = () => (missing.has(did) ? upTo : Number.POSITIVE_INFINITY);
    const look = () => {
      const { ids: unseen, stretches } = refusedFrom(from);
      return encode({ missing: missingFrom(from, end()), unseen, stretches: [...stretches, ...unseenFrom(from)] });
    };
    const text = look();
    return { did, from, upTo, text, sent: () => void (look() === text && sent()) };
  }

  function* due(): Generator<Receipt> {
    const told = stored.load('told');
    // Blocked people get receipts only in shared groups, where the user and the blocked person still read each other's messages.
    const isRefused = (did: Did) => isBlocked(store.get().blockedPeers, did);
    const mayName = (did: Did, upTo: MessageId) =>
      missing.has(did) ? Math.min(upTo, missing.get(did)?.before ?? newest.get(did) ?? 0) : upTo;
    for (const [key, read] of Object.entries(stored.load('read'))) {
      const { peerDid: did, groupId } = readReceiptKey(key);
      if ((!groupId && isRefused(did)) || mustWait(did)) continue;
      const upTo = groupId ? read : mayName(did, read);
      if (upTo > (told[key] ?? 0))
        yield covering(
          { did, upTo, from: key },
          (but) => encodeReceiptControl(upTo, groupId, but),
          () => stored.raise('told', key, upTo),
        );
    }
    for (const [key, arrived] of Object.entries(stored.load('arrived'))) {
      const { peerDid: did, groupId } = readReceiptKey(key);
      if ((!groupId && isRefused(did)) || mustWait(did)) continue;
      const upTo = groupId ? arrived : mayName(did, arrived);
      const known = knownOf(key);
      const encode = ({ missing }: ReceiptExceptions) =>
        groupId ? encodeReceiptControl(upTo, groupId, { missing }) : encodeDeliveredControl(upTo, missing);
      const sent = () => {
        reported.set(key, upTo);
        stored.removeUpTo('arrived', key, upTo);
      };
      if (upTo > known) yield covering({ did, upTo, from: key }, encode, sent);
      else stored.removeUpTo('arrived', key, known);
    }
  }

  async function run() {
    let hasFailed = false;
    for (const { did, from, upTo, text, sent } of due()) {
      if (!maySendTo(did, upTo)) continue;
      const current: typeof beingSent = { from, upTo };
      beingSent = current;
      const { outcome } = await services.sendControl(did, text);
      beingSent = undefined;
      if (outcome === 'failed') hasFailed = true;
      else if (!current.isOutdated) sent();
    }
    if (!hasFailed) retryMs = MIN_RECEIPT_RETRY_MS;
    else if (isConnected(store.get(), services.session)) {
      sendIn(retryMs);
      retryMs = Math.min(2 * retryMs, MAX_RECEIPT_RETRY_MS);
    }
  }

  /**
   * Sends all receipts that are due, one after the other. Only the leading tab sends receipts, also for messages that were read in other
   * tabs, because all tabs store the receipts that are due in local storage.
   */
  async function send(): Promise<void> {
    showMissed();
    clearTimeout(timer);
    nextAt = Number.POSITIVE_INFINITY;
    isWanted = true;
    if (isRunning || !store.get().isCryptoLeader) return;
    isRunning = true;
    try {
      while (isWanted) {
        isWanted = false;
        await run();
      }
    } finally {
      isRunning = false;
    }
  }

  function sendIn(ms: number) {
    const at = performance.now() + ms;
    if (at >= nextAt) return;
    clearTimeout(timer);
    nextAt = at;
    timer = setTimeout(send, ms);
  }

  /** Sends this person a new receipt, because the last one is outdated. */
  function resendReceipt(from: string) {
    if (beingSent?.from === from) beingSent.isOutdated = true;
    reported.delete(from);
    stored.removeUpTo('told', from, Number.POSITIVE_INFINITY);
    sendIn(pause(DELIVERED_RECEIPT_DELAY_MS));
  }

  /**
   * To be called when the user has read messages. Sends "read" receipts to their authors. For each author, `upToByDid` has the id of the
   * latest message that was read.
   */
  function readAll(upToByDid: ReadonlyMap<Did, MessageId>, groupId?: GroupId): void {
    const read = [...upToByDid].filter(([did]) => takesSignals(store.get().contacts, did));
    if (!read.length) return;
    const due = read.map(([did, upTo]) => [receiptKey(did, groupId), upTo] as const);
    for (const [from, upTo] of due) if (forgetUnseen(from, upTo)) resendReceipt(from);
    stored.raiseAll('read', Object.fromEntries(due));
    sendIn(pause(READ_RECEIPT_DELAY_MS));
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
      const nameOf = (one: MessageId) => `${from} ${one}`;
      const isNew = noteArrived(from, id, former, (last) => (beingStored.has(nameOf(last)) ? [] : findGaps(last)));
      beingStored.add(nameOf(id));
      if (isNew && id <= (stored.load('read')[from] ?? 0)) noteUnseen(from, id, former);
      services.stateSaver.onSaved(() => {
        beingStored.delete(nameOf(id));
        const isNews = noteStored(from, id, former);
        const asks = groupId && hasAnswered(store.get(), groupId) && missingFrom(from, Number.POSITIVE_INFINITY).length;
        if (asks) stored.raise('arrived', from, ID_BEFORE_ALL_MESSAGES);
        if (isNews || asks) resendReceipt(from);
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
        resendReceipt(from);
      });
    },

    /**
     * Whether the message first arrived while its writer was blocked. It may arrive again after the user has unblocked the writer, and
     * must not be shown then.
     */
    wasRefused: (peerDid: Did, id: MessageId): boolean => wasRefused(normalizeDid(peerDid), id),

    /** To be called when a person's message has been added to the conversation. Sends a "delivered" receipt once the message is stored. */
    arrived(peerDid: Did, id: MessageId): void {
      const did = normalizeDid(peerDid);
      if (!takesSignals(store.get().contacts, did)) return;
      // If an earlier receipt already covers this message, the person's app has sent it late or again, and expects a new receipt.
      if (id <= Math.max(knownOf(did), beingSent?.from === did ? beingSent.upTo : 0)) resendReceipt(did);
      newest.set(did, Math.max(id, newest.get(did) ?? 0));
      // The receipt waits until the message is stored. If this device sent the receipt first and then lost the message, the writer's app
      // would never send the message again.
      services.stateSaver.onSaved(() => {
        stored.raise('arrived', did, id);
        sendIn(pause(DELIVERED_RECEIPT_DELAY_MS));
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
      const entry = missing.get(did) ?? { deliveries: new Set() };
      entry.deliveries.add(deliveryId);
      missing.set(did, entry);
      awaited.delete(deliveryId);
    },

    /**
     * To be called after each login. Asks again for missing messages. Also gives up failed deliveries that do not arrive again after this
     * login, because the gateway does not have them.
     */
    loggedIn(): void {
      for (const { from, latest } of writersToAsk(now())) {
        resendReceipt(from);
        stored.raise('arrived', from, readReceiptKey(from).groupId ? ID_BEFORE_ALL_MESSAGES : latest);
      }
      clearTimeout(gone);
      awaited = new Map(
        [...missing].flatMap(([did, { deliveries }]) => [...deliveries].map((id) => [id, did] as const)),
      );
      if (!awaited.size) return;
      gone = setTimeout(() => {
        // Without a connection, the gateway could not send the failed deliveries again. So they are given up after the next login at the
        // earliest.
        if (!isConnected(store.get(), services.session)) return;
        for (const [id, did] of awaited) if (!services.deliveryQueue.isOpen(id)) this.forgetFailedDelivery(did, id);
      }, MAX_MAILBOX_DELIVERY_TIME_AFTER_LOGIN_MS);
    },

    /**
     * To be called when a delivery from this person could not be processed, and the app goes on with the person's later deliveries. Until
     * the failed one is processed, receipts only name messages that arrived before this call.
     */
    letPass(did: Did): void {
      const entry = missing.get(did);
      if (entry) entry.before ??= newest.get(did) ?? 0;
    },

    /**
     * To be called when a failed delivery was processed after all, or turned out to be impossible to process. Then receipts may cover later
     * messages again.
     */
    forgetFailedDelivery(did: Did, deliveryId: string): void {
      const entry = missing.get(did);
      if (!entry?.deliveries.delete(deliveryId) || entry.deliveries.size) return;
      missing.delete(did);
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
