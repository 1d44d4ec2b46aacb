/**
 * Texts that leave at a chosen time, while the app is open; what fell due meanwhile leaves at the next start. Each goes from this
 * queue into the outbox in one step, under the id of its message, which was stored before: a page may end at any moment, and the
 * text still arrives once.
 */
import type { Store } from '../../foundation/app';
import type { SharedClock } from '../../foundation/clock';
import { mustBeHere, whyNothingLeaves } from '../../foundation/departure';
import { normalizeDid, sameDid } from '../../foundation/did';
import type { Rooms } from '../../foundation/features';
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
 * `isLeaving`: its id is that of its message from now on. `aheadMs`: by so much the device's clock was ahead when its user chose the time
 * by it.
 */
type Job = QueueJob & ScheduledMessageRecord & { isLeaving?: true; aheadMs: number };

/** More than anybody has. */
const MOST_MOVED = 1_000;

function readReply(value: unknown): Job['reply'] {
  const fields = readFields(value);
  const [msgId, author] = [readTime(fields?.msgId), normalizeDid(readDid(fields?.author) ?? '')];
  return msgId === undefined || !author ? undefined : { msgId, author };
}

function readMoved(value: unknown): NewJob<Job> | undefined {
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

/** What waits on another device, which sends nothing any more. Never fails: it has to let the account in. */
export async function takeOverScheduled(moved: unknown, deps: QueueDeps): Promise<void> {
  const queue = createPersistentQueue<Job>(SCHEDULED_MESSAGES_KEY, deps);
  for (const job of readList(moved, MOST_MOVED, readMoved) ?? [])
    await queue.enqueue(job).catch((error) => console.warn('[ScheduledMessages] not taken over', error));
}

type Deps = QueueDeps & {
  store: Store;
  services: {
    session: object | null;
    messageSender: Pick<MessageSender, 'send'>;
    stateSaver: Pick<StateSaver, 'saveOrFail'>;
    features: Pick<Rooms, 'outbound'>;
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

  /** By the clock on which the time was chosen, unless that has jumped ahead since: it may be set right in a moment. */
  const isDue = ({ scheduledForMs, aheadMs }: Job) =>
    clock.isKnown() && scheduledForMs <= Math.min(deviceNow(), queueDeps.now() + aheadMs);

  /** Other tabs may have changed them, too. */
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

  /** From here on it waits for its writer's word. */
  function hold(job: Job, { why, until }: Refusal) {
    job.refusedFor = { why, until };
    delete job.isLeaving;
  }

  /** Somebody else's message has just come with the id that this one was to have. */
  const isIdTaken = (id: MessageId, did: Did) =>
    messagesOf(store.get().conversations, did).some((message) => message.id === id && !message.isSelf);

  async function send({ id, conversationId: did, isLeaving }: Job): Promise<SendOutcome> {
    const { myIdentity: me, contacts, groups, conversations, blockedPeers } = store.get();
    const thread = findContact(contacts, did);
    // On the device to which the account moves it waits for its time as well.
    if (!me || !services.session || whyNothingLeaves()) return 'refused';
    // What fell due while the app was closed: the group may have muted its writer meanwhile.
    if (thread?.isGroup && !isLeaving && services.features.outbound.knowsGroup?.(did) === false) return 'refused';
    const refusal = thread && mayPost(thread, groups, me.did, queueDeps.now());
    const taken = new Set(messagesOf(conversations, did).map((message) => message.id));
    // It could not be handed over at first, and its writer may have changed or unsent it since.
    const row = isLeaving && rowOf({ id, conversationId: did }, conversations);
    const leaving = await queue.update((jobs) => {
      const job = jobs[id];
      // Whoever it was for is no longer there.
      const isOver = !thread || isBlocked(blockedPeers, did) || row?.recalled;
      if (isOver) delete jobs[id];
      if (isOver || !job) return null;
      if (refusal) {
        hold(job, refusal);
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
    // The assistant's threads have no outbox. What waits went there from here, unless it could not be stored.
    if (outcome === 'sent') await queue.dequeue(leaving.id);
    return outcome;
  }

  /** Answers what became of each, by the id it had in the list. One tab at a time is at it. */
  const sendDue = (wanted?: MessageId): Promise<ReadonlyMap<MessageId, SendOutcome> | null> =>
    next(() =>
      queue.exclusively(async () => {
        const outcomes = new Map<MessageId, SendOutcome>();
        const due = (await queue.getAll())
          // What had begun to leave stands in its conversation, whatever the clock says by now.
          .filter((job) => (job.isLeaving || job.id === wanted || isDue(job)) && !job.refusedFor)
          .sort((a, b) => a.scheduledForMs - b.scheduledForMs);
        for (const job of due) outcomes.set(job.id, await send(job));
        await show();
        return outcomes;
      }, wanted !== undefined),
    );

  return {
    /** Called now and then. */
    async checkAndDispatch(): Promise<void> {
      if (!(await sendDue())) await show();
    },

    async schedule(
      did: Did,
      text: string,
      scheduledForMs: number,
      reply?: ScheduledMessageRecord['reply'],
    ): Promise<void> {
      mustBeHere();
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
     * Puts the text back into the draft of its conversation. False when it has left already. The draft is stored before the queue lets
     * go of the text, because the page may end in between. Fails when there is no room for the draft.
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
      mustBeHere();
      await queue.update((jobs) => {
        const job = jobs[id];
        if (!job) return;
        job.scheduledForMs = Math.min(job.scheduledForMs, deviceNow());
        job.aheadMs = aheadMs();
        delete job.refusedFor;
      });
      return (await sendDue(id))?.get(id) ?? 'refused';
    },

    /** All that another device has to send, by its clock: whatever has begun to leave by now stands in its conversation. */
    async forOtherDevice(): Promise<ScheduledMessageRecord[]> {
      const { conversations } = store.get();
      return (await queue.readAll())
        .filter((job) => !job.isLeaving || !rowOf(job, conversations))
        .map(({ aheadMs, ...job }) => ({ ...job, scheduledForMs: job.scheduledForMs - aheadMs }));
    },

    /** Another device sends them. Should this one be used again, they wait for the user's word. */
    async holdBack(): Promise<void> {
      const { conversations } = store.get();
      await queue.update((jobs) => {
        for (const job of Object.values(jobs)) {
          if (job.isLeaving && rowOf(job, conversations)) continue;
          if (job.refusedFor) delete job.isLeaving;
          else hold(job, { why: 'sendErr.accountMoved' });
        }
      });
      await show();
    },

    /** When a conversation is deleted or its person blocked. */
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
