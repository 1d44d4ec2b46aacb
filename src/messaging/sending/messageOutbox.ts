/**
 * The way of every text to the gateway. It is stored before it is sent and removed once the gateway has it, so that neither a
 * reload nor a dead connection loses it; what may have been lost is sent again in the same envelope, and receivers drop repeats.
 * Texts for one conversation leave in the order in which they were written: see `leave`. What becomes of an entry says `entryState`.
 */

import type { Store } from '../../foundation/app';
import type { SharedClock } from '../../foundation/clock';
import { includesDid, isChannelDid } from '../../foundation/did';
import type { Rooms } from '../../foundation/features';
import type { Did, GroupId } from '../../foundation/records';
import type { Gap } from '../../protocol/controls/messageControls';
import type { SignalTarget } from '../controlKinds';
import { failLostSends } from '../conversations';
import { MEDIA_OUTBOX_KEY, type MediaOutbox } from '../media/mediaOutbox';
import { selectWaiting } from '../selectWaiting';
import { isConnected, type Session } from '../session';
import type { StateSaver } from '../stored/stateSaver';
import { changesOf, type MessageOutboxEntry, type NewEntry, newEntry } from './entryState';
import { createLateChanges } from './lateChanges';
import { createLeave, type Delivery } from './leave';
import { createLeavingRows } from './leavingRows';
import { createOwnEffects } from './ownEffects';
import { createPersistentQueue, type NewJob, type QueueDeps } from './persistentQueue';
import { PORTION } from './portions';
import { createResending } from './resending';
import { createSealing } from './sealing';
import { createSettling } from './settling';
import { takeOutWaiting } from './takeOutWaiting';
import { createUserChanges } from './userChanges';
import { readWaiting, subjectOf } from './waitingSignals';

export const MESSAGE_OUTBOX_KEY = 'halvex_msg_outbox_v1';
/** Where texts wait that leave at a chosen time. */
export const SCHEDULED_MESSAGES_KEY = 'halvex_scheduled_messages_v1';

export type OutboxFlushResult = { sent: number; failed: number };

/** Stores a text that has yet to leave. Null when it was taken back meanwhile. */
type Keep = (job: NewJob<MessageOutboxEntry>) => Promise<MessageOutboxEntry | null>;

type Deps = QueueDeps & {
  store: Store;
  clock: Pick<SharedClock, 'whenKnown'>;
  services: SignalTarget['services'] & {
    session: { crypto: Pick<Session['crypto'], 'encrypt'>; gateway: OutboxGateway } | null;
    features: Pick<Rooms, 'outbound'>;
    stateSaver: Pick<StateSaver, 'save' | 'saveOrFail' | 'storeFirst' | 'reread' | 'changeMessages' | 'onSaved'>;
    toast(text: string): void;
    mediaOutbox: Pick<MediaOutbox, 'getAll' | 'takeBack' | 'emptyQuotes' | 'dropConversation' | 'clear'>;
  };
};
type OutboxGateway = Pick<Session['gateway'], 'isReady' | 'deliverEnvelope' | 'deliverFanout' | 'withdraw'>;

