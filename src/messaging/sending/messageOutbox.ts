/**
 * Sends all messages and most signals. Each message or signal is stored as an outbox entry before it is sent. The entry is removed once
 * the gateway has it, so nothing is lost by a reload or a lost connection. A retry uses the same envelope, so that the gateway and the
 * readers recognise the duplicate. `entrySender` sends the entries of a conversation in their order, and `entryState` defines the
 * states of an entry.
 */

import type { Store } from '../../foundation/app';
import type { SharedClock } from '../../foundation/clock';
import { includesDid, isChannelDid, sameDid } from '../../foundation/did';
import type { ExtensionPoints } from '../../foundation/features';
import type { Did, GroupId } from '../../foundation/records';
import type { Gap } from '../../protocol/controls/messageControls';
import type { SignalTarget } from '../controlKinds';
import { failLostSends } from '../conversations';
import { MEDIA_OUTBOX_KEY, type MediaOutbox } from '../media/mediaOutbox';
import { selectWaitingCount } from '../selectWaitingCount';
import { isConnected, type Session } from '../session';
import type { StateSaver } from '../stored/stateSaver';
import { createEntrySender, type SendResult } from './entrySender';
import { changesOf, type MessageOutboxEntry, type NewEntry, newEntry } from './entryState';
import { createGatewayAnswers } from './gatewayAnswers';
import { createLateChanges } from './lateChanges';
import { createOutgoingRows } from './outgoingRows';
import { createOwnEffects } from './ownEffects';
import { createPersistentQueue, type NewJob, type QueueDeps } from './persistentQueue';
import { removeReplaced } from './removeReplaced';
import { MAX_MESSAGES_PER_RESEND_BATCH } from './resendBatches';
import { createResending } from './resending';
import { createSealing } from './sealing';
import { createUserChanges } from './userChanges';
import { readWaiting, subjectOf } from './waitingSignals';

export const MESSAGE_OUTBOX_KEY = 'halvex_msg_outbox_v1';
export const SCHEDULED_MESSAGES_KEY = 'halvex_scheduled_messages_v1';

export type OutboxFlushResult = { sent: number; failed: number };

/** The queues in which a message waits for its upload or its time before it is moved to the outbox. */
type WaitingQueueKey = typeof MEDIA_OUTBOX_KEY | typeof SCHEDULED_MESSAGES_KEY;

type Deps = QueueDeps & {
  store: Store;
  clock: Pick<SharedClock, 'whenKnown'>;
  services: SignalTarget['services'] & {
    session: { crypto: Pick<Session['crypto'], 'encrypt'>; gateway: OutboxGateway } | null;
    features: Pick<ExtensionPoints, 'outbound'>;
    stateSaver: Pick<StateSaver, 'save' | 'saveOrFail' | 'storeFirst' | 'reread' | 'changeMessages' | 'onSaved'>;
    toast(text: string): void;
    mediaOutbox: Pick<MediaOutbox, 'getAll' | 'takeBack' | 'emptyQuotes' | 'dropConversation' | 'clear'>;
  };
};
type OutboxGateway = Pick<Session['gateway'], 'isReady' | 'sendEnvelopeAndWait' | 'sendFanoutAndWait' | 'withdraw'>;

