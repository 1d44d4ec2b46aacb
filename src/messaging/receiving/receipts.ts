/**
 * Tells people which of their messages have arrived on this device, and which its user has read. A receipt covers all earlier messages,
 * so none goes beyond a delivery that could not be processed yet.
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

/** Receipts wait, so that new messages are drawn first, and one receipt covers all that arrive close together. */
const [READ_RECEIPT_DELAY_MS, DELIVERED_RECEIPT_DELAY_MS] = [120, 300];
/** The first and the longest pause after a receipt that could not be sent although there is a connection. */
const [MIN_RECEIPT_RETRY_MS, MAX_RECEIPT_RETRY_MS] = [2_000, 300_000];
/** A receipt up to this id covers no message, because ids are times. It tells members of a group which of their messages are missing. */
const ID_BEFORE_ALL_MESSAGES: MessageId = 1;
/** This long after a login, the gateway has delivered everything that it still has. */
const MAILBOX_DELIVERY_TIMEOUT_MS = 30_000;
/** Within this time after their message, a friend is expected to write to this device. */
const RECENT_MESSAGE_MS = 2_000;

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
  /**
   * Messages that have arrived since the app started, until they are stored. The conversation shows some of them only in the next frame,
   * or never.
   */
  const beingStored = new Set<string>();
  /** The newest message of each person since the app started. It is not known whether earlier ones came before or after a gap. */
  const newest = new Map<Did, MessageId>();
  /** The failed deliveries of each person. `before` is the newest message that came before them, once later ones no longer wait. */
  const missing = new Map<Did, { deliveries: Set<string>; before?: MessageId }>();
  /** Deliveries that had failed before the last login and have not come again since, with their senders. */
  let awaited = new Map<string, Did>();
  let gone: ReturnType<typeof setTimeout> | undefined;
  /** How far each person was told that their messages arrived, where that is not yet all of them. */
  const reported = new Map<string, MessageId>();
  let timer: ReturnType<typeof setTimeout> | undefined;
  let nextAt = Number.POSITIVE_INFINITY;
  let retryMs = MIN_RECEIPT_RETRY_MS;
  let isRunning = false;
  let isWanted = false;

  type Receipt = { did: Did; from: string; upTo: MessageId; text: string; sent(): void };
  /** The receipt that the gateway has still to confirm. A message that it covers may arrive again before that, which makes it outdated. */
  let leaving: { from: string; upTo: MessageId; isOutdated?: true } | undefined;

  /**
   * Friends go on writing to the device that they heard from last. If the user has another device, a receipt leaves right after the
   * friend's message, when it changes nothing, or waits until this device is in use. Requests for missing messages of a group also leave
   * while the other device is connected: it has taken these messages from the gateway, and cannot hand them over.
   */
  const maySendTo = (did: Did, upTo: MessageId): boolean =>
    services.otherDevice.mayTell() ||
    (upTo === ID_BEFORE_ALL_MESSAGES && services.otherDevice.mayActForAccount()) ||
    Math.abs(now() - (newest.get(did) ?? 0)) < RECENT_MESSAGE_MS;
  const pause = (ms: number) => (services.otherDevice.mayTell() ? ms : 0);

  /** People who get no receipts yet, because the user hides their presence from them. */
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
   * While a receipt that lists missing messages is being sent, some of these may arrive or be read. Then it does not count as sent, and
   * another one follows.
   */
  function covering(
    { did, upTo, from = did }: { did: Did; upTo: MessageId; from?: string },
    encode: (but: Required<ReceiptExceptions>) => string,
    sent: () => void,
  ): Receipt {
    // The writer's app sends only some of many missing messages at once, so later gaps are listed as well. While deliveries of this
    // person fail, later messages may be here already.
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
    // Blocked people get receipts only in shared groups, where both still read each other's messages.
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
        stored.settle('arrived', key, upTo);
      };
      if (upTo > known) yield covering({ did, upTo, from: key }, encode, sent);
      else stored.settle('arrived', key, known);
    }
  }

  async function run() {
    let hasFailed = false;
    for (const { did, from, upTo, text, sent } of due()) {
      if (!maySendTo(did, upTo)) continue;
      const current: typeof leaving = { from, upTo };
      leaving = current;
      const { outcome } = await services.sendControl(did, text);
      leaving = undefined;
      if (outcome === 'failed') hasFailed = true;
      else if (!current.isOutdated) sent();
    }
    if (!hasFailed) retryMs = MIN_RECEIPT_RETRY_MS;
    else if (isConnected(store.get(), services.session)) {
      sendIn(retryMs);
      retryMs = Math.min(2 * retryMs, MAX_RECEIPT_RETRY_MS);
    }
  }

  /** Sends all receipts that are due, one after the other. Only the leading tab does so. It notices what other tabs store. */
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

  /** Sends receipts for this person's messages again, because the former ones are outdated. */
  function resendReceipt(from: string) {
    if (leaving?.from === from) leaving.isOutdated = true;
    reported.delete(from);
    stored.settle('told', from, Number.POSITIVE_INFINITY);
    sendIn(pause(DELIVERED_RECEIPT_DELAY_MS));
  }

  /** The user has read messages of these people, each up to the given id. */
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
     * The user has read these messages in another tab. That tab may not have known that they arrived after later ones had been read,
     * because changes of local storage reach other tabs with a delay.
     */
    readElsewhere(upToByDid: ReadonlyMap<Did, MessageId>, groupId?: GroupId): void {
      if (!store.get().isCryptoLeader) return;
      for (const [did, upTo] of upToByDid) {
        const from = receiptKey(did, groupId);
        if (forgetUnseen(from, upTo) || upTo <= (stored.load('told')[from] ?? 0)) resendReceipt(from);
      }
    },

    /** Whether the message was read on a page that closed before it could store that. Such a message arrives again. */
    wasRead(peerDid: Did, id: MessageId, groupId?: GroupId): boolean {
      const from = receiptKey(peerDid, groupId);
      return id <= (stored.load('read')[from] ?? 0) && !isInGap(unseenFrom(from), id);
    },

    /** To be called before a message is shown. `former` is the message that its writer sent before it. */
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

    /** Notes a message of a blocked person: it never counts as read, and nobody asks for it later. */
    refuse(peerDid: Did, id: MessageId, former: MessageId | undefined): void {
      noteRefused(normalizeDid(peerDid), id);
      this.follow(peerDid, id, former, undefined, () => []);
    },

    /** The person's app has no more messages for these gaps, so they are not asked for again. */
    closeGaps(peerDid: Did, gaps: readonly Gap[], groupId?: GroupId): void {
      if (!store.get().isCryptoLeader) return;
      const from = receiptKey(peerDid, groupId);
      services.stateSaver.onSaved(() => {
        closeGaps(from, gaps);
        resendReceipt(from);
      });
    },

    /** Whether the message was refused while its writer was blocked. It may arrive again after an unblocking. */
    wasRefused: (peerDid: Did, id: MessageId): boolean => wasRefused(normalizeDid(peerDid), id),

    /** To be called when a person's message has been added to the conversation. */
    arrived(peerDid: Did, id: MessageId): void {
      const did = normalizeDid(peerDid);
      if (!takesSignals(store.get().contacts, did)) return;
      // The person's app has sent the message again or late, and an earlier receipt does not count for it.
      if (id <= Math.max(knownOf(did), leaving?.from === did ? leaving.upTo : 0)) resendReceipt(did);
      newest.set(did, Math.max(id, newest.get(did) ?? 0));
      // The receipt waits until the message is stored: if this device lost the message after a receipt, its writer's app would never
      // send it again.
      services.stateSaver.onSaved(() => {
        stored.raise('arrived', did, id);
        sendIn(pause(DELIVERED_RECEIPT_DELAY_MS));
      });
    },

    /** The person has begun a new session, perhaps on another device, so earlier receipts may have gone to the former one. */
    sayAgain(peerDid: Did): void {
      const theirs = messagesOf(store.get().conversations, peerDid).filter(
        ({ isSelf, isSystem }) => !isSelf && !isSystem,
      );
      if (theirs.length) this.arrived(peerDid, Math.max(...theirs.map(sharedIdOf)));
    },

    /** A delivery of this person failed. It is retried, and their later ones wait for it. */
    miss(did: Did, deliveryId: string): void {
      const entry = missing.get(did) ?? { deliveries: new Set() };
      entry.deliveries.add(deliveryId);
      missing.set(did, entry);
      awaited.delete(deliveryId);
    },

    /**
     * Asks again for missing messages. Failed deliveries that do not come again after this login never will: the gateway has dropped
     * them, or had invented them.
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
        // Without a connection, failed deliveries are given up after the next login at the earliest.
        if (!isConnected(store.get(), services.session)) return;
        for (const [id, did] of awaited) if (!services.deliveryQueue.isOpen(id)) this.settle(did, id);
      }, MAILBOX_DELIVERY_TIMEOUT_MS);
    },

    /** Later deliveries of this person no longer wait for the failed one. */
    letPass(did: Did): void {
      const entry = missing.get(did);
      if (entry) entry.before ??= newest.get(did) ?? 0;
    },

    /** To be called when a failed delivery was processed after all, or never can be. */
    settle(did: Did, deliveryId: string): void {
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
