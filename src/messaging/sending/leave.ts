/**
 * The one way out of the outbox, for a first attempt and for later ones: `leave` hands over what is due in one conversation, in the order
 * in which it was written.
 */
import type { Store } from '../../foundation/app';
import { normalizeDid } from '../../foundation/did';
import type { Rooms } from '../../foundation/features';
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
import { createPortions } from './portions';
import type { Resending } from './resending';
import type { Sealing } from './sealing';
import type { HandedOver, Outcome, Settling } from './settling';
import type { Waiting } from './waitingSignals';

/** "sent": the gateway has it. "parked": it goes out later, by itself. */
export type Delivery = { outcome: Outcome; error?: unknown };

/** The wait after so many attempts. */
export const outboxBackoffMs = (attempts: number): number =>
  Math.min(attempts > MESSAGE_OUTBOX_MAX_ATTEMPTS ? 600_000 : 30_000, 1_000 * 1.8 ** Math.max(0, attempts - 1));

/** A message that the user has just written in this tab. `stored` resolves once its row and its entry are stored. */
type Fresh = { stored: Promise<unknown>; isStored?: true; mayFail: boolean; delivery?: Promise<Delivery> };

type Deps = {
  store: Store;
  services: { features: Pick<Rooms, 'outbound'> };
  now(): Time;
  update<T>(change: (entries: Jobs<MessageOutboxEntry>) => T): Promise<T>;
  isReady(): boolean;
  look(): Promise<Waiting>;
  sealing: Sealing;
  settling: Settling;
  rows: LeavingRows;
  lateChanges: LateChanges;
  effects: OwnEffects;
  resending: Pick<Resending, 'leavesAnew'>;
};

