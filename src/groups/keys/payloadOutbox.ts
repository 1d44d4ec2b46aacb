/** Payloads for single members, stored until the gateway has them. */
import { normalizeDid, sameDid } from '../../foundation/did';
import type { Did, GroupId, MessageId } from '../../foundation/records';
import { findGroup } from '../../messaging/contactList';
import { createPersistentQueue, type QueueJob } from '../../messaging/sending/persistentQueue';
import type { HandOver, Postman } from '../../messaging/sending/postman';
import type { GroupDeps } from '../groupServices';

export const GROUP_PAYLOADS_KEY = 'halvex_group_letters_v1';
/** As long as gateways keep mail. */
const LIFETIME_MS = 30 * 86_400_000;

export type PayloadJob = QueueJob & {
  to: Did[];
  text: string;
  notify: boolean;
  /** Only for its members. */
  groupId?: GroupId;
  /** Only while the user waits to be let in there. */
  asksFor?: GroupId;
  /** After it was given. */
  delayMs?: number;
};
export type PayloadOptions = Partial<Pick<PayloadJob, 'notify' | 'groupId' | 'asksFor' | 'delayMs'>>;

/** Others cannot be read without it. It wakes people for `groupId` alone. */
export const asService =
  (groupId?: GroupId): HandOver =>
  (gateway, envelope) => {
    const wakes = groupId ? { notify: true, group_id: groupId } : { notify: false };
    return gateway.deliverEnvelope({ ...envelope, ...wakes, service: true });
  };

export function createPayloadOutbox({ store, clock, nextMessageId, ...queueDeps }: GroupDeps, postman: Postman) {
  const { now } = queueDeps;
  const queue = createPersistentQueue<PayloadJob>(GROUP_PAYLOADS_KEY, queueDeps, (job, jobs) => {
    // Whoever asks again, and cannot be reached, gets one answer.
    const same = Object.values(jobs).find(({ text, to }) => text === job.text && to.join() === job.to.join());
    return same ? { ...job, id: same.id } : job;
  });
  /** On their way from this tab. */
  const underWay = new Set<MessageId>();
  let timer: ReturnType<typeof setTimeout> | undefined;

  /** Whom it is still for. */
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
      const handOver = asService(notify ? groupId : undefined);
      const reached = new Set(await postman.deliverToEach(readersOf(job), text, handOver));
      await queue.update((jobs) => {
        const stored = jobs[id];
        // The same letter was written again meanwhile, and leaves once more.
        if (stored?.createdAt !== job.createdAt) return;
        stored.to = readersOf(stored).filter((did) => !reached.has(did));
        if (!stored.to.length || clock.isOver(stored.createdAt + LIFETIME_MS)) delete jobs[id];
      });
    } catch (error) {
      // They get it once more, and recognise it.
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

    /** Stored when this resolves. With `notify` it wakes its readers, who then have something to look at. */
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
