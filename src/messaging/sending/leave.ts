/** Sends the outbox entries of a conversation, in the order in which they were written. First attempts and retries both use `leave`. */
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
import type { LateChanges } from './lateChanges';
import type { LeavingRows } from './leavingRows';
import type { OwnEffects } from './ownEffects';
import type { Jobs } from './persistentQueue';
import { createResendBatches } from './resendBatches';
import type { Resending } from './resending';
import type { Sealing } from './sealing';
import type { HandedOver, Outcome, Settling } from './settling';
import type { Waiting } from './waitingSignals';

/** Result of sending. "sent": the gateway has the message. "parked": it will be sent later, automatically. */
export type SendResult = { outcome: Outcome; error?: unknown };

/** The delay before the next attempt to send, by the number of attempts so far. */
export const outboxBackoffMs = (attempts: number): number =>
  Math.min(attempts > MESSAGE_OUTBOX_MAX_ATTEMPTS ? 600_000 : 30_000, 1_000 * 1.8 ** Math.max(0, attempts - 1));

/** A message that the user has just written in this tab. `stored` resolves once the message and its outbox entry are stored. */
type NewMessage = { stored: Promise<unknown>; isStored?: true; mayFail: boolean; delivery?: Promise<SendResult> };

type Deps = {
  store: Store;
  services: { features: Pick<ExtensionPoints, 'outbound'> };
  now(): Time;
  update<T>(change: (entries: Jobs<MessageOutboxEntry>) => T): Promise<T>;
  isReady(): boolean;
  look(): Promise<Waiting>;
  sealing: Sealing;
  settling: Settling;
  rows: LeavingRows;
  lateChanges: LateChanges;
  effects: OwnEffects;
  resending: Pick<Resending, 'resetReceipts'>;
};

