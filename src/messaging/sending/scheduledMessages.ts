/**
 * Messages that are sent at a chosen time while the app is open, or at its next start. Each one moves from this queue to the outbox in one
 * transaction, under the id of the message, which is stored before that. So it arrives exactly once, even if the page closes at any moment.
 */
import type { Store } from '../../foundation/app';
import type { SharedClock } from '../../foundation/clock';
import { throwWhileMoving, whyActionsAreRefused } from '../../foundation/departure';
import { normalizeDid, sameDid } from '../../foundation/did';
import type { ExtensionPoints } from '../../foundation/features';
import { createQueue } from '../../foundation/queues';
import { readDid, readFields, readList, readText, readTime } from '../../foundation/readers';
import type { Conversations, Did, MessageId, Refusal, ScheduledMessageRecord } from '../../foundation/records';
import { dispatchWindowEvent } from '../../foundation/windowEvents';
import { messageContent } from '../../protocol/messageContent';
import { MAX_TEXT_LENGTH } from '../../protocol/messageEnvelope';
import { findContact } from '../contactList';
import { isBlocked } from '../contacts/blocklist';
import { messagesOf } from '../conversations';
import { freeMessageId } from '../messageReducers';
import { quoteOf } from '../quoteOf';
import { returnToDraft } from '../stored/drafts';
import type { StateSaver } from '../stored/stateSaver';
import { readRefusal } from '../wording/refusal';
import { mayPost } from './mayPost';
import { SCHEDULED_MESSAGES_KEY } from './messageOutbox';
import type { MessageSender, SendOutcome } from './messageSender';
import { createPersistentQueue, type NewJob, type QueueDeps, type QueueJob } from './persistentQueue';

/**
 * `isLeaving`: `id` is now the id of the message in its conversation. `aheadMs`: how far the device's clock was ahead when the user chose
 * the time.
 */
type Job = QueueJob & ScheduledMessageRecord & { isLeaving?: true; aheadMs: number };

const MAX_MOVED_MESSAGES = 1_000;

function readReply(value: unknown): Job['reply'] {
  const fields = readFields(value);
  const [msgId, author] = [readTime(fields?.msgId), normalizeDid(readDid(fields?.author) ?? '')];
  return msgId === undefined || !author ? undefined : { msgId, author };
}

function readMovedMessage(value: unknown): NewJob<Job> | undefined {
  const fields = readFields(value);
  const [id, scheduledForMs] = [readTime(fields?.id), readTime(fields?.scheduledForMs)];
  const [conversationId, text] = [normalizeDid(readDid(fields?.conversationId) ?? ''), readText(fields?.text)];
  if (id === undefined || scheduledForMs === undefined || !conversationId || !text) return undefined;
  return {
    id,
    conversationId,
    text: text.slice(0, MAX_TEXT_LENGTH),
    scheduledForMs,
    refusedFor: readRefusal(fields?.refusedFor),
    reply: readReply(fields?.reply),
    aheadMs: 0,
  };
}

/**
 * Takes over the scheduled messages of the device from which the account has moved. Never fails, because the account has to open in any
 * case.
 */
export async function takeOverScheduled(moved: unknown, deps: QueueDeps): Promise<void> {
  const queue = createPersistentQueue<Job>(SCHEDULED_MESSAGES_KEY, deps);
  for (const job of readList(moved, MAX_MOVED_MESSAGES, readMovedMessage) ?? [])
    await queue.enqueue(job).catch((error) => console.warn('[ScheduledMessages] not taken over', error));
}

type Deps = QueueDeps & {
  store: Store;
  services: {
    session: object | null;
    messageSender: Pick<MessageSender, 'send'>;
    stateSaver: Pick<StateSaver, 'saveOrFail'>;
    features: Pick<ExtensionPoints, 'outbound'>;
  };
  clock: Pick<SharedClock, 'isKnown'>;
  nextMessageId(): MessageId;
  deviceNow?(): number;
};