export function createLeave({ store, services, now, update, isReady, look, ...deps }: Deps) {
  const { sealing, settling, rows, lateChanges, effects, resending } = deps;
  const portions = createPortions({ store, now });
  const inTurnOf = createQueues();
  /** On their way from this tab right now. */
  const inFlight = new Set<MessageId>();
  const fresh = new Map<MessageId, Fresh>();
  /** Their new session has begun, and what they lack has yet to take its place here. */
  const held = new Map<Did, Promise<void>>();

  const canBeSent = (entry: MessageOutboxEntry) => !entry.isGroup || services.features.outbound.groups !== undefined;
  const dueAt = ({ lastAttemptAt, attempts }: MessageOutboxEntry): Time =>
    // `lastAttemptAt` is in the future: the clock was set back since.
    lastAttemptAt === undefined || lastAttemptAt > now() ? 0 : lastAttemptAt + outboxBackoffMs(attempts);

  /**
   * Hands one entry to the gateway. The answer holds the promise of its acceptance, so that the next one need not wait for that.
   * Null when it was taken back meanwhile, and "not yet" when its reader has begun a new session: what they lack goes first.
   */
  async function handOver(entry: MessageOutboxEntry): Promise<HandedOver | 'not yet' | null> {
    const { state } = entry;
    if (state.name === 'taken') return { envelopeId: state.envelopeId, accepted: Promise.resolve(state.at) };
    const from = rows.asItLeaves(entry);
    const at = now();
    const leftAt = firstLeftAt(entry, at);
    const { envelope, deliver } = await sealing.seal({ ...from, leftAt });
    const current = await update((entries) => {
      const stored = entries[entry.id];
      const sealed = stored && next(stored, { name: 'sealed', from: entry, text: from.text, envelope, at });
      if (sealed) entries[entry.id] = sealed;
      return sealed;
    });
    // Taken back, or just being undone, here or in another tab.
    if (!current || current.state.name === 'late') return null;
    if (current.sessions !== entry.sessions || held.has(normalizeDid(entry.conversationId))) return 'not yet';
    const envelopeId = readFilledText(envelope?.id);
    // As it is by now: edited, encrypted by another tab, or for a session that is over.
    if (current.text !== from.text || envelopeIdOf(current) !== envelopeId) return handOver(current);
    rows.showLeaving(entry, from);
    if (state.name !== 'sealed') resending.leavesAnew(entry);
    return { envelopeId, leftAt, arrivedBefore: rows.arrivedBefore(entry), accepted: deliver() };
  }

  /** A message that the user has just written fails at once if it cannot be encrypted. Later attempts are repeated in the background. */
  async function settleUnsealed(entry: MessageOutboxEntry, error: unknown): Promise<Delivery> {
    console.warn('[MessageOutbox] attempt failed', error);
    if (!fresh.get(entry.id)?.mayFail)
      return { outcome: (await settling.settleRefused(entry)) ? 'failed' : 'parked', error };
    await update((entries) => void delete entries[entry.id]).catch(() => undefined);
    settling.report(entry, 'failed');
    return { outcome: 'failed', error };
  }

  async function settle(entry: MessageOutboxEntry, handed: HandedOver | null): Promise<Delivery> {
    if (!handed) return { outcome: 'sent' };
    void rows.showSlowChange(entry, handed.accepted);
    // The page in which it was written shows its effect already.
    if (!fresh.has(entry.id)) {
      const accepted = changesOf(entry) ? await handed.accepted : true;
      // What came too late may be undone already, by another tab.
      if (accepted && !lateChanges.isLate(entry, settling.timeOf(entry, accepted))) await effects.take(entry);
    }
    return { outcome: await settling.settle(entry, handed) };
  }

  async function leaveInOrder(did: Did): Promise<Promise<Delivery>[]> {
    // An earlier message may take longer to store than a later one that refers to it.
    await Promise.allSettled([...fresh.values()].map(({ stored }) => stored));
    const left: Promise<Delivery>[] = [];
    const { entries, isEarly } = await look();
    await effects.readRows(did, entries);
    for (const entry of entries) {
      if (entry.conversationId !== did || !canBeSent(entry) || isEarly(entry)) continue;
      if (inFlight.has(entry.id)) {
        // Its reader has begun a new session since. It leaves once more when the gateway has answered, ahead of all others.
        if (entry.state.name === 'owed') break;
        continue;
      }
      const own = fresh.get(entry.id);
      if (!isReady() || held.has(normalizeDid(did)) || (own && !own.isStored)) break;
      if (dueAt(entry) > now()) {
        // None overtakes it, unless it would have been given up by then.
        if (entry.attempts < MESSAGE_OUTBOX_MAX_ATTEMPTS) break;
        continue;
      }
      if (entry.state.name === 'owed' && !portions.mayLeave(entry, entries)) break;
      if (await lateChanges.drop(entry)) continue;
      inFlight.add(entry.id);
      const handed = await handOver(entry).catch((error: unknown) => ({ error }));
      if (handed === 'not yet') {
        inFlight.delete(entry.id);
        return [...left, ...(await leaveInOrder(did))];
      }
      const isHeld = handed !== null && 'error' in handed;
      const settled = isHeld ? settleUnsealed(entry, handed.error) : settle(entry, handed);
      const delivery = settled
        .catch((error): Delivery => {
          // It goes once more, and the gateway recognises what it has.
          console.warn('[MessageOutbox] not noted yet', error);
          return { outcome: 'parked' };
        })
        .finally(() => inFlight.delete(entry.id));
      left.push(delivery);
      if (own) own.delivery = delivery;
      if (isHeld) break;
    }
    return left;
  }

  return {
    beginPortions: portions.begin,
    /** Nothing leaves for them until `work` is done. */
    async whileHeld(did: Did, work: () => Promise<void>): Promise<void> {
      const key = normalizeDid(did);
      const working = work();
      held.set(key, working);
      // They may begin another one meanwhile.
      await working.finally(() => held.get(key) === working && held.delete(key));
    },
    /** Entries in this set do not leave from this tab. */
    hold: inFlight,

    /** The user is writing it now. `mayFail`: it fails at once if its reader has no keys, instead of waiting. */
    begin(id: MessageId, stored: Promise<unknown>, mayFail: boolean): Fresh {
      const own: Fresh = { stored, mayFail };
      stored.then(
        () => {
          own.isStored = true;
        },
        () => fresh.delete(id),
      );
      fresh.set(id, own);
      return own;
    },
    end: (id: MessageId): void => void fresh.delete(id),
    /** Resolves once a message that is being written is in the outbox. */
    whenStored: async (id: MessageId): Promise<void> => void (await fresh.get(id)?.stored.catch(() => undefined)),
    /** What the gateway says of a message that is being written. Undefined for all others. */
    answerTo: (id: MessageId): Promise<Delivery> | undefined => fresh.get(id)?.delivery,
    /** Handed over, or about to be. */
    isLeaving: (id: MessageId): boolean => inFlight.has(id) || fresh.has(id),

    /** When the next attempt is due. Undefined if nothing waits. */
    async nextDue(): Promise<Time | undefined> {
      const { entries, isEarly } = await look();
      const waiting = entries.filter((entry) => canBeSent(entry) && !inFlight.has(entry.id) && !isEarly(entry));
      return waiting.length ? Math.min(...waiting.map(dueAt)) : undefined;
    },

    /** Resolves once everything that may leave now is handed over. The promises in its result resolve when the gateway has answered. */
    leave: (did: Did): Promise<Promise<Delivery>[]> => inTurnOf(did, () => leaveInOrder(did)),
  };
}