export function createMessageOutbox({ store, services, clock, ...queueDeps }: Deps) {
  const { now } = queueDeps;
  const queue = createPersistentQueue(MESSAGE_OUTBOX_KEY, queueDeps, takeOutWaiting);
  const scheduled = createPersistentQueue(SCHEDULED_MESSAGES_KEY, queueDeps);
  const isReady = () => isConnected(store.get(), services.session);

  const common = { store, services, now, update: queue.update, isReady };
  const resending = createResending(common);
  const lateChanges = createLateChanges({ ...common, resending });
  const rows = createLeavingRows(common);
  const sealing = createSealing(common);
  const effects = createOwnEffects({ ...common, getAll: queue.getAll });
  const settling = createSettling({ ...common, rows, lateChanges, resending, onRoom: wakeWhenDue });
  const getWaiting = async () => (await queue.getAll()).filter((entry) => !settling.isUnnoted(entry));
  const look = () => readWaiting(getWaiting, { store, services });
  const leaving = createLeave({ ...common, look, sealing, settling, rows, lateChanges, effects, resending });
  const user = createUserChanges({
    store,
    services,
    queue,
    scheduled,
    hold: leaving.hold,
    whenStored: leaving.whenStored,
  });
  let timer: ReturnType<typeof setTimeout> | undefined;

  const askGroupsAgain = (did: Did) =>
    void services.features.outbound.groups
      ?.askAgain(did)
      .catch((error) => console.warn('[MessageOutbox] groups have not asked again', error));

  /** A channel has no other readers: its texts have arrived once they are stored. */
  async function keepHere(job: NewJob<MessageOutboxEntry>, keep: Keep): Promise<Delivery> {
    const entry = await keep(job);
    settling.report(job, 'sent');
    if (entry) await settling.strikeOnceStored(entry, now());
    return { outcome: 'sent' };
  }

  /** Stores what is new and hands it over behind all that waits there. */
  async function storeAndLeave(job: NewJob<MessageOutboxEntry>, keep: Keep): Promise<Delivery> {
    // Whatever leaves stands in the user's own history, even if the page ends at this moment.
    const isSignal = job.notify === false;
    const kept = isSignal ? services.stateSaver.storeFirst(() => keep(job)) : keep(job);
    const stored = Promise.all([kept, services.stateSaver.save()]);
    // After an upload, or at a scheduled time, the user may not be there to try again.
    const own = leaving.begin(job.id, stored, !job.isGroup && !isSignal && keep === queue.enqueue);
    const [entry] = await stored;
    // Nothing is left to do for a text that was taken back.
    if (!entry) return { outcome: 'sent' };
    user.withdraw([changesOf(entry)?.envelopeId]);
    if (isReady()) {
      await clock.whenKnown();
      const leave = () =>
        leaving.leave(job.conversationId).catch((error) => console.warn('[MessageOutbox] it has to wait', error));
      await leave();
      // It speaks of a message that this tab has just handed over.
      const subject = subjectOf(job, store.get());
      if (!own.delivery && subject && (await leaving.answerTo(subject))) await leave();
      if (own.delivery) return own.delivery;
    }
    await rows.showWaitingChange(entry);
    return { outcome: 'parked' };
  }

  async function deliver(given: NewEntry, keep: Keep): Promise<Delivery> {
    const job = newEntry(given);
    effects.noteChoice(given);
    try {
      if (isChannelDid(job.conversationId)) return await keepHere(job, keep);
      const delivery = await storeAndLeave(job, keep);
      if (delivery.outcome === 'parked') void wakeWhenDue();
      return delivery;
    } catch (error) {
      // The disk is full, also for what a signal changes here: both are stored once there is room.
      if (job.notify === false) services.stateSaver.onSaved(() => void wakeWhenDue());
      if (job.notify === false || keep !== queue.enqueue) return { outcome: 'parked', error };
      await queue.dequeue(job.id).catch(() => undefined);
      settling.report(job, 'failed');
      return { outcome: 'failed', error };
    } finally {
      leaving.end(job.id);
    }
  }

  /** The conversations go side by side, since the keys of some people take long to find, or are not there. */
  async function leaveAll(): Promise<Promise<Delivery>[]> {
    await user.dropBlocked();
    const dids = new Set((await getWaiting()).map(({ conversationId }) => conversationId));
    const runs = [...dids].map((did) =>
      leaving.leave(did).catch((error) => {
        console.warn('[MessageOutbox] a conversation has to wait', error);
        return [];
      }),
    );
    return (await Promise.all(runs)).flat();
  }

  /** One timer for the earliest text that waits, while there is a connection; a new connection flushes by itself. */
  async function wakeWhenDue() {
    const dueAt = await leaving.nextDue();
    clearTimeout(timer);
    if (dueAt === undefined || !isReady()) return;
    const run = () => void flush().catch((error) => console.warn('[MessageOutbox] flush failed', error));
    // Never at once: another tab may be at it.
    timer = setTimeout(run, Math.max(1_000, dueAt - now()));
  }

  /** Sends what is due. Nothing when another run, here or in another tab, is at it. */
  async function flush(): Promise<OutboxFlushResult> {
    const result = { sent: 0, failed: 0 };
    if (!isReady()) return result;
    try {
      const handed = await queue.exclusively(async () => {
        await clock.whenKnown();
        return leaveAll();
      });
      await wakeWhenDue();
      for (const { outcome } of await Promise.all(handed ?? [])) if (outcome !== 'parked') result[outcome]++;
    } finally {
      // Also after a write that failed.
      await wakeWhenDue();
    }
    if (result.sent < PORTION) return result;
    // There may be another one.
    const rest = await flush();
    return { sent: result.sent + rest.sent, failed: result.failed + rest.failed };
  }

  return {
    enqueue: (job: NewEntry): Promise<MessageOutboxEntry> => queue.enqueue(newEntry(job)),
    dequeue: queue.dequeue,
    getPendingCount: queue.getPendingCount,
    clear: async (): Promise<void> => void (await Promise.all([queue.clear(), services.mediaOutbox.clear()])),
    resetAttempts: queue.resetAttempts,
    flush,
    /** Called now and then: a tab that was closed right after its user wrote may have left a text behind. */
    wakeWhenDue,

    /** Called now and then: a page may have ended between the record of a text or change and its row. */
    async failLost(): Promise<void> {
      if (!selectWaiting(store.get()) && !rows.hasMarks()) return;
      // In the order in which they go. The second look fails with the disk, which must not look like empty outboxes.
      const uploads = await services.mediaOutbox.getAll();
      const texts = await queue.update((entries) => {
        rows.removeOldMarks(entries);
        return Object.values(entries);
      });
      const waiting = new Set([...uploads, ...texts].map(({ id }) => id));
      store.set('conversations', (all) => failLostSends(all, waiting, now()));
    },

    /** What waits for a connection or another attempt. Control traffic is nothing to look at. */
    getAll: async (): Promise<MessageOutboxEntry[]> =>
      (await getWaiting()).filter((entry) => entry.notify !== false && !(isReady() && leaving.isLeaving(entry.id))),

    /** Stores a new text and tries to send it at once. A text that nobody can read for lack of keys fails instead of waiting. */
    deliver: (job: NewEntry): Promise<Delivery> => deliver(job, queue.enqueue),

    /** The same for one that speaks of a file, which waited among the uploads until now. */
    deliverUploaded: (job: NewEntry): Promise<Delivery> =>
      deliver(job, (job) => queue.takeOver(job, MEDIA_OUTBOX_KEY)).finally(wakeWhenDue),

    /** And for one that waited for its time. */
    deliverScheduled: (job: NewEntry): Promise<Delivery> =>
      deliver(job, (job) => queue.takeOver(job, SCHEDULED_MESSAGES_KEY)),

    ...user,

    /** Another device has these texts, and may send them. Here they wait for the user's word. */
    async holdBack(): Promise<void> {
      const held = await queue.update((entries) => {
        const texts = Object.values(entries).filter(({ notify, state }) => notify !== false && state.name !== 'taken');
        for (const { id } of texts) delete entries[id];
        return texts;
      });
      resending.showHeldBack(held);
    },

    async forgetEnvelopes(did: Did): Promise<void> {
      await resending.forgetEnvelopes(did);
      askGroupsAgain(did);
    },

    /** Their device cannot read what it had not received yet. Fails when that cannot be stored. */
    async sendAgain(did: Did): Promise<void> {
      await leaving.whileHeld(did, async () => {
        await clock.whenKnown();
        // Another tab may just have written to them.
        await services.stateSaver.reread([did]);
        leaving.beginPortions(did);
        await resending.waitAgain(did);
      });
      void flush().catch((error) => console.warn('[MessageOutbox] flush failed', error));
      askGroupsAgain(did);
    },

    /** What a gateway has dropped, as somebody has found who reads; in a group for them alone. */
    async sendMissing(did: Did, gaps: readonly Gap[], groupId?: GroupId): Promise<void> {
      if (!groupId) {
        await resending.sendMissing(did, gaps);
        await flush();
        return;
      }
      const rows = resending.missedBy(did, gaps, groupId);
      for (const areRead of [true, false]) {
        const some = rows.filter(({ readByDids }) => includesDid(readByDids, did) === areRead);
        const texts = some.map(({ text }) => sealing.withWay({ conversationId: groupId, text }));
        await services.features.outbound.groups?.sendAgain(groupId, did, texts, areRead);
      }
    },

    stop: (): void => clearTimeout(timer),
  };
}

export type MessageOutbox = ReturnType<typeof createMessageOutbox>;

declare module '../../foundation/app' {
  interface Services {
    messageOutbox: MessageOutbox;
  }
}
