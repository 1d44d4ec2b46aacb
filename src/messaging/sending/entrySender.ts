/**
 * Sends the outbox entries of a conversation, in the order in which they were written. The function `sendDue` is used for first
 * attempts and for retries.
 */
import type { Store } from '../../foundation/app';
import { normalizeDid } from '../../foundation/did';
import type { ExtensionPoints } from '../../foundation/features';
import { createQueues } from '../../foundation/queues';
import { readFilledText } from '../../foundation/readers';
import type { Did, MessageId, Time } from '../../foundation/records';
import {
  changesOf,
  envelopeIdOf,
  firstLeftAt,
  MESSAGE_OUTBOX_MAX_ATTEMPTS,
  type MessageOutboxEntry,
  next,
} from './entryState';
import type { GatewayAnswers, Outcome, SendAttempt } from './gatewayAnswers';
import type { LateChanges } from './lateChanges';
import type { OutgoingRows } from './outgoingRows';
import type { OwnEffects } from './ownEffects';
import type { Jobs } from './persistentQueue';
import { createResendBatches } from './resendBatches';
import type { Resending } from './resending';
import type { Sealing } from './sealing';
import type { Waiting } from './waitingSignals';

/** The result of sending a message or signal. "sent": the gateway has the message. "parked": it will be sent later, automatically. */
export type SendResult = { outcome: Outcome; error?: unknown };

/** The delay before the next attempt to send, by the number of attempts so far. */
export const outboxBackoffMs = (attempts: number): number =>
  Math.min(attempts > MESSAGE_OUTBOX_MAX_ATTEMPTS ? 600_000 : 30_000, 1_000 * 1.8 ** Math.max(0, attempts - 1));

/** A message that the user has just written in this tab. `stored` resolves once the message and its outbox entry are stored. */
type NewMessage = { stored: Promise<unknown>; isStored?: true; mayFail: boolean; result?: Promise<SendResult> };

type Deps = {
  store: Store;
  services: { features: Pick<ExtensionPoints, 'outbound'> };
  now(): Time;
  update<T>(change: (entries: Jobs<MessageOutboxEntry>) => T): Promise<T>;
  isReady(): boolean;
  look(): Promise<Waiting>;
  sealing: Sealing;
  answers: GatewayAnswers;
  rows: OutgoingRows;
  lateChanges: LateChanges;
  effects: OwnEffects;
  resending: Pick<Resending, 'resetReceipts'>;
};

