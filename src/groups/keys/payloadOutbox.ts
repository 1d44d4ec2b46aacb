/** The outbox for signals about groups that go to single people, such as invitations. Each signal is stored until the gateway has it. */
import { normalizeDid, sameDid } from '../../foundation/did';
import type { Did, GroupId, MessageId } from '../../foundation/records';
import { findGroup } from '../../messaging/contactList';
import type { BulkSender, GiveToGateway } from '../../messaging/sending/bulkSender';
import { createPersistentQueue, type QueueJob } from '../../messaging/sending/persistentQueue';
import type { GroupDeps } from '../groupServices';

/** The storage key of this outbox. It contains "letters", an old word for these signals. */
export const UNSENT_GROUP_SIGNALS_STORAGE_KEY = 'halvex_group_letters_v1';
/** A signal that could not be sent is deleted after this time. Gateways keep envelopes for just as long. */
const DELETE_UNSENT_GROUP_SIGNAL_AFTER_MS = 30 * 86_400_000;

export type PayloadJob = QueueJob & {
  to: Did[];
  text: string;
  notify: boolean;
  /**
   * If set, the signal is only sent to those people in `to` who are members of this group when it is sent. If the user has left the group,
   * it is sent to everybody in `to`.
   */
  groupId?: GroupId;
  /** Only set for a request to join this group. The request is only sent while the user still waits to be let in. */
  asksFor?: GroupId;
  /** How long the signal waits in the outbox before the first attempt to send it. */
  delayMs?: number;
};
export type PayloadOptions = Partial<Pick<PayloadJob, 'notify' | 'groupId' | 'asksFor' | 'delayMs'>>;

/**
 * Marks an envelope as `service`: other envelopes cannot be read without it, so gateways keep it even when the mailbox is full. Its
 * readers are only notified if `groupId` is given.
 */
export const asService =
  (groupId?: GroupId): GiveToGateway =>
  (gateway, envelope) => {
    const wakes = groupId ? { notify: true, group_id: groupId } : { notify: false };
    return gateway.sendEnvelopeAndWait({ ...envelope, ...wakes, service: true });
  };

export function createPayloadOutbox({ store, clock, nextMessageId, ...queueDeps }: GroupDeps, postman: BulkSender) {
  const { now } = queueDeps;
  const queue = createPersistentQueue<PayloadJob>(UNSENT_GROUP_SIGNALS_STORAGE_KEY, queueDeps, (job, jobs) => {
    // Replace a waiting signal that is the same: a member who keeps asking while they cannot be reached gets a single answer.
    const same = Object.values(jobs).find(({ text, to }) => text === job.text && to.join() === job.to.join());
    return same ? { ...job, id: same.id } : job;
  });
  /** The ids of the signals that this tab is sending now. */
  const underWay = new Set<MessageId>();
  let timer: ReturnType<typeof setTimeout> | undefined;

  /** The people to whom this signal from the outbox still has to be sent. */
  function readersOf({ to, groupId, asksFor }: PayloadJob): Did[] {
    if (asksFor && findGroup(store.get().groups, asksFor)?.standing !== 'asked') return [];
    const members = groupId && findGroup(store.get().groups, groupId)?.members;
    return members ? to.filter((did) => members.includes(did)) : to;
  }

  const waitOf = ({ createdAt, delayMs = 0 }: PayloadJob) => Math.max(0, delayMs - Math.abs(now() - createdAt));

  async function send(job: PayloadJob): Promise<void> {
    const { id, text, notify, groupId } = job;
    if (underWay.has(id) || waitOf(job)) return;
    underWay.add(id);
    try {
      const giveToGateway = asService(notify ? groupId : undefined);
      const reached = new Set(await postman.sendToEach(readersOf(job), text, giveToGateway));
      await queue.update((jobs) => {
        const stored = jobs[id];
        // If the same signal was queued again while it was being sent, it stays in the outbox and is sent once more.
        if (stored?.createdAt !== job.createdAt) return;
        stored.to = readersOf(stored).filter((did) => !reached.has(did));
        if (!stored.to.length || clock.isOver(stored.createdAt + DELETE_UNSENT_GROUP_SIGNAL_AFTER_MS)) delete jobs[id];
      });
    } catch (error) {
      // The signal was sent, but could not be removed from the outbox. So it is sent again, and its readers recognise the duplicate.
      console.warn('[Groups] a letter not noted as sent yet', error);
    } finally {
      underWay.delete(id);
    }
  }

  async function flush(to?: Did): Promise<void> {
    if (!postman.isReady()) return;
    const isWanted = (job: PayloadJob) => !to || job.to.some((did) => sameDid(did, to));
    await queue.exclusively(async () => Promise.all((await queue.getAll()).filter(isWanted).map(send)));
    await tryLater();
  }

  async function tryLater() {
    const left = (await queue.getAll()).filter(({ id }) => !underWay.has(id));
    clearTimeout(timer);
    const pauses = left.map((job) => Math.max(waitOf(job), postman.pauseFor(job.to)));
    if (left.length && postman.isReady()) timer = setTimeout(() => void flush(), Math.min(...pauses));
  }

  return {
    flush,

    /**
     * Sends a signal to single people. Resolves when the signal is stored. With `notify` and `groupId`, its readers get a notification, so
     * use `notify` only if there is something new to see.
     */
    async tell(
      to: Did | readonly Did[],
      text: string,
      { notify = false, ...more }: PayloadOptions = {},
    ): Promise<void> {
      const dids = [to].flat().map(normalizeDid);
      const [conversationId] = dids;
      if (!conversationId) return;
      const job = await queue.enqueue({ id: nextMessageId(), conversationId, to: dids, text, notify, ...more });
      void send(job).then(tryLater);
    },

    stop: (): void => clearTimeout(timer),
  };
}
export type PayloadOutbox = ReturnType<typeof createPayloadOutbox>;
