/**
 * What is done when a person's messages can no longer be read, and when that person's device says the same of ours: the two
 * begin a new session, and whatever had not arrived by then is sent again.
 */
import { type CryptoCode, codeOf } from '../../crypto/CryptoError';
import type { Store } from '../../foundation/app';
import { appEventBus } from '../../foundation/appEventBus';
import { isPersonDid, normalizeDid } from '../../foundation/did';
import { endDeviceTransfer, isDeviceTransferPending, noteTold, readTold } from '../../foundation/pendingDeviceTransfer';
import { createRankedQueue } from '../../foundation/queues';
import type { Contact, Did, MessageId } from '../../foundation/records';
import { encodeSessionNoticeControl, type SessionNotice } from '../../protocol/controlMessage';
import { findContact, updateContact } from '../contactList';
import { rankOf } from '../contacts/standing';
import { messagesOf } from '../conversations';
import { placeMessages } from '../placeMessages';
import type { MessageOutbox } from '../sending/messageOutbox';
import type { Session } from '../session';
import { verifiedRecordFor } from '../stored/contactStore';
import type { HistoryStore } from '../stored/historyStore';
import { unmarkVerified } from '../stored/verifiedMarks';
import { systemRow } from '../systemRow';
import type { Discretion } from './discretion';
import type { OtherDevice } from './otherDevice';
import type { Receipts } from './receipts';
import { forgetHeard } from './toldProfile';

export const AUTO_RESET_MIN_INTERVAL_MS = 60_000;
const MAX_ANNOUNCED_ATTEMPTS = 3;
/** The reason for a session when nothing is wrong: the account is in use on another device than before. */
export const OTHER_DEVICE = 'DEVICE_TRANSFER';
/** From the first that comes again to the last. */
const ALL_TEXTS_MS = 3_000;
/** The gateway takes so many letters at a time. */
const PAUSE_BETWEEN_RESETS_MS = 450;

type Deps = {
  store: Store;
  services: {
    session: {
      crypto: Pick<Session['crypto'], 'resetSession' | 'evictBundle' | 'safetyNumber'>;
      gateway: Pick<Session['gateway'], 'isReady' | 'deliverEnvelope'>;
    } | null;
    historyStore: Pick<HistoryStore, 'clearVerified' | 'canAutoReset' | 'recordAutoReset' | 'clearAutoReset'>;
    messageOutbox: Pick<MessageOutbox, 'forgetEnvelopes' | 'sendAgain'>;
    discretion: Pick<Discretion, 'mayAnswer' | 'whenMayAnswer'>;
    otherDevice: Pick<OtherDevice, 'isKnown' | 'whenOurs' | 'writesHere' | 'noteRenewed' | 'hasRenewedSince'>;
    receipts: Pick<Receipts, 'sayAgain'>;
  };
  now(): number;
  nextMessageId(): MessageId;
};

const rest = () => new Promise((rested) => setTimeout(rested, PAUSE_BETWEEN_RESETS_MS));
const hasSession = ({ did, isAi, isGroup }: Contact): boolean => !isAi && !isGroup && isPersonDid(did);
const digitsOf = (number: string) => number.replace(/\D/g, '');

/** The message was read before. */
export const isDuplicateCryptoError = (error: unknown): boolean => codeOf(error) === 'repeat';

/** What the crypto worker says of a message that it will never be able to read; anything else may pass. */
const IS_UNREADABLE: Readonly<Record<CryptoCode, boolean>> = {
  'no session': true,
  unreadable: true,
  older: true,
  repeat: false,
  'no keys': false,
  refused: false,
  broken: false,
  locked: false,
};
export function isUnreadableError(error: unknown): boolean {
  const code = codeOf(error);
  return code !== undefined && IS_UNREADABLE[code];
}