export function createMessageOutbox({ store, services, clock, ...queueDeps }: Deps) {
  const { now } = queueDeps;
  const queue = createPersistentQueue(MESSAGE_OUTBOX_KEY, queueDeps, removeReplaced);
  const scheduled = createPersistentQueue(SCHEDULED_MESSAGES_KEY, queueDeps);
  const isReady = () => isConnected(store.get(), services.session);

  const common = { store, services, now, update: queue.update, isReady };
  const resending = createResending(common);
  const lateChanges = createLateChanges({ ...common, resending });
  const rows = createOutgoingRows(common);
  const sealing = createSealing(common);
  const effects = createOwnEffects(common);
  const answers = createGatewayAnswers({ ...common, rows, lateChanges, resending, onDiskSpace: wakeWhenDue });
  const getWaiting = async () => (await queue.getAll()).filter((entry) => !answers.isWaitingForDisk(entry));
  const look = () => readWaiting(getWaiting, { store, services });
  const entrySender = createEntrySender({ ...common, look, sealing, answers, rows, lateChanges, effects, resending });
  const user = createUserChanges({
    store,
    services,
    queue,
    scheduled,
    inFlight: entrySender.inFlight,
    whenStored: entrySender.whenStored,
  });
  let timer: ReturnType<typeof setTimeout> | undefined;

  const askGroupsAgain = (did: Did) =>
    void services.features.outbound.groups
      ?.askAgain(did)
      .catch((error) => console.warn('[MessageOutbox] groups have not asked again', error));

  /** Stores a new outbox entry. Resolves with null if the message was unsent or deleted while it waited in another queue. */
  const storeEntry = (job: NewJob<MessageOutboxEntry>, movedFrom?: WaitingQueueKey) =>
    movedFrom ? queue.takeOver(job, movedFrom) : queue.enqueue(job);

  /** A channel contains the user's own notes, which nobody else gets. So they count as sent once they are stored. */
  async function storeInChannel(job: NewJob<MessageOutboxEntry>, movedFrom?: WaitingQueueKey): Promise<SendResult> {
    const entry = await storeEntry(job, movedFrom);
    answers.showStatus(job, 'sent');
    if (entry) await answers.removeOnceStored(entry, now());
    return { outcome: 'sent' };
  }

  /** Stores a new outbox entry and sends it after those that already wait in its conversation. */
  async function storeAndSend(job: NewJob<MessageOutboxEntry>, movedFrom?: WaitingQueueKey): Promise<SendResult> {
    // Also store the conversation before anything is sent. So every message that is sent is in the user's own history, even if the page
    // is closed now.
    const isSignal = job.notify === false;
    const storing = isSignal ? services.stateSaver.storeFirst(() => storeEntry(job)) : storeEntry(job, movedFrom);
    const stored = Promise.all([storing, services.stateSaver.save()]);
    // A message may fail immediately only if the user has just written it. After an upload or at a scheduled time, the user may not be
    // there to try again, so the message waits.
    const own = entrySender.noteNewMessage(job.id, stored, !job.isGroup && !isSignal && !movedFrom);
    const [entry] = await stored;
    // The message was unsent or deleted meanwhile, so there is nothing to send.
    if (!entry) return { outcome: 'sent' };
    user.withdraw([changesOf(entry)?.envelopeId]);
    if (isReady()) {
      await clock.whenKnown();
      const sendDue = () =>
        entrySender.sendDue(job.conversationId).catch((error) => console.warn('[MessageOutbox] it has to wait', error));
      await sendDue();
      // If the signal refers to a message that this tab is still sending, it is sent after that message.
      const subject = subjectOf(job, store.get());
      if (!own.result && subject && (await entrySender.resultOf(subject))) await sendDue();
      if (own.result) return own.result;
    }
    await rows.markPending(entry);
    return { outcome: 'parked' };
  }

  async function sendEntry(given: NewEntry, movedFrom?: WaitingQueueKey): Promise<SendResult> {
    const job = newEntry(given);
    try {
      if (isChannelDid(job.conversationId)) return await storeInChannel(job, movedFrom);
      const result = await storeAndSend(job, movedFrom);
      if (result.outcome === 'parked') void wakeWhenDue();
      return result;
    } catch (error) {
      // The disk is full. Store the signal once there is room. Its effect on this device is stored then, too.
      if (job.notify === false) services.stateSaver.onSaved(() => void wakeWhenDue());
      if (job.notify === false || movedFrom) return { outcome: 'parked', error };
      await queue.dequeue(job.id).catch(() => undefined);
      answers.showStatus(job, 'failed');
      return { outcome: 'failed', error };
    } finally {
      entrySender.forgetNewMessage(job.id);
    }
  }

  /** Sends everything that waits. Several conversations are handled in parallel, because looking up the keys of some people takes long. */
  async function sendAllDue(): Promise<Promise<SendResult>[]> {
    await user.dropBlocked();
    const dids = new Set((await getWaiting()).map(({ conversationId }) => conversationId));
    const runs = [...dids].map((did) =>
      entrySender.sendDue(did).catch((error) => {
        console.warn('[MessageOutbox] a conversation has to wait', error);
        return [];
      }),
    );
    return (await Promise.all(runs)).flat();
  }

  /**
   * Sets the timer for the next attempt to send waiting messages. Without a connection there is no timer, because everything that waits is
   * sent as soon as there is a connection.
   */
  async function wakeWhenDue() {
    const dueAt = await entrySender.nextDue();
    clearTimeout(timer);
    if (dueAt === undefined || !isReady()) return;
    const run = () => void flush().catch((error) => console.warn('[MessageOutbox] flush failed', error));
    // Wait at least a second, because another tab may be sending the same message right now.
    timer = setTimeout(run, Math.max(1_000, dueAt - now()));
  }

  /** Sends all messages and signals that are due. Does nothing if another run is active, here or in another tab. */
  async function flush(): Promise<OutboxFlushResult> {
    const result = { sent: 0, failed: 0 };
    if (!isReady()) return result;
    try {
      const handed = await queue.exclusively(async () => {
        await clock.whenKnown();
        return sendAllDue();
      });
      await wakeWhenDue();
      for (const { outcome } of await Promise.all(handed ?? [])) if (outcome !== 'parked') result[outcome]++;
    } finally {
      // Set the timer for the next attempt to send, even if this one has failed.
      await wakeWhenDue();
    }
    if (result.sent < MAX_MESSAGES_PER_RESEND_BATCH) return result;
    // If a full batch of messages was sent again, the next batch may be waiting, so look at the outbox once more.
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
    /**
     * Sets the timer for the next attempt to send waiting messages. Also called regularly, because another tab may have been closed right
     * after the user wrote a message there.
     */
    wakeWhenDue,

    /**
     * Called regularly. Marks messages as failed that are shown as "sending" but are in no outbox, because their page was closed too
     * early.
     */
    async failLost(): Promise<void> {
      if (!selectWaitingCount(store.get()) && !rows.hasMarks()) return;
      // Read the uploads first, because messages move from there to the outbox and could otherwise be missed in both. Read the outbox by
      // `update`, which throws if the disk cannot be read: an empty list would mark all messages as failed.
      const uploads = await services.mediaOutbox.getAll();
      const texts = await queue.update((entries) => {
        rows.removeOldMarks(entries);
        return Object.values(entries);
      });
      const waiting = new Set([...uploads, ...texts].map(({ id }) => id));
      store.set('conversations', (all) => failLostSends(all, waiting, now()));
    },

    /** The messages that wait for a connection or a retry. The user sees them in a list, so signals are left out. */
    getAll: async (): Promise<MessageOutboxEntry[]> =>
      (await getWaiting()).filter((entry) => entry.notify !== false && !(isReady() && entrySender.isSending(entry.id))),

    /** Stores a new message and tries to send it immediately. It fails instead of waiting if its reader has no keys. */
    sendNew: (job: NewEntry): Promise<SendResult> => sendEntry(job),

    /** Sends a message whose file was uploaded. Moves the message from the queue of uploads to this outbox. */
    sendUploaded: (job: NewEntry): Promise<SendResult> => sendEntry(job, MEDIA_OUTBOX_KEY).finally(wakeWhenDue),

    /** Sends a scheduled message whose time has come. Moves the message from the queue of scheduled messages to this outbox. */
    sendScheduled: (job: NewEntry): Promise<SendResult> => sendEntry(job, SCHEDULED_MESSAGES_KEY),

    ...user,

    /**
     * Called when the account has moved to another device, which has copies of the waiting messages and may send them. Removes them here
     * and shows them as failed, so that the user can send them again.
     */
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

    /**
     * To be called when a person has begun a new session. The person cannot decrypt messages that were encrypted for the old session and
     * had not arrived yet, so these are sent again. Rejects if they cannot be put into the outbox.
     */
    async sendAgain(did: Did): Promise<void> {
      await entrySender.pauseWhile(did, async () => {
        await clock.whenKnown();
        // Read the stored conversation again, because the user may have just written to this person in another tab.
        await services.stateSaver.reread([did]);
        entrySender.beginBatches(did);
        await resending.resendUnconfirmed(did);
      });
      void flush().catch((error) => console.warn('[MessageOutbox] flush failed', error));
      askGroupsAgain(did);
    },

    /**
     * Sends messages again that a gateway has lost. A reader's receipt lists them as missing. If they belong to a group, they are only
     * sent to that reader.
     */
    async sendMissing(did: Did, gaps: readonly Gap[], groupId?: GroupId): Promise<void> {
      if (!groupId) {
        await resending.sendMissing(did, gaps);
        await flush();
        return;
      }
      await clock.whenKnown();
      // An unsending that waited too long is undone first, because this member then has to get the message.
      for (const entry of await queue.getAll())
        if (sameDid(entry.conversationId, groupId)) await lateChanges.undoOverdue(entry);
      const rows = await resending.withoutWaitingEdits(resending.missedBy(did, gaps, groupId));
      for (const areRead of [true, false]) {
        const some = rows.filter(({ readByDids }) => includesDid(readByDids, did) === areRead);
        const texts = some.map(({ id, text }) => sealing.addSendingDetails({ id, conversationId: groupId, text }));
        await services.features.outbound.groups?.sendAgain(groupId, did, texts, areRead);
      }
    },

    withoutWaitingEdits: resending.withoutWaitingEdits,

    stop: (): void => clearTimeout(timer),
  };
}

export type MessageOutbox = ReturnType<typeof createMessageOutbox>;

declare module '../../foundation/app' {
  interface Services {
    messageOutbox: MessageOutbox;
  }
}
