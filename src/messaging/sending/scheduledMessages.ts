/**
 * Sends messages at a time that the user has chosen, or at the next start of the app if it is closed then. Each message moves from the
 * queue of scheduled messages to the outbox in one transaction. Before that, the message gets its final id, which is stored. So it is
 * sent exactly once, even if the page is closed at any moment.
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
import { MAX_MESSAGE_TEXT_LENGTH } from '../../protocol/messageEnvelope';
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
 * `isLeaving`: the message is being sent, and `id` is now its id in the conversation. `aheadMs`: how far the device's clock was ahead
 * when the user chose the time.
 */
type Job = QueueJob & ScheduledMessageRecord & { isLeaving?: true; aheadMs: number };

const MAX_SCHEDULED_MESSAGES_MOVED_FROM_OLD_DEVICE = 1_000;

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
    text: text.slice(0, MAX_MESSAGE_TEXT_LENGTH),
    scheduledForMs,
    refusedFor: readRefusal(fields?.refusedFor),
    reply: readReply(fields?.reply),
    aheadMs: 0,
  };
}

/**
 * Stores the scheduled messages of the device from which the account has moved. Never rejects, because the account has to open even if
 * this fails.
 */
export async function takeOverScheduled(moved: unknown, deps: QueueDeps): Promise<void> {
  const queue = createPersistentQueue<Job>(SCHEDULED_MESSAGES_KEY, deps);
  for (const job of readList(moved, MAX_SCHEDULED_MESSAGES_MOVED_FROM_OLD_DEVICE, readMovedMessage) ?? [])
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
   * Whether the message is due. The time that the user chose is compared with this device's clock, even if that is wrong. But if the clock
   * has jumped ahead since the choice, the message waits for the real time.
   */
  const isDue = ({ scheduledForMs, aheadMs }: Job) =>
    clock.isKnown() && scheduledForMs <= Math.min(deviceNow(), queueDeps.now() + aheadMs);

  /** Reads the scheduled messages again, which other tabs may have changed, and updates the list that the user sees. */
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

  /** Keeps a scheduled message in the list because it may not be sent now. Stores the reason. The user can send it from there later. */
  function waitForUser(job: Job, { why, until }: Refusal) {
    job.refusedFor = { why, until };
    delete job.isLeaving;
  }

  /** Whether another person's message has arrived with the id that the scheduled message was given. */
  const isIdTaken = (id: MessageId, did: Did) =>
    messagesOf(store.get().conversations, did).some((message) => message.id === id && !message.isSelf);

  async function send({ id, conversationId: did, isLeaving }: Job): Promise<SendOutcome> {
    const { myIdentity: me, contacts, groups, conversations, blockedPeers } = store.get();
    const thread = findContact(contacts, did);
    // Send nothing while the account is being moved to another device, because that device will send the scheduled messages.
    if (!me || !services.session || whyActionsAreRefused()) return 'refused';
    // The group's rules may have changed while the app was closed, for example about who may write. So wait until they are known.
    if (thread?.isGroup && !isLeaving && services.features.outbound.knowsGroup?.(did) === false) return 'refused';
    const refusal = thread && mayPost(thread, groups, me.did, queueDeps.now());
    const taken = new Set(messagesOf(conversations, did).map((message) => message.id));
    // If the message is already in its conversation, an earlier attempt to send it was interrupted. Send it as it stands there, because the
    // user may have edited or unsent it since.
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
    // Usually the outbox has already removed the message from the queue of scheduled ones. But messages to the assistant do not go
    // through the outbox.
    if (outcome === 'sent') await queue.dequeue(leaving.id);
    return outcome;
  }

  /**
   * Sends the scheduled messages that are due, and the message `wanted` even if it is not due. Only one tab at a time does this. Returns
   * the outcome for each message, by the id that it had in the list.
   */
  const sendDue = (wanted?: MessageId): Promise<ReadonlyMap<MessageId, SendOutcome> | null> =>
    next(() =>
      queue.exclusively(async () => {
        const outcomes = new Map<MessageId, SendOutcome>();
        const due = (await queue.getAll())
          // If sending a message has begun (`isLeaving`), it may already be in its conversation, so it is sent even if the clock was set
          // back since.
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
     * Cancels a scheduled message, and adds its text to the draft of its conversation. Returns false if the message was already sent. The
     * draft is stored before the message is removed from the queue, because the page may be closed in between. Rejects if the draft
     * cannot be stored.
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

    /**
     * Returns the scheduled messages that another device has to send after the account has moved there. Their times are corrected if this
     * device's clock was wrong. Leaves out messages that are already in their conversation.
     */
    async forOtherDevice(): Promise<ScheduledMessageRecord[]> {
      const { conversations } = store.get();
      return (await queue.readAll())
        .filter((job) => !job.isLeaving || !rowOf(job, conversations))
        .map(({ aheadMs, ...job }) => ({ ...job, scheduledForMs: job.scheduledForMs - aheadMs }));
    },

    /**
     * To be called when the account has moved to another device, which will send the scheduled messages. If this device is used again,
     * they wait here until the user sends them.
     */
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

    /** To be called when a conversation was deleted or its person was blocked. Removes its scheduled messages. */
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
