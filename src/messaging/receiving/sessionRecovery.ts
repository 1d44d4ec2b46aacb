/**
 * Begins a new session with a person whose messages can no longer be decrypted, and handles new sessions that other people begin. After a
 * new session, both apps send the messages again that the other one has not received.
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

export const MIN_INTERVAL_BETWEEN_AUTOMATIC_ENCRYPTION_SESSION_RESETS_MS = 60_000;
const UNDECRYPTABLE_ENVELOPES_IN_A_ROW_BEFORE_SESSION_COUNTS_AS_BROKEN = 4;
/** The reason that this device gives for a new encryption session if the user has only changed to another device. */
export const ENCRYPTION_SESSION_RESET_REASON_DEVICE_CHANGE = 'DEVICE_TRANSFER';
/** After the first missing message that a person's app sends again, all other missing ones arrive within this time. */
const HIDE_WAITING_NOTICE_AFTER_FIRST_RESENT_MESSAGE_MS = 3_000;
/**
 * The pause between beginning two encryption sessions. Each needs an envelope, and the gateway limits how many a device may send in a short
 * time.
 */
const PAUSE_BETWEEN_NEW_SESSIONS_WITH_DIFFERENT_PEOPLE_MS = 450;

type Deps = {
  store: Store;
  services: {
    session: {
      crypto: Pick<Session['crypto'], 'resetSession' | 'evictBundle' | 'safetyNumber'>;
      gateway: Pick<Session['gateway'], 'isReady' | 'sendEnvelopeAndWait'>;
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

const rest = () => new Promise((rested) => setTimeout(rested, PAUSE_BETWEEN_NEW_SESSIONS_WITH_DIFFERENT_PEOPLE_MS));
const hasSession = ({ did, isAi, isGroup }: Contact): boolean => !isAi && !isGroup && isPersonDid(did);
const digitsOf = (number: string) => number.replace(/\D/g, '');

/** Whether the crypto worker has decrypted this message before. */
export const isDuplicateCryptoError = (error: unknown): boolean => codeOf(error) === 'repeat';

/**
 * True for errors of the crypto worker after which this device can never decrypt the message. "repeat" is false because the device has
 * already decrypted the message. The others are false because another attempt may succeed.
 */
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
   * The last automatic attempt to begin a new session with each person. `at`: when it was made, or undefined while it still has to wait,
   * for example until the user touches this device.
   */
  const attempts = new Map<Did, { at?: number; isRenewed: Promise<boolean> }>();
  const inRank = createRankedQueue();
  /**
   * Whether this contact is told of the new session now. Strangers who must not notice that the user is online are not told: they get a new
   * session when their next message cannot be decrypted.
   */
  const hearsOfSession = (contact: Contact) => hasSession(contact) && services.presenceGuard.mayAnswer(contact.did);

  /** Whether the person's safety number differs from the one that the user has compared. A new session alone does not change the number. */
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

  /**
   * Begins a new session with this person. Rejects if the person's keys cannot be fetched, or if the gateway does not accept the envelope
   * that begins the session.
   */
  async function beginSession(peerDid: Did, reason: string): Promise<void> {
    const { session, messageOutbox } = services;
    if (!session) throw new Error('Not connected');
    const envelope = await session.crypto.resetSession(peerDid, reason);
    // This envelope tells the person's app of the new session. Without it, this device could not decrypt the person's next messages. So it
    // is marked as `service`, because gateways drop such envelopes last when a mailbox is full.
    const isSent = await session.gateway.sendEnvelopeAndWait({ ...envelope, notify: false, service: true });
    if (!isSent) throw new Error('The new session was not announced');
    services.otherDevice.noteRenewed(peerDid);
    // The person may have a new device, which lacks the user's profile, so send the profile again. That is not necessary if the session is
    // only new because the user has moved the account to this device.
    if (reason !== ENCRYPTION_SESSION_RESET_REASON_DEVICE_CHANGE) forgetProfileSent(peerDid);
    await messageOutbox.forgetEnvelopes(peerDid);
  }

  /** Begins a new session, and mentions it in the chat if the user should know. Rejects like `beginSession`. */
  async function renewSession(peerDid: Did, variant: 'auto' | 'manual'): Promise<void> {
    if (variant === 'manual') await services.historyStore.clearAutoReset(peerDid);
    // New sessions are normal if the user has two devices, or if the account has moved to this device and friends still write to the former
    // one. Then the chat usually does not mention them.
    const isExpected = variant === 'auto' && (services.otherDevice.isKnown() || isDeviceTransferPending());
    await beginSession(
      peerDid,
      isExpected ? ENCRYPTION_SESSION_RESET_REASON_DEVICE_CHANGE : variant === 'auto' ? 'BROKEN_STATE' : 'MANUAL',
    );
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
      // Perhaps the person's keys could not be fetched for a moment. The undecrypted message will not arrive again before the next login,
      // so try to begin a new session again after a minute.
      setTimeout(() => {
        if (attempts.get(peerDid) === attempt) void attemptFor(peerDid);
      }, MIN_INTERVAL_BETWEEN_AUTOMATIC_ENCRYPTION_SESSION_RESETS_MS);
    }
    // If there is no connection, forget this attempt to begin a new session. The next login brings the undecrypted message again, and the
    // next attempt should then begin without a pause.
    if (!session?.gateway.isReady()) attempts.delete(peerDid);
    return false;
  }

  const setAwaitingMessages = (peerDid: Did, owesTexts: true | undefined) =>
    store.set('contacts', (all) =>
      updateContact(all, peerDid, (contact) => (contact.owesTexts === owesTexts ? contact : { ...contact, owesTexts })),
    );

  function attemptFor(peerDid: Did): Promise<boolean> {
    const last = attempts.get(peerDid);
    if (
      last &&
      (last.at === undefined || Math.abs(now() - last.at) < MIN_INTERVAL_BETWEEN_AUTOMATIC_ENCRYPTION_SESSION_RESETS_MS)
    )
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
            // New sessions with friends are begun first, because many strangers may have sent messages that nobody can decrypt.
            void inRank(rankOf(store.get(), peerDid), () => renewIfAllowed(peerDid).then(resolve).then(rest));
          });
        }),
    };
    attempts.set(peerDid, attempt);
    return attempt.isRenewed;
  }

  function announce(peerDid: Did, failures: number) {
    if (failures > UNDECRYPTABLE_ENVELOPES_IN_A_ROW_BEFORE_SESSION_COUNTS_AS_BROKEN) {
      const message = 'Session state damaged beyond automatic recovery. Manual prekey reset recommended.';
      appEventBus.emit('crypto:session_error', { peerDid, fatal: true, message });
    } else if (failures > 1) appEventBus.emit('crypto:session_recovery_started', { peerDid, attempt: failures - 1 });
  }

  /**
   * Begins a new session with each of these people, because the account was restored or moved to this device. The chats do not mention
   * it. `soft`: the account was moved from another device, and not restored. Never rejects. Resolves with false if some of these people
   * could not be reached.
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
        await beginSession(did, soft ? ENCRYPTION_SESSION_RESET_REASON_DEVICE_CHANGE : 'REINSTALLED');
        told(did);
        await services.historyStore.clearAutoReset(did);
      } catch (error) {
        console.warn('[SessionRecovery] not renewed', error);
        isComplete = false;
      }
    }
    return isComplete;
  }

  /**
   * After the account has moved to this device, begins a new session with each friend. Continues until all friends know this device,
   * including those who are only found later, in the account's copy at the gateway.
   */
  async function tellOfTransfer(): Promise<void> {
    const heard = new Set(readToldFriends());
    const told = (did: Did) => {
      heard.add(normalizeDid(did));
      noteToldFriend(normalizeDid(did));
    };
    while (isDeviceTransferPending()) {
      const others = store.get().contacts.filter((one) => hearsOfSession(one) && !heard.has(normalizeDid(one.did)));
      // Friends who are found later are told of this device then, because this function is called again with each change of the contacts.
      if (!others.length) return endDeviceTransfer();
      // Friends who cannot be reached now are told of this device after the next login.
      if (!(await resetAllPeerSessions(others, { soft: true, told }))) return;
    }
  }
  let telling: Promise<void> | undefined;

  return {
    appendSessionNotice,
    renewSession,
    resetAllPeerSessions,

    /**
     * To be called after each login and each change of the contacts. If the account has moved to this device, tells the friends who still
     * write to the former one.
     */
    finishDeviceTransfer(): Promise<void> {
      telling ??= tellOfTransfer().finally(() => {
        telling = undefined;
      });
      return telling;
    },

    recordSuccess(peerDid: Did): void {
      failuresInARow.delete(normalizeDid(peerDid));
      // The person's app now sends the missing messages again. After the first one, all others arrive within seconds. Then the chat no
      // longer says that it waits for them.
      if (findContact(store.get().contacts, peerDid)?.owesTexts)
        setTimeout(() => setAwaitingMessages(peerDid, undefined), HIDE_WAITING_NOTICE_AFTER_FIRST_RESENT_MESSAGE_MS);
      services.otherDevice.writesHere(normalizeDid(peerDid));
    },

    /**
     * To be called when a message could not be decrypted. Begins a new session with its sender. If the user may be using another device,
     * this waits until they touch this one. Resolves with true if there is a new session: the sender's app then sends the message again,
     * and the undecryptable one is not needed any more. If `isText`, the chat says that a message is on its way.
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
      // If the person has already written in the new session, the missing messages have arrived, so the chat does not say that it waits
      // for them.
      if (isRenewed && isText && failuresInARow.has(did)) setAwaitingMessages(did, true);
      return isRenewed;
    },

    /**
     * To be called when a person has begun a new session. Resolves only after the messages that this person has not received are in the
     * outbox again. The delivery is confirmed after that, so a closed page loses nothing.
     */
    async peerRenewedSession(peerDid: Did, reason: string): Promise<void> {
      const { session, messageOutbox } = services;
      forgetProfileSent(peerDid);
      session?.crypto.evictBundle(peerDid).catch(() => undefined);
      await messageOutbox.sendAgain(peerDid);
      services.receipts.sayAgain(peerDid);
      await appendSessionNotice(peerDid, 'peer', {
        isExpected: reason === ENCRYPTION_SESSION_RESET_REASON_DEVICE_CHANGE,
      });
    },
  };
}

export type SessionRecovery = ReturnType<typeof createSessionRecovery>;

declare module '../../foundation/app' {
  interface Services {
    sessionRecovery: SessionRecovery;
  }
}
