/**
 * Sends the receipts that are due, and tries again if that fails. Decides when a person may get a receipt, and up to which message. The
 * receipts that are due are noted by `receipts`.
 */
import type { Store } from '../../foundation/app';
import type { Did, MessageId } from '../../foundation/records';
import { encodeDeliveredControl, encodeReceiptControl } from '../../protocol/controlMessage';
import type { ReceiptExceptions } from '../../protocol/controls/messageControls';
import { isBlocked } from '../contacts/blocklist';
import { lastStored, missingFrom, readReceiptKey, refusedFrom, unseenFrom } from '../messageGaps';
import type { SendControl } from '../sending/sendControl';
import { isConnected, type Session } from '../session';
import { createMissedMembers } from './missedMembers';
import type { OtherDevice } from './otherDevice';
import type { PresenceGuard } from './presenceGuard';
import type { StoredReceipts } from './storedReceipts';

/**
 * Receipts are sent after these pauses, so that new messages appear on the screen first, and one receipt covers all messages that arrive
 * close together.
 */
const RECEIPT_DELAYS_MS = { read: 120, delivered: 300 };
/** The first and the longest pause before a retry, if a receipt could not be sent although there is a connection. */
const [MIN_RECEIPT_RETRY_MS, MAX_RECEIPT_RETRY_MS] = [2_000, 300_000];
/**
 * A receipt that names this id covers no message, because ids are times and this one is long ago. Such a receipt only tells a member of a
 * group which of their messages are missing.
 */
export const ID_BEFORE_ALL_MESSAGES: MessageId = 1;
/**
 * If a friend wrote to this device less than this long ago, the friend's app writes to this device anyway. So a receipt can be sent without
 * making that app change the device to which it writes.
 */
const INACTIVE_DEVICE_CONFIRMS_MESSAGES_ONLY_WITHIN_MS = 2_000;

type Deps = {
  store: Store;
  services: {
    sendControl: SendControl;
    session: { gateway: Pick<Session['gateway'], 'isReady'> } | null;
    presenceGuard: Pick<PresenceGuard, 'mayAnswer' | 'whenMayAnswer'>;
    otherDevice: Pick<OtherDevice, 'mayTell' | 'mayActForAccount'>;
  };
  now(): number;
  stored: StoredReceipts;
  /** The newest message that has arrived from each person since the app started. */
  newest: ReadonlyMap<Did, MessageId>;
  /** The people from whom a delivery could not be processed. Receipts cover no message after `before`. */
  failedDeliveries: ReadonlyMap<Did, { before?: MessageId }>;
  /** Whether this message is in its conversation and on the disk. `from` is the key of its writer. */
  isStored(from: string, id: MessageId): boolean;
};

export function createReceiptSender({ store, services, now, stored, newest, failedDeliveries, isStored }: Deps) {
  const showMissed = createMissedMembers({ store, now });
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
    Math.abs(now() - (newest.get(did) ?? 0)) < INACTIVE_DEVICE_CONFIRMS_MESSAGES_ONLY_WITHIN_MS;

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
   * Makes a receipt, which also lists missing and unread messages. If the user reads one of these in another tab while the receipt is being
   * sent, the receipt does not count as sent, and another one follows.
   */
  function covering(
    { did, upTo, from = did }: { did: Did; upTo: MessageId; from?: string },
    encode: (but: Required<ReceiptExceptions>) => string,
    sent: () => void,
  ): Receipt {
    // The writer's app sends only some missing messages at a time, and the receipt for these requests the next ones. So list all missing
    // messages, even those after `upTo`, the last message that the receipt covers. But while deliveries from this person fail, stop at
    // `upTo`, because later messages may have arrived without being processed.
    const end = failedDeliveries.has(did) ? upTo : Number.POSITIVE_INFINITY;
    const missing = missingFrom(from, end);
    const look = () => {
      const { ids: unseen, stretches } = refusedFrom(from);
      return encode({ missing, unseen, stretches: [...stretches, ...unseenFrom(from)] });
    };
    const text = look();
    return { did, from, upTo, text, sent: () => void (look() === text && sent()) };
  }

  function* due(): Generator<Receipt> {
    const told = stored.load('told');
    // Blocked people get receipts only in shared groups, where the user and the blocked person still read each other's messages.
    const isRefused = (did: Did) => isBlocked(store.get().blockedPeers, did);
    const mayName = (did: Did, upTo: MessageId) =>
      failedDeliveries.has(did) ? Math.min(upTo, failedDeliveries.get(did)?.before ?? newest.get(did) ?? 0) : upTo;
    for (const [key, read] of Object.entries(stored.load('read'))) {
      const { peerDid: did, groupId } = readReceiptKey(key);
      if ((!groupId && isRefused(did)) || mustWait(did)) continue;
      const last = groupId ? read : mayName(did, read);
      if (last <= (told[key] ?? 0)) continue;
      const upTo = lastStored(key, last, (id) => isStored(key, id));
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

  /**
   * To be called when a receipt of this kind is due. Sends it after a moment, so that one receipt covers several messages. But if the user
   * may be using another device, sends it immediately, because a later receipt could make the friend's app write to this device instead.
   */
  const sendSoon = (kind: keyof typeof RECEIPT_DELAYS_MS) =>
    sendIn(services.otherDevice.mayTell() ? RECEIPT_DELAYS_MS[kind] : 0);

  /** Sends this person a new receipt, because the last one is outdated. */
  function resendReceipt(from: string) {
    if (beingSent?.from === from) beingSent.isOutdated = true;
    reported.delete(from);
    stored.removeUpTo('told', from, Number.POSITIVE_INFINITY);
    sendSoon('delivered');
  }

  return {
    send,
    sendSoon,
    resendReceipt,
    /** Whether a receipt that was sent, or that is being sent, already covers this message of the person. */
    isCovered: (did: Did, id: MessageId): boolean =>
      id <= Math.max(knownOf(did), beingSent?.from === did ? beingSent.upTo : 0),
  };
}