export function createSessionRecovery({ store, services, now, nextMessageId }: Deps) {
  const failuresInARow = new Map<Did, number>();
  /**
   * The last attempt to renew a session by itself. One without a time waits until strangers may be answered, or for the user to take
   * this device in hand.
   */
  const attempts = new Map<Did, { at?: number; isRenewed: Promise<boolean> }>();
  const inRank = createRankedQueue();
  /** Strangers who may not know that somebody is here find out by their next letter, which cannot be read. */
  const hearsOfSession = (contact: Contact) => hasSession(contact) && services.discretion.mayAnswer(contact.did);

  /** Whether the number that the user compared is no longer the one that both have. A new session alone changes nothing. */
  async function hasOtherNumber(peerDid: Did): Promise<boolean> {
    const compared = verifiedRecordFor(store.get().verifiedPeers, peerDid);
    const number = compared && (await services.session?.crypto.safetyNumber(peerDid).catch(() => undefined));
    return number !== undefined && digitsOf(number) !== digitsOf(compared!.digits);
  }

  /**
   * The last row says it already when several messages met the same fault. Whoever had compared another safety number hears that
   * it has to be done again; nobody else is troubled with it.
   */
  async function appendSessionNotice(peerDid: Did, variant: SessionNotice, { isExpected = false } = {}): Promise<void> {
    const needsSafetyCheck = await hasOtherNumber(peerDid);
    if (isExpected && !needsSafetyCheck) return;
    if (needsSafetyCheck)
      unmarkVerified({ store, services }, peerDid).catch((error) =>
        console.warn('[SessionRecovery] still verified', error),
      );
    const text = encodeSessionNoticeControl(variant);
    store.set('conversations', (all) => {
      const last = messagesOf(all, peerDid).at(-1);
      if (last?.isSystem && last.text === text && !needsSafetyCheck) return all;
      const row = systemRow(peerDid, nextMessageId(), text);
      return placeMessages(all, peerDid, [needsSafetyCheck ? { ...row, needsSafetyCheck } : row]);
    });
  }

  /** Fails when the peer's keys cannot be had or the gateway does not take the envelope. */
  async function beginSession(peerDid: Did, reason: string): Promise<void> {
    const { session, messageOutbox } = services;
    if (!session) throw new Error('Not connected');
    const envelope = await session.crypto.resetSession(peerDid, reason);
    // What they wrote is of no use without it: a full mailbox must not drop it first, as it does with other signals.
    const isSent = await session.gateway.deliverEnvelope({ ...envelope, notify: false, service: true });
    if (!isSent) throw new Error('The new session was not announced');
    services.otherDevice.noteRenewed(peerDid);
    // Theirs is still the same, and this one begins with nobody told.
    if (reason !== OTHER_DEVICE) forgetHeard(peerDid);
    await messageOutbox.forgetEnvelopes(peerDid);
  }

  /** Fails as `beginSession` does. */
  async function renewSession(peerDid: Did, variant: 'auto' | 'manual'): Promise<void> {
    if (variant === 'manual') await services.historyStore.clearAutoReset(peerDid);
    // Whoever uses two devices in turn does so every day, and whoever has just come back is written to by the sessions of before.
    const isExpected = variant === 'auto' && (services.otherDevice.isKnown() || isDeviceTransferPending());
    await beginSession(peerDid, isExpected ? OTHER_DEVICE : variant === 'auto' ? 'BROKEN_STATE' : 'MANUAL');
    await appendSessionNotice(peerDid, variant, { isExpected });
  }

  async function renewIfAllowed(peerDid: Did): Promise<boolean> {
    const { session, historyStore } = services;
    const attempt = attempts.get(peerDid);
    try {
      if (session?.gateway.isReady() && (await historyStore.canAutoReset(peerDid))) {
        await historyStore.recordAutoReset(peerDid);
        await renewSession(peerDid, 'auto');
        return true;
      }
    } catch (error) {
      console.warn('[InboundDispatcher] auto session reset failed', error);
      // Their keys could not be had for a moment, and what they wrote stays at the gateway until the next login.
      setTimeout(() => {
        if (attempts.get(peerDid) === attempt) void attemptFor(peerDid);
      }, AUTO_RESET_MIN_INTERVAL_MS);
    }
    // The message comes again as soon as there is a connection, and no later.
    if (!session?.gateway.isReady()) attempts.delete(peerDid);
    return false;
  }

  const noteOwed = (peerDid: Did, owesTexts: true | undefined) =>
    store.set('contacts', (all) =>
      updateContact(all, peerDid, (contact) => (contact.owesTexts === owesTexts ? contact : { ...contact, owesTexts })),
    );

  function attemptFor(peerDid: Did): Promise<boolean> {
    const last = attempts.get(peerDid);
    if (last && (last.at === undefined || Math.abs(now() - last.at) < AUTO_RESET_MIN_INTERVAL_MS))
      return last.isRenewed;
    const attempt: { at?: number; isRenewed: Promise<boolean> } = {
      isRenewed: services.discretion
        .whenMayAnswer(peerDid)
        .then(() => services.otherDevice.whenOurs(peerDid))
        .then((isOurs) => {
          if (!isOurs) {
            attempts.delete(peerDid);
            return false;
          }
          attempt.at = now();
          return new Promise<boolean>((resolve) => {
            // Friends do not wait for a crowd of strangers whose letters nobody can read.
            void inRank(rankOf(store.get(), peerDid), () => renewIfAllowed(peerDid).then(resolve).then(rest));
          });
        }),
    };
    attempts.set(peerDid, attempt);
    return attempt.isRenewed;
  }

  function announce(peerDid: Did, failures: number) {
    const attempt = failures - 1;
    if (attempt > MAX_ANNOUNCED_ATTEMPTS) {
      const message = 'Session state damaged beyond automatic recovery. Manual prekey reset recommended.';
      appEventBus.emit('crypto:session_error', { peerDid, fatal: true, message });
    } else if (attempt > 0) appEventBus.emit('crypto:session_recovery_started', { peerDid, attempt });
  }

  /**
   * This device has a past that it did not live through: everybody among these begins a new session with it, one after the other,
   * and nothing is said of it in the chats. `soft`: the account came from another device. Never fails; false when somebody could
   * not be told.
   */
  async function resetAllPeerSessions(
    contacts: readonly Contact[],
    { soft = false, told = (_did: Did): void => {} } = {},
  ): Promise<boolean> {
    let isComplete = true;
    for (const [i, { did }] of contacts.filter(hearsOfSession).entries()) {
      if (i) await rest();
      if (!services.session?.gateway.isReady()) return false;
      try {
        await beginSession(did, soft ? OTHER_DEVICE : 'REINSTALLED');
        told(did);
        await services.historyStore.clearAutoReset(did);
      } catch (error) {
        console.warn('[SessionRecovery] not renewed', error);
        isComplete = false;
      }
    }
    return isComplete;
  }

  /** Until everybody has heard of this device, also who was found meanwhile in the gateway's copy. */
  async function tellOfTransfer(): Promise<void> {
    const heard = new Set(readTold());
    const told = (did: Did) => {
      heard.add(normalizeDid(did));
      noteTold(normalizeDid(did));
    };
    while (isDeviceTransferPending()) {
      const others = store.get().contacts.filter((one) => hearsOfSession(one) && !heard.has(normalizeDid(one.did)));
      // Those who are still to be fetched come here by themselves.
      if (!others.length) return endDeviceTransfer();
      // The next login goes on with them.
      if (!(await resetAllPeerSessions(others, { soft: true, told }))) return;
    }
  }
  let telling: Promise<void> | undefined;

  return {
    appendSessionNotice,
    renewSession,
    resetAllPeerSessions,

    /** After each login: friends still write to the device that the account came from. */
    finishDeviceTransfer(): Promise<void> {
      telling ??= tellOfTransfer().finally(() => {
        telling = undefined;
      });
      return telling;
    },

    recordSuccess(peerDid: Did): void {
      failuresInARow.delete(normalizeDid(peerDid));
      // The rest follows at once.
      if (findContact(store.get().contacts, peerDid)?.owesTexts)
        setTimeout(() => noteOwed(peerDid, undefined), ALL_TEXTS_MS);
      services.otherDevice.writesHere(normalizeDid(peerDid));
    },

    /**
     * Resolves with true when the message is lost here for good, because a new session has begun: its sender hears of that and
     * sends it again. That may take until the user touches this device. Of a text they read that it is on its way.
     */
    async recordFailure(peerDid: Did, error: unknown, relayedAt: number, isText: boolean): Promise<boolean> {
      if (!isUnreadableError(error)) return false;
      const did = normalizeDid(peerDid);
      if (services.otherDevice.hasRenewedSince(did, relayedAt)) return true;
      const failures = (failuresInARow.get(did) ?? 0) + 1;
      failuresInARow.set(did, failures);
      console.warn('[SessionRecovery] unreadable message', did, failures, codeOf(error));
      announce(did, failures);
      const isRenewed = await attemptFor(did);
      // Unless they have answered by now.
      if (isRenewed && isText && failuresInARow.has(did)) noteOwed(did, true);
      return isRenewed;
    },

    /** The peer has begun a new session. That counts as known here once what they had not received waits to be sent again. */
    async peerRenewedSession(peerDid: Did, reason: string): Promise<void> {
      const { session, messageOutbox } = services;
      forgetHeard(peerDid);
      session?.crypto.evictBundle(peerDid).catch(() => undefined);
      await messageOutbox.sendAgain(peerDid);
      services.receipts.sayAgain(peerDid);
      await appendSessionNotice(peerDid, 'peer', { isExpected: reason === OTHER_DEVICE });
    },
  };
}

export type SessionRecovery = ReturnType<typeof createSessionRecovery>;

declare module '../../foundation/app' {
  interface Services {
    sessionRecovery: SessionRecovery;
  }
}
