/**
 * Tells people how far their messages came: to this device, and before the eyes of its user. The receipt is the smallest of what
 * is due and what may be said: it covers all earlier messages, so none goes beyond one that could not be taken yet.
 */
import type { Store } from '../../foundation/app';
import { normalizeDid } from '../../foundation/did';
import type { Did, GroupId, MessageId } from '../../foundation/records';
import { encodeDeliveredControl, encodeReceiptControl } from '../../protocol/controlMessage';
import { type Gap, isInGap, type Uncovered } from '../../protocol/controls/messageControls';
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
} from '../formerTexts';
import { sharedIdOf } from '../messageReducers';
import type { SendControl } from '../sending/sendControl';
import { isConnected, type Session } from '../session';
import type { StateSaver } from '../stored/stateSaver';
import type { Discretion } from './discretion';
import type { MailLanes } from './mailLanes';
import { createMissedMembers } from './missedMembers';
import type { OtherDevice } from './otherDevice';
import { createStoredReceipts } from './storedReceipts';

/** What has just arrived is drawn first, and one receipt serves all that come closer together. */
const [READ_PAUSE_MS, REPORT_PAUSE_MS] = [120, 300];
/** After a receipt that could not be sent, though there is a connection. Each pause is longer than the last. */
const [FIRST_RETRY_MS, LAST_RETRY_MS] = [2_000, 300_000];
/** Members of groups hear only what was read. A receipt up to this id tells them what is missing before that: ids are times. */
const COVERS_NOTHING: MessageId = 1;
/** After a login the gateway brings all that it still has. By then it is here. */
const ALL_HERE_MS = 30_000;
/** So soon after their message a person still writes for this device. */
const ANSWER_MS = 2_000;

type Deps = {
  store: Store;
  services: {
    sendControl: SendControl;
    session: { gateway: Pick<Session['gateway'], 'isReady'> } | null;
    discretion: Pick<Discretion, 'mayAnswer' | 'whenMayAnswer'>;
    otherDevice: Pick<OtherDevice, 'mayTell' | 'isOurs'>;
    mailLanes: Pick<MailLanes, 'isOpen'>;
    stateSaver: Pick<StateSaver, 'onSaved'>;
  };
  now(): number;
};

