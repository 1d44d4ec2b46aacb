/**
 * Begins a new session with a person whose messages can no longer be decrypted, and reacts when a person begins one with the user.
 * Messages that had not arrived by then are sent again.
 */
import { type CryptoCode, codeOf } from '../../crypto/CryptoError';
import type { Store } from '../../foundation/app';
import { appEventBus } from '../../foundation/appEventBus';
import { isPersonDid, normalizeDid } from '../../foundation/did';
import {
  endDeviceTransfer,
  isDeviceTransferPending,
  noteToldFriend,
  readToldFriends,
} from '../../foundation/pendingDeviceTransfer';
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
import type { OtherDevice } from './otherDevice';
import type { PresenceGuard } from './presenceGuard';
import type { Receipts } from './receipts';
import { forgetProfileSent } from './sentProfiles';

export const MIN_AUTO_RESET_INTERVAL_MS = 60_000;
const MAX_ANNOUNCED_SESSION_RETRIES = 3;
/** The reason for a new session when nothing is wrong: the account is in use on another device than before. */
export const DEVICE_TRANSFER_REASON = 'DEVICE_TRANSFER';
/** After the first message that a person's app sends again, all others arrive within this time. */
const MESSAGE_RESEND_DURATION_MS = 3_000;
/** The gateway limits how many envelopes a device may send in a short time. */
const SESSION_RESET_INTERVAL_MS = 450;

type Deps = {
  store: Store;
  services: {
    session: {
      crypto: Pick<Session['crypto'], 'resetSession' | 'evictBundle' | 'safetyNumber'>;
      gateway: Pick<Session['gateway'], 'isReady' | 'deliverEnvelope'>;
    } | null;
    historyStore: Pick<HistoryStore, 'clearVerified' | 'canAutoReset' | 'recordAutoReset' | 'clearAutoReset'>;
    messageOutbox: Pick<MessageOutbox, 'forgetEnvelopes' | 'sendAgain'>;
    presenceGuard: Pick<PresenceGuard, 'mayAnswer' | 'whenMayAnswer'>;
    otherDevice: Pick<OtherDevice, 'isKnown' | 'whenOurs' | 'writesHere' | 'noteRenewed' | 'hasRenewedSince'>;
    receipts: Pick<Receipts, 'sayAgain'>;
  };
  now(): number;
  nextMessageId(): MessageId;
};

const rest = () => new Promise((rested) => setTimeout(rested, SESSION_RESET_INTERVAL_MS));
const hasSession = ({ did, isAi, isGroup }: Contact): boolean => !isAi && !isGroup && isPersonDid(did);
const digitsOf = (number: string) => number.replace(/\D/g, '');

/** Whether the crypto worker has decrypted this message before. */
export const isDuplicateCryptoError = (error: unknown): boolean => codeOf(error) === 'repeat';

/** Whether an error of the crypto worker means that a message can never be decrypted. Other errors may pass. */
const IS_UNDECRYPTABLE: Readonly<Record<CryptoCode, boolean>> = {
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
  return code !== undefined && IS_UNDECRYPTABLE[code];
}