export function createLeave({ store, services, now, update, isReady, look, ...deps }: Deps) {
  const { sealing, settling, rows, lateChanges, effects, resending } = deps;
  const batches = createResendBatches({ store, now });
  const inTurnOf = createQueues();
  /** Ids of outbox entries that this tab is sending right now, or must not send. */
  const inFlight = new Set<MessageId>();
  const newMessages = new Map<MessageId, NewMessage>();
  /** People who have just begun a new session: the messages that they lack are being put back into the outbox. */
  const preparingResends = new Map<Did, Promise<void>>();

  const canBeSent = (entry: MessageOutboxEntry) => !entry.isGroup || services.features.outbound.groups !== undefined;
  const dueAt = ({ lastAttemptAt, attempts }: MessageOutboxEntry): Time =>
    // `lastAttemptAt` is in the future: the clock was set back since.
    lastAttemptAt === undefined || lastAttemptAt > now() ? 0 : lastAttemptAt + outboxBackoffMs(attempts);

  /**
   * Gives one entry to the gateway. Returns before the gateway answers, so that the next entry can follow. Null if the entry was removed
   * meanwhile, and "not yet" if its reader has begun a new session: the messages that they lack go first.
   */
  async function handOver(entry: MessageOutboxEntry): Promise<HandedOver | 'not yet' | null> {
    const { state } = entry;
    if (state.name === 'taken') return { envelopeId: state.envelopeId, accepted: Promise.resolve(state.at) };
    const from = rows.prepareToSend(entry);
    const at = now();
    const leftAt = firstLeftAt(entry, at);
    const { envelope, deliver } = await sealing.seal({ ...from, leftAt });
    const current = await update((entries) => {
      const stored = entries[entry.id];
      const sealed = stored && next(stored, { name: 'encrypted', from: entry, text: from.text, envelope, at });
      if (sealed) entries[entry.id] = sealed;
      return sealed;
    });
    // The outbox entry was removed or is being undone, here or in another tab.
    if (!current || current.state.name === 'late') return null;
    if (current.sessions !== entry.sessions || preparingResends.has(normalizeDid(entry.conversationId)))
      return 'not yet';
    const envelopeId = readFilledText(envelope?.id);
    // Encrypt the entry again if it was edited meanwhile, encrypted by another tab, or encrypted for an old session.
    if (current.text !== from.text || envelopeIdOf(current) !== envelopeId) return handOver(current);
    rows.showSentVersion(entry, from);
    if (state.name !== 'sealed') resending.resetReceipts(entry);
    return { envelopeId, leftAt, arrivedBefore: rows.arrivedBefore(entry), accepted: deliver() };
  }

  /** Handles a failed encryption. A message that the user has just written fails at once; later attempts are retried in the background. */
  async function settleEncryptionError(entry: MessageOutboxEntry, error: unknown): Promise<SendResult> {
    console.warn('[MessageOutbox] attempt failed', error);
    if (!newMessages.get(entry.id)?.mayFail)
      return { outcome: (await settling.settleFailedAttempt(entry)) ? 'failed' : 'parked', error };
    await update((entries) => void delete entries[entry.id]).catch(() => undefined);
    settling.report(entry, 'failed');
    return { outcome: 'failed', error };
  }

  async function settle(entry: MessageOutboxEntry, sent: HandedOver | null): Promise<SendResult> {
    if (!sent) return { outcome: 'sent' };
    void rows.markIfSlow(entry, sent.accepted);
    // The page in which a message or signal was written already shows its effect.
    if (!newMessages.has(entry.id)) {
      const accepted = changesOf(entry) ? await sent.accepted : true;
      // Skip an unsending or edit that came too late, because another tab may have undone it.
      if (accepted && !lateChanges.isLate(entry, settling.timeOf(entry, accepted))) await effects.take(entry);
    }
    return { outcome: await settling.settle(entry, sent) };
  }

  async function leaveInOrder(did: Did): Promise<Promise<SendResult>[]> {
    // Storing a message may take longer than storing a later signal that refers to it.
    await Promise.allSettled([...newMessages.values()].map(({ stored }) => stored));
    const left: Promise<SendResult>[] = [];
    const { entries, isEarly } = await look();
    await effects.loadMessages(did, entries);
    for (const entry of entries) {
      if (entry.conversationId !== did || !canBeSent(entry) || isEarly(entry)) continue;
      if (inFlight.has(entry.id)) {
        // The reader has begun a new session since. The entry is sent again after the gateway's answer, before all others.
        if (entry.state.name === 'owed') break;
        continue;
      }
      const newMessage = newMessages.get(entry.id);
      if (!isReady() || preparingResends.has(normalizeDid(did)) || (newMessage && !newMessage.isStored)) break;
      if (dueAt(entry) > now()) {
        // Later messages wait for the retry of this one. After five attempts they overtake it.
        if (entry.attempts < MESSAGE_OUTBOX_MAX_ATTEMPTS) break;
        continue;
      }
      if (entry.state.name === 'owed' && !batches.mayLeave(entry, entries)) break;
      if (await lateChanges.undoOverdue(entry)) continue;
      inFlight.add(entry.id);
      const sent = await handOver(entry).catch((error: unknown) => ({ error }));
      if (sent === 'not yet') {
        inFlight.delete(entry.id);
        return [...left, ...(await leaveInOrder(did))];
      }
      const couldNotEncrypt = sent !== null && 'error' in sent;
      const settled = couldNotEncrypt ? settleEncryptionError(entry, sent.error) : settle(entry, sent);
      const delivery = settled
        .catch((error): SendResult => {
          // The outbox entry stays and is sent again. The gateway recognises the duplicate.
          console.warn('[MessageOutbox] not noted yet', error);
          return { outcome: 'parked' };
        })
        .finally(() => inFlight.delete(entry.id));
      left.push(delivery);
      if (newMessage) newMessage.delivery = delivery;
      if (couldNotEncrypt) break;
    }
    return left;
  }

  return {
    beginBatches: batches.begin,
    /** Sends nothing to this person until `work` is done. */
    async pauseWhile(did: Did, work: () => Promise<void>): Promise<void> {
      const key = normalizeDid(did);
      const working = work();
      preparingResends.set(key, working);
      // The person may begin another session meanwhile.
      await working.finally(() => preparingResends.get(key) === working && preparingResends.delete(key));
    },
    /** The ids of outbox entries that this tab must not send. */
    inFlight,

    /**
     * Registers a message that the user has just written. With `mayFail` it fails at once if its reader has no keys, instead of waiting.
     */
    begin(id: MessageId, stored: Promise<unknown>, mayFail: boolean): NewMessage {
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
    end: (id: MessageId): void => void newMessages.delete(id),
    /** Resolves once a message that was just written is in the outbox. */
    whenStored: async (id: MessageId): Promise<void> => void (await newMessages.get(id)?.stored.catch(() => undefined)),
    /** The gateway's answer to a message that was just written in this tab. Undefined for all others. */
    answerTo: (id: MessageId): Promise<SendResult> | undefined => newMessages.get(id)?.delivery,
    /** Whether this tab is sending the message, or is about to. */
    isLeaving: (id: MessageId): boolean => inFlight.has(id) || newMessages.has(id),

    /** When the next attempt to send is due. Undefined if nothing waits. */
    async nextDue(): Promise<Time | undefined> {
      const { entries, isEarly } = await look();
      const waiting = entries.filter((entry) => canBeSent(entry) && !inFlight.has(entry.id) && !isEarly(entry));
      return waiting.length ? Math.min(...waiting.map(dueAt)) : undefined;
    },

    /** Resolves once everything that is due was given to the gateway. The promises in its result resolve when the gateway has answered. */
    leave: (did: Did): Promise<Promise<SendResult>[]> => inTurnOf(did, () => leaveInOrder(did)),
  };
}