export function createEntrySender({ store, services, now, update, isReady, look, ...deps }: Deps) {
  const { sealing, answers, rows, lateChanges, effects, resending } = deps;
  const batches = createResendBatches({ store, now });
  const inTurnOf = createQueues();
  /** Ids of outbox entries that `sendDue` must skip: this tab is sending them right now, or the user is just unsending them. */
  const inFlight = new Set<MessageId>();
  const newMessages = new Map<MessageId, NewMessage>();
  /**
   * People who have just begun a new session. Nothing is sent to them until the messages that they lack are in the outbox again, because
   * those have to be sent first.
   */
  const preparingResends = new Map<Did, Promise<void>>();

  const canBeSent = (entry: MessageOutboxEntry) => !entry.isGroup || services.features.outbound.groups !== undefined;
  const dueAt = ({ lastAttemptAt, attempts }: MessageOutboxEntry): Time =>
    // If `lastAttemptAt` is in the future, the clock was set back since. Then try immediately.
    lastAttemptAt === undefined || lastAttemptAt > now() ? 0 : lastAttemptAt + outboxBackoffMs(attempts);

  /**
   * Encrypts one message or signal from the outbox, and gives it to the gateway. Resolves before the gateway answers, so that the next one
   * can follow. Resolves with null if it was removed from the outbox meanwhile, or if it is an unsending or edit that came too late.
   * Resolves with "not yet" if its reader has begun a new session, because the messages that the reader lacks have to be sent first.
   */
  async function encryptAndSend(entry: MessageOutboxEntry): Promise<SendAttempt | 'not yet' | null> {
    const { state } = entry;
    if (state.name === 'taken')
      return { entry, envelopeId: state.envelopeId, leftAt: entry.leftAt, accepted: Promise.resolve(state.at) };
    const from = rows.prepareToSend(entry);
    const at = now();
    const leftAt = firstLeftAt(entry, at);
    const { envelope, giveToGateway } = await sealing.seal({ ...from, leftAt });
    const current = await update((entries) => {
      const stored = entries[entry.id];
      const sealed = stored && next(stored, { name: 'encrypted', from: entry, text: from.text, envelope, at });
      if (sealed) entries[entry.id] = sealed;
      return sealed;
    });
    // Send nothing if the message was removed from the outbox meanwhile, or if it is an unsending or edit that came too late.
    if (!current || current.state.name === 'late') return null;
    if (current.sessions !== entry.sessions || preparingResends.has(normalizeDid(entry.conversationId)))
      return 'not yet';
    const envelopeId = readFilledText(envelope?.id);
    // The message was edited meanwhile, encrypted by another tab, or encrypted for an old session. So begin again with the stored entry.
    if (current.text !== from.text || envelopeIdOf(current) !== envelopeId) return encryptAndSend(current);
    rows.showSentVersion(entry, from);
    if (state.name !== 'sealed') resending.resetReceipts(entry);
    return { entry, envelopeId, leftAt, arrivedBefore: rows.arrivedBefore(entry), accepted: giveToGateway() };
  }

  /**
   * Handles a failed encryption. A message that the user has just written fails immediately, because the user can react. All others are
   * retried in the background.
   */
  async function handleEncryptionError(entry: MessageOutboxEntry, error: unknown): Promise<SendResult> {
    console.warn('[MessageOutbox] attempt failed', error);
    if (!newMessages.get(entry.id)?.mayFail)
      return { outcome: (await answers.handleFailedAttempt(entry)) ? 'failed' : 'parked', error };
    await update((entries) => void delete entries[entry.id]).catch(() => undefined);
    answers.showStatus(entry, 'failed');
    return { outcome: 'failed', error };
  }

  async function handleAnswer(attempt: SendAttempt | null): Promise<SendResult> {
    if (!attempt) return { outcome: 'sent' };
    // Another tab may have changed the outbox entry since this tab read it first, so use the one that was sent.
    const { entry } = attempt;
    void rows.markIfSlow(entry, attempt.accepted);
    // If the message or signal was not written in this page, show its effect here.
    if (!newMessages.has(entry.id)) {
      const accepted = changesOf(entry) ? await attempt.accepted : true;
      // Skip an unsending or edit that came too late, because another tab may have undone it.
      if (accepted && !lateChanges.isLate(entry, answers.timeOf(entry, accepted))) await effects.apply(entry);
    }
    return { outcome: await answers.apply(attempt) };
  }

  async function sendInOrder(did: Did): Promise<Promise<SendResult>[]> {
    // Wait until all new messages are stored. Otherwise a signal could be sent before the message to which it refers, because it may be
    // stored faster.
    await Promise.allSettled([...newMessages.values()].map(({ stored }) => stored));
    const results: Promise<SendResult>[] = [];
    const { entries, isEarly } = await look();
    await effects.loadMessages(did, entries);
    for (const entry of entries) {
      if (entry.conversationId !== did || !canBeSent(entry) || isEarly(entry)) continue;
      if (inFlight.has(entry.id)) {
        // This message or signal was sent, but its reader has begun a new session since. After the gateway's answer it is sent again, and
        // everything after it in the outbox has to wait for that.
        if (entry.state.name === 'owed') break;
        continue;
      }
      const newMessage = newMessages.get(entry.id);
      if (!isReady() || preparingResends.has(normalizeDid(did)) || (newMessage && !newMessage.isStored)) break;
      if (dueAt(entry) > now()) {
        // Later messages wait until this one was retried. After five attempts, they no longer wait.
        if (entry.attempts < MESSAGE_OUTBOX_MAX_ATTEMPTS) break;
        continue;
      }
      if (entry.state.name === 'owed' && !batches.maySend(entry, entries)) break;
      if (await lateChanges.undoOverdue(entry)) {
        // If an unsending was undone, its message may be in the outbox again, before these entries, so begin again. But if the disk was too
        // full to store that, the unsending is still in the outbox. Then go on with the next entry.
        const isUndone = (await look()).entries.every(({ id }) => id !== entry.id);
        if (isUndone) return [...results, ...(await sendInOrder(did))];
        continue;
      }
      inFlight.add(entry.id);
      const sent = await encryptAndSend(entry).catch((error: unknown) => ({ error }));
      if (sent === 'not yet') {
        inFlight.delete(entry.id);
        return [...results, ...(await sendInOrder(did))];
      }
      const couldNotEncrypt = sent !== null && 'error' in sent;
      const handled = couldNotEncrypt ? handleEncryptionError(entry, sent.error) : handleAnswer(sent);
      const result = handled
        .catch((error): SendResult => {
          // The gateway's answer could not be stored. So the message stays in the outbox and is sent again, and the gateway recognises the
          // duplicate.
          console.warn('[MessageOutbox] not noted yet', error);
          return { outcome: 'parked' };
        })
        .finally(() => inFlight.delete(entry.id));
      results.push(result);
      if (newMessage) newMessage.result = result;
      if (couldNotEncrypt) break;
    }
    return results;
  }

  return {
    beginBatches: batches.begin,
    /** Runs `work`, and sends nothing to this person meanwhile. */
    async pauseWhile(did: Did, work: () => Promise<void>): Promise<void> {
      const key = normalizeDid(did);
      const working = work();
      preparingResends.set(key, working);
      // If the person has begun another session meanwhile, the messages for that session are still being prepared, so nothing may be sent
      // yet.
      await working.finally(() => preparingResends.get(key) === working && preparingResends.delete(key));
    },
    /** The ids of outbox entries that are being sent or unsent right now, so that `sendDue` skips them. */
    inFlight,

    /**
     * Notes that the user has just written this message. `mayFail`: if the message cannot be encrypted, for example because its reader has
     * no keys, it fails immediately instead of waiting.
     */
    noteNewMessage(id: MessageId, stored: Promise<unknown>, mayFail: boolean): NewMessage {
      const newMessage: NewMessage = { stored, mayFail };
      stored.then(
        () => {
          newMessage.isStored = true;
        },
        () => newMessages.delete(id),
      );
      newMessages.set(id, newMessage);
      return newMessage;
    },
    forgetNewMessage: (id: MessageId): void => void newMessages.delete(id),
    /** Resolves once a message that was just written is in the outbox. */
    whenStored: async (id: MessageId): Promise<void> => void (await newMessages.get(id)?.stored.catch(() => undefined)),
    /** The outcome of sending a message that was just written in this tab. Undefined for all other messages. */
    resultOf: (id: MessageId): Promise<SendResult> | undefined => newMessages.get(id)?.result,
    /** Whether this tab is sending the message, or is about to. */
    isSending: (id: MessageId): boolean => inFlight.has(id) || newMessages.has(id),

    /** When the next attempt to send is due. Undefined if nothing waits. */
    async nextDue(): Promise<Time | undefined> {
      const { entries, isEarly } = await look();
      const waiting = entries.filter((entry) => canBeSent(entry) && !inFlight.has(entry.id) && !isEarly(entry));
      return waiting.length ? Math.min(...waiting.map(dueAt)) : undefined;
    },

    /**
     * Sends everything that is due in this conversation. Resolves once all of it was given to the gateway. Each promise in the result
     * resolves when the gateway has answered.
     */
    sendDue: (did: Did): Promise<Promise<SendResult>[]> => inTurnOf(did, () => sendInOrder(did)),
  };
}