export function createReceipts({ store, services, now }: Deps) {
  const stored = createStoredReceipts();
  const showMissed = createMissedMembers({ store, now });
  /** Texts that came since the start, until they are stored. The conversation shows some of them only in the next frame, or never. */
  const beingStored = new Set<string>();
  /** The newest message of each person that came since the start. Whether older ones came before or after a gap is not known. */
  const newest = new Map<Did, MessageId>();
  /** Per person what could not be taken yet, and the newest message before it once others have passed it. */
  const missing = new Map<Did, { deliveries: Set<string>; before?: MessageId }>();
  /** Who wrote what was missing at the last login, and has not failed again since. */
  let awaited = new Map<string, Did>();
  let gone: ReturnType<typeof setTimeout> | undefined;
  /** Reports that said less than is due. */
  const reported = new Map<string, MessageId>();
  let timer: ReturnType<typeof setTimeout> | undefined;
  let nextAt = Number.POSITIVE_INFINITY;
  let retryMs = FIRST_RETRY_MS;
  let isRunning = false;
  let isWanted = false;

  type Receipt = { did: Did; from: string; upTo: MessageId; text: string; sent(): void };
  /** The receipt that the gateway has still to confirm. What it covers may come again before that. */
  let leaving: { from: string; upTo: MessageId; isOutdated?: true } | undefined;

  /**
   * People go on writing for the device that they heard last. Where the user has another one, a receipt leaves at once, when it
   * changes nothing, or waits until this one is in use. Questions for missing texts of a group leave also while the other one is connected:
   * it has taken them from the gateway, and cannot hand them over.
   */
  const mayHear = (did: Did, upTo: MessageId): boolean =>
    services.otherDevice.mayTell() ||
    (upTo === COVERS_NOTHING && services.otherDevice.isOurs()) ||
    Math.abs(now() - (newest.get(did) ?? 0)) < ANSWER_MS;
  const pause = (ms: number) => (services.otherDevice.mayTell() ? ms : 0);

  /** Who hears nothing yet, since the user hides from them. */
  const unanswered = new Set<Did>();
  function mustWait(did: Did): boolean {
    const { discretion } = services;
    if (discretion.mayAnswer(did)) return false;
    if (!unanswered.has(did))
      void discretion.whenMayAnswer(did).then(() => {
        unanswered.delete(did);
        sendIn(0);
      });
    unanswered.add(did);
    return true;
  }

  const knownOf = (from: string) => Math.max(stored.load('told')[from] ?? 0, reported.get(from) ?? 0);

  /** What was missing may come, or be seen, just while that is said. Then it does not count as said, and is said anew. */
  function covering(
    { did, upTo, from = did }: { did: Did; upTo: MessageId; from?: string },
    encode: (but: Required<Uncovered>) => string,
    sent: () => void,
  ): Receipt {
    // Their writer sends only some of many at once: also those that come later are asked for, unless they may be here already.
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
    // In groups that both belong to they go on reading each other.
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
      const encode = ({ missing }: Uncovered) =>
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
      if (!mayHear(did, upTo)) continue;
      const current: typeof leaving = { from, upTo };
      leaving = current;
      const { outcome } = await services.sendControl(did, text);
      leaving = undefined;
      if (outcome === 'failed') hasFailed = true;
      else if (!current.isOutdated) sent();
    }
    if (!hasFailed) retryMs = FIRST_RETRY_MS;
    else if (isConnected(store.get(), services.session)) {
      sendIn(retryMs);
      retryMs = Math.min(2 * retryMs, LAST_RETRY_MS);
    }
  }

  /** Everything that is due, one after the other. Only the leading tab does so; the others tell it by what they store. */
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

  /** What was said of somebody's messages holds no longer. */
  function tellAnew(from: string) {
    if (leaving?.from === from) leaving.isOutdated = true;
    reported.delete(from);
    stored.settle('told', from, Number.POSITIVE_INFINITY);
    sendIn(pause(REPORT_PAUSE_MS));
  }

  /** The user has read these people's messages, each up to the one named. */
  function readAll(upToByDid: ReadonlyMap<Did, MessageId>, groupId?: GroupId): void {
    const read = [...upToByDid].filter(([did]) => takesSignals(store.get().contacts, did));
    if (!read.length) return;
    const due = read.map(([did, upTo]) => [receiptKey(did, groupId), upTo] as const);
    for (const [from, upTo] of due) if (forgetUnseen(from, upTo)) tellAnew(from);
    stored.raiseAll('read', Object.fromEntries(due));
    sendIn(pause(READ_PAUSE_MS));
  }

  return {
    send,
    readAll,
    read: (peerDid: Did, upTo: MessageId, groupId?: GroupId): void => readAll(new Map([[peerDid, upTo]]), groupId),

    /**
     * In another tab. That one may not have known yet that these texts came after later ones had been read, since tabs hear with a delay what
     * others have put into local storage.
     */
    readElsewhere(upToByDid: ReadonlyMap<Did, MessageId>, groupId?: GroupId): void {
      if (!store.get().isCryptoLeader) return;
      for (const [did, upTo] of upToByDid) {
        const from = receiptKey(did, groupId);
        if (forgetUnseen(from, upTo) || upTo <= (stored.load('told')[from] ?? 0)) tellAnew(from);
      }
    },

    /** It was read in a page that was closed before it could store that, and comes once more. */
    wasRead(peerDid: Did, id: MessageId, groupId?: GroupId): boolean {
      const from = receiptKey(peerDid, groupId);
      return id <= (stored.load('read')[from] ?? 0) && !isInGap(unseenFrom(from), id);
    },

    /** A person's text is about to be shown, which names the one that left before it. */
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
        if (asks) stored.raise('arrived', from, COVERS_NOTHING);
        if (isNews || asks) tellAnew(from);
      });
    },

    /** A text of somebody who is blocked: it never counts as read, and they are not asked for it later. */
    refuse(peerDid: Did, id: MessageId, former: MessageId | undefined): void {
      noteRefused(normalizeDid(peerDid), id);
      this.follow(peerDid, id, former, undefined, () => []);
    },

    /** Their app has no more texts for these gaps. */
    closeGaps(peerDid: Did, gaps: readonly Gap[], groupId?: GroupId): void {
      if (!store.get().isCryptoLeader) return;
      const from = receiptKey(peerDid, groupId);
      services.stateSaver.onSaved(() => {
        closeGaps(from, gaps);
        tellAnew(from);
      });
    },

    /** It may come again, when its writer is blocked no longer. */
    wasRefused: (peerDid: Did, id: MessageId): boolean => wasRefused(normalizeDid(peerDid), id),

    /** A person's message stands in the conversation. */
    arrived(peerDid: Did, id: MessageId): void {
      const did = normalizeDid(peerDid);
      if (!takesSignals(store.get().contacts, did)) return;
      // Its writer sent it again, or late, and takes no earlier word for it.
      if (id <= Math.max(knownOf(did), leaving?.from === did ? leaving.upTo : 0)) tellAnew(did);
      newest.set(did, Math.max(id, newest.get(did) ?? 0));
      // What a full disk does not take may be lost with this device, and its writer sends it again only if it never arrived.
      services.stateSaver.onSaved(() => {
        stored.raise('arrived', did, id);
        sendIn(pause(REPORT_PAUSE_MS));
      });
    },

    /** They have begun a new session, perhaps on another device: what was said of their messages may have gone to the former one. */
    sayAgain(peerDid: Did): void {
      const theirs = messagesOf(store.get().conversations, peerDid).filter(
        ({ isSelf, isSystem }) => !isSelf && !isSystem,
      );
      if (theirs.length) this.arrived(peerDid, Math.max(...theirs.map(sharedIdOf)));
    },

    /** A delivery of this person could not be taken. It is tried again, and what came after it waits. */
    miss(did: Did, deliveryId: string): void {
      const entry = missing.get(did) ?? { deliveries: new Set() };
      entry.deliveries.add(deliveryId);
      missing.set(did, entry);
      awaited.delete(deliveryId);
    },

    /** What does not come again now never will: its gateway has given it up, or had made it up. */
    loggedIn(): void {
      for (const { from, latest } of writersToAsk(now())) {
        tellAnew(from);
        stored.raise('arrived', from, readReceiptKey(from).groupId ? COVERS_NOTHING : latest);
      }
      clearTimeout(gone);
      awaited = new Map(
        [...missing].flatMap(([did, { deliveries }]) => [...deliveries].map((id) => [id, did] as const)),
      );
      if (!awaited.size) return;
      gone = setTimeout(() => {
        // Otherwise the next login begins anew.
        if (!isConnected(store.get(), services.session)) return;
        for (const [id, did] of awaited) if (!services.mailLanes.isOpen(id)) this.settle(did, id);
      }, ALL_HERE_MS);
    },

    /** What came after it waits no longer. */
    letPass(did: Did): void {
      const entry = missing.get(did);
      if (entry) entry.before ??= newest.get(did) ?? 0;
    },

    /** It was taken after all, or never can be. */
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