export function createSessionRecovery({ store, services, now, nextMessageId }: Deps) {
  const failuresInARow = new Map<Did, number>();
  /**
   * The last automatic attempt to renew each session. `at` is missing while the attempt waits until the person may be answered, or until
   * the user touches this device.
   */
  const attempts = new Map<Did, { at?: number; isRenewed: Promise<boolean> }>();
  const inRank = createRankedQueue();
  /**
   * Leaves out strangers who must not notice that the user is online. They learn of the new session when their next message cannot be
   * decrypted.
   */
  const hearsOfSession = (contact: Contact) => hasSession(contact) && services.presenceGuard.mayAnswer(contact.did);

  /** Whether the safety number differs from the one that the user compared. A new session alone does not change it. */
  async function hasOtherNumber(peerDid: Did): Promise<boolean> {
    const compared = verifiedRecordFor(store.get().verifiedPeers, peerDid);
    const number = compared && (await services.session?.crypto.safetyNumber(peerDid).catch(() => undefined));
    return number !== undefined && digitsOf(number) !== digitsOf(compared!.digits);
  }

  /**
   * Adds a notice about a new session to the chat, unless the last message there says the same. If the new session is expected, a notice
   * appears only when a safety number that the user compared has changed.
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

  /** Rejects if the person's keys cannot be fetched, or if the gateway does not accept the envelope. */
  async function beginSession(peerDid: Did, reason: string): Promise<void> {
    const { session, messageOutbox } = services;
    if (!session) throw new Error('Not connected');
    const envelope = await session.crypto.resetSession(peerDid, reason);
    // Without this envelope, the person's next messages could not be decrypted. As a `service` envelope, it is not the first to be
    // dropped from a full mailbox.
    const isSent = await session.gateway.deliverEnvelope({ ...envelope, notify: false, service: true });
    if (!isSent) throw new Error('The new session was not announced');
    services.otherDevice.noteRenewed(peerDid);
    // The person may have another device, which lacks the user's profile. After a move of the user's own account, their device is the
    // same.
    if (reason !== DEVICE_TRANSFER_REASON) forgetProfileSent(peerDid);
    await messageOutbox.forgetEnvelopes(peerDid);
  }

  /** Begins a new session, and mentions it in the chat if the user should know. Rejects like `beginSession`. */
  async function renewSession(peerDid: Did, variant: 'auto' | 'manual'): Promise<void> {
    if (variant === 'manual') await services.historyStore.clearAutoReset(peerDid);
    // New sessions are normal for users of two devices, and after a move of the account, when friends still write to the former device.
    const isExpected = variant === 'auto' && (services.otherDevice.isKnown() || isDeviceTransferPending());
    await beginSession(peerDid, isExpected ? DEVICE_TRANSFER_REASON : variant === 'auto' ? 'BROKEN_STATE' : 'MANUAL');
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
      // The person's keys could not be fetched for a moment. Their message stays at the gateway until the next login, so this tries
      // again by itself.
      setTimeout(() => {
        if (attempts.get(peerDid) === attempt) void attemptFor(peerDid);
      }, MIN_AUTO_RESET_INTERVAL_MS);
    }
    // Without a connection, the next login brings the message again, and must not wait for the former attempt.
    if (!session?.gateway.isReady()) attempts.delete(peerDid);
    return false;
  }

  const setAwaitingMessages = (peerDid: Did, owesTexts: true | undefined) =>
    store.set('contacts', (all) =>
      updateContact(all, peerDid, (contact) => (contact.owesTexts === owesTexts ? contact : { ...contact, owesTexts })),
    );

  function attemptFor(peerDid: Did): Promise<boolean> {
    const last = attempts.get(peerDid);
    if (last && (last.at === undefined || Math.abs(now() - last.at) < MIN_AUTO_RESET_INTERVAL_MS))
      return last.isRenewed;
    const attempt: { at?: number; isRenewed: Promise<boolean> } = {
      isRenewed: services.presenceGuard
        .whenMayAnswer(peerDid)
        .then(() => services.otherDevice.whenOurs(peerDid))
        .then((isOurs) => {
          if (!isOurs) {
            attempts.delete(peerDid);
            return false;
          }
          attempt.at = now();
          return new Promise<boolean>((resolve) => {
            // Friends come first, so that they do not wait for many strangers with messages that nobody can decrypt.
            void inRank(rankOf(store.get(), peerDid), () => renewIfAllowed(peerDid).then(resolve).then(rest));
          });
        }),
    };
    attempts.set(peerDid, attempt);
    return attempt.isRenewed;
  }

  function announce(peerDid: Did, failures: number) {
    const attempt = failures - 1;
    if (attempt > MAX_ANNOUNCED_SESSION_RETRIES) {
      const message = 'Session state damaged beyond automatic recovery. Manual prekey reset recommended.';
      appEventBus.emit('crypto:session_error', { peerDid, fatal: true, message });
    } else if (attempt > 0) appEventBus.emit('crypto:session_recovery_started', { peerDid, attempt });
  }

  /**
   * Begins a new session with each of these people, because the account was restored or moved to this device. The chats do not mention
   * it. `soft`: the account came from another device. Never rejects. Returns false if some of them could not be told.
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
        await beginSession(did, soft ? DEVICE_TRANSFER_REASON : 'REINSTALLED');
        told(did);
        await services.historyStore.clearAutoReset(did);
      } catch (error) {
        console.warn('[SessionRecovery] not renewed', error);
        isComplete = false;
      }
    }
    return isComplete;
  }

  /** Continues until all friends have heard of this device, including those who are found in the account copy meanwhile. */
  async function tellOfTransfer(): Promise<void> {
    const heard = new Set(readToldFriends());
    const told = (did: Did) => {
      heard.add(normalizeDid(did));
      noteToldFriend(normalizeDid(did));
    };
    while (isDeviceTransferPending()) {
      const others = store.get().contacts.filter((one) => hearsOfSession(one) && !heard.has(normalizeDid(one.did)));
      // Friends who are added later are told then, because each change of the contacts starts this function again.
      if (!others.length) return endDeviceTransfer();
      // The next login tells the friends who could not be reached.
      if (!(await resetAllPeerSessions(others, { soft: true, told }))) return;
    }
  }
  let telling: Promise<void> | undefined;

  return {
    appendSessionNotice,
    renewSession,
    resetAllPeerSessions,

    /** To be called after each login: friends still write to the device from which the account came. */
    finishDeviceTransfer(): Promise<void> {
      telling ??= tellOfTransfer().finally(() => {
        telling = undefined;
      });
      return telling;
    },

    recordSuccess(peerDid: Did): void {
      failuresInARow.delete(normalizeDid(peerDid));
      // After the first message, the other missing ones arrive within seconds.
      if (findContact(store.get().contacts, peerDid)?.owesTexts)
        setTimeout(() => setAwaitingMessages(peerDid, undefined), MESSAGE_RESEND_DURATION_MS);
      services.otherDevice.writesHere(normalizeDid(peerDid));
    },

    /**
     * Resolves with true if this device cannot get the message any more, because a new session has begun. Its sender's app then sends it
     * again. That may take until the user touches this device. If `isText`, the chat says that a message is on its way.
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
      // The chat stops waiting for missing messages if the person has written in the new session by now.
      if (isRenewed && isText && failuresInARow.has(did)) setAwaitingMessages(did, true);
      return isRenewed;
    },

    /**
     * The person has begun a new session. It counts as known here only after the messages that they had not received are waiting to be
     * sent again.
     */
    async peerRenewedSession(peerDid: Did, reason: string): Promise<void> {
      const { session, messageOutbox } = services;
      forgetProfileSent(peerDid);
      session?.crypto.evictBundle(peerDid).catch(() => undefined);
      await messageOutbox.sendAgain(peerDid);
      services.receipts.sayAgain(peerDid);
      await appendSessionNotice(peerDid, 'peer', { isExpected: reason === DEVICE_TRANSFER_REASON });
    },
  };
}

export type SessionRecovery = ReturnType<typeof createSessionRecovery>;

declare module '../../foundation/app' {
  interface Services {
    sessionRecovery: SessionRecovery;
  }
}