export function createScheduledMessages({
  store,
  services,
  clock,
  nextMessageId,
  deviceNow = () => Date.now(),
  ...queueDeps
}: Deps) {
  const queue = createPersistentQueue<Job>(SCHEDULED_MESSAGES_KEY, queueDeps);
  const next = createQueue();

  const aheadMs = () => Math.max(0, deviceNow() - queueDeps.now());

  /**
   * Uses the clock by which the user chose the time. If that clock has jumped ahead since, the message waits, because the clock may soon be
   * corrected.
   */
  const isDue = ({ scheduledForMs, aheadMs }: Job) =>
    clock.isKnown() && scheduledForMs <= Math.min(deviceNow(), queueDeps.now() + aheadMs);

  /** Updates the list in the store. Other tabs may have changed the queue, too. */
  async function show(): Promise<void> {
    const waiting = (await queue.getAll())
      .filter(({ isLeaving }) => !isLeaving)
      .sort((a, b) => a.scheduledForMs - b.scheduledForMs);
    if (JSON.stringify(waiting) === JSON.stringify(store.get().scheduledMessages)) return;
    store.set('scheduledMessages', waiting);
    dispatchWindowEvent('halvex:scheduled_changed', { count: waiting.length });
  }

  const rowOf = ({ id, conversationId }: Pick<Job, 'id' | 'conversationId'>, conversations: Conversations) =>
    messagesOf(conversations, conversationId).find((message) => message.isSelf && message.id === id);

  /** Keeps a scheduled message that may not be sent, with the reason, until its writer sends it again. */
  function waitForUser(job: Job, { why, until }: Refusal) {
    job.refusedFor = { why, until };
    delete job.isLeaving;
  }

  /** Whether somebody else's message has arrived with the id that the scheduled message was to have. */
  const isIdTaken = (id: MessageId, did: Did) =>
    messagesOf(store.get().conversations, did).some((message) => message.id === id && !message.isSelf);

  async function send({ id, conversationId: did, isLeaving }: Job): Promise<SendOutcome> {
    const { myIdentity: me, contacts, groups, conversations, blockedPeers } = store.get();
    const thread = findContact(contacts, did);
    // While the account moves to another device, scheduled messages wait. The other device will send them.
    if (!me || !services.session || whyActionsAreRefused()) return 'refused';
    // The group's rules may have changed while the app was closed, so wait until they are known.
    if (thread?.isGroup && !isLeaving && services.features.outbound.knowsGroup?.(did) === false) return 'refused';
    const refusal = thread && mayPost(thread, groups, me.did, queueDeps.now());
    const taken = new Set(messagesOf(conversations, did).map((message) => message.id));
    // The scheduled message could not be stored in the outbox at first. Its writer may have edited or unsent it since.
    const row = isLeaving && rowOf({ id, conversationId: did }, conversations);
    const leaving = await queue.update((jobs) => {
      const job = jobs[id];
      // Drop the scheduled message if its conversation is gone, its reader is blocked, or it was unsent.
      const isOver = !thread || isBlocked(blockedPeers, did) || row?.recalled;
      if (isOver) delete jobs[id];
      if (isOver || !job) return null;
      if (refusal) {
        waitForUser(job, refusal);
        return null;
      }
      if (job.isLeaving && !isIdTaken(id, did)) return job;
      delete jobs[id];
      const leaving = { ...job, id: freeMessageId(taken, nextMessageId()), isLeaving: true } as const;
      jobs[leaving.id] = leaving;
      return leaving;
    });
    if (!leaving) return 'refused';
    await show();
    if (isIdTaken(leaving.id, did)) return send(leaving);
    const outcome = await services.messageSender.send(did, {
      body: row ? messageContent(row).body : leaving.text,
      reply: leaving.reply && quoteOf(store.get(), did, leaving.reply, 'told'),
      id: leaving.id,
    });
    // The outbox removes a message from the queue of scheduled ones, but the assistant's conversations have no outbox.
    if (outcome === 'sent') await queue.dequeue(leaving.id);
    return outcome;
  }

  /** Sends the scheduled messages that are due, in one tab at a time. Returns the outcomes by the ids that they had in the list. */
  const sendDue = (wanted?: MessageId): Promise<ReadonlyMap<MessageId, SendOutcome> | null> =>
    next(() =>
      queue.exclusively(async () => {
        const outcomes = new Map<MessageId, SendOutcome>();
        const due = (await queue.getAll())
          // A scheduled message that has begun to leave is already in its conversation, so it is sent whatever the clock says by now.
          .filter((job) => (job.isLeaving || job.id === wanted || isDue(job)) && !job.refusedFor)
          .sort((a, b) => a.scheduledForMs - b.scheduledForMs);
        for (const job of due) outcomes.set(job.id, await send(job));
        await show();
        return outcomes;
      }, wanted !== undefined),
    );

  return {
    /** Sends the scheduled messages that are due. Called regularly. */
    async checkAndDispatch(): Promise<void> {
      if (!(await sendDue())) await show();
    },

    async schedule(
      did: Did,
      text: string,
      scheduledForMs: number,
      reply?: ScheduledMessageRecord['reply'],
    ): Promise<void> {
      throwWhileMoving();
      await queue.enqueue({
        id: nextMessageId(),
        conversationId: did,
        text,
        scheduledForMs,
        reply,
        aheadMs: aheadMs(),
      });
      await show();
    },

    /**
     * Moves the text back into the draft of its conversation. False if it was already sent. The draft is stored before the message leaves
     * the queue, because the page may close in between. Fails if the draft cannot be stored.
     */
    async cancel(id: MessageId): Promise<boolean> {
      const cancelled = await next(() =>
        queue.exclusively(async () => {
          const job = (await queue.readAll()).find((job) => job.id === id && !job.isLeaving);
          if (!job) return false;
          returnToDraft(store, job.conversationId, job.text, job.reply);
          await services.stateSaver.saveOrFail();
          await queue.dequeue(id);
          return true;
        }, true),
      );
      await show();
      return cancelled === true;
    },

    async sendNow(id: MessageId): Promise<SendOutcome> {
      throwWhileMoving();
      await queue.update((jobs) => {
        const job = jobs[id];
        if (!job) return;
        job.scheduledForMs = Math.min(job.scheduledForMs, deviceNow());
        job.aheadMs = aheadMs();
        delete job.refusedFor;
      });
      return (await sendDue(id))?.get(id) ?? 'refused';
    },

    /** The messages that another device has to send, with their true times. Leaves out messages that are already in their conversation. */
    async forOtherDevice(): Promise<ScheduledMessageRecord[]> {
      const { conversations } = store.get();
      return (await queue.readAll())
        .filter((job) => !job.isLeaving || !rowOf(job, conversations))
        .map(({ aheadMs, ...job }) => ({ ...job, scheduledForMs: job.scheduledForMs - aheadMs }));
    },

    /** Another device sends the scheduled messages now. If this device is used again, they wait until the user sends them. */
    async holdBack(): Promise<void> {
      const { conversations } = store.get();
      await queue.update((jobs) => {
        for (const job of Object.values(jobs)) {
          if (job.isLeaving && rowOf(job, conversations)) continue;
          if (job.refusedFor) delete job.isLeaving;
          else waitForUser(job, { why: 'sendErr.accountMoved' });
        }
      });
      await show();
    },

    /** Removes the scheduled messages of a conversation that was deleted or whose person was blocked. */
    async dropConversation(did: Did): Promise<void> {
      await queue.update((jobs) => {
        for (const { id, conversationId } of Object.values(jobs)) if (sameDid(conversationId, did)) delete jobs[id];
      });
      await show();
    },
  };
}

export type ScheduledMessages = ReturnType<typeof createScheduledMessages>;

declare module '../../foundation/app' {
  interface Services {
    scheduledMessages: ScheduledMessages;
  }
}
