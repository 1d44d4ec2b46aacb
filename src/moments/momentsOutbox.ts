/**
 * What the user says and deletes in Moments, until every friend's mailbox has it. One event is one stored job with those whom it has
 * still to reach. Each friend gets them in their order: a comment is of no use before its post.
 */
import type { App } from '../foundation/app';
import type { SharedClock } from '../foundation/clock';
import { includesDid, normalizeDid, toDidSet } from '../foundation/did';
import type { Did, MessageId } from '../foundation/records';
import { selectFriends } from '../messaging/contacts/selectFriends';
import { createPersistentQueue, type QueueDeps, type QueueJob } from '../messaging/sending/persistentQueue';
import { createPostman, type HandOver } from '../messaging/sending/postman';
import { isPost, type PostRef } from './feedChanges';

/** Chat messages never wait behind two hundred friends. */
const AT_ONCE = 6;
/** As long as gateways keep mail. */
const LIFETIME_MS = 30 * 86_400_000;

type Event = {
  text: string;
  to: readonly Did[];
  /** Those whose device it wakes: they will find something new. */
  alerts: readonly Did[];
  post: PostRef;
  /** The post is gone: nobody needs what was said of it before, and everybody who may have it hears of this. */
  isLast?: boolean;
};
type Job = QueueJob & Event;

/** The gateway tells whoever wakes somebody absent, and that stands in the chat with them. Of fan-outs it tells nothing. */
const handOver =
  ({ alerts }: Event): HandOver =>
  (gateway, envelope) =>
    includesDid(alerts, envelope.recipient_did)
      ? gateway.deliverFanout([envelope.recipient_did], { ...envelope, notify: true })
      : gateway.deliverEnvelope({ ...envelope, notify: false });

type Deps = App & QueueDeps & { clock: Pick<SharedClock, 'isOver'>; nextMessageId(): MessageId };

export function createMomentsOutbox({ store, services, clock, nextMessageId, ...queueDeps }: Deps) {
  const queue = createPersistentQueue<Job>('halvex_moments_outbox_v1', queueDeps);
  const postman = createPostman({ store, services, sender: 'Moments', atOnce: AT_ONCE });
  let timer: ReturnType<typeof setTimeout> | undefined;

  /** Without those whom the user has blocked or removed while it waited. */
  function stillMeant({ to, isLast }: Job): readonly Did[] {
    const friends = toDidSet(selectFriends(store.get()).map(({ did }) => did));
    return isLast ? to : to.filter((did) => friends.has(normalizeDid(did)));
  }

  /** Answers whom it did not reach. */
  async function send(job: Job, heldUp: ReadonlySet<Did>): Promise<Did[]> {
    const meant = stillMeant(job);
    const to = meant.filter((did) => !heldUp.has(did));
    const reached = toDidSet(await postman.deliverToEach(to, job.text, handOver(job)));
    const isLeft = (did: Did) => !reached.has(normalizeDid(did));
    await queue.update((jobs) => {
      const stored = jobs[job.id];
      if (!stored) return;
      stored.to = meant.filter(isLeft);
      if (!stored.to.length || clock.isOver(stored.createdAt + LIFETIME_MS)) delete jobs[job.id];
    });
    return to.filter(isLeft);
  }

  async function pass() {
    const heldUp = new Set<Did>();
    for await (const job of queue.oneByOne()) {
      if (!postman.isReady()) return;
      for (const did of await send(job, heldUp)) heldUp.add(did);
    }
    clearTimeout(timer);
    if (heldUp.size) timer = setTimeout(flush, postman.pauseFor([...heldUp]));
  }

  const flush = queue.createFlush(pass);

  return {
    /** With each new connection. */
    flush(): Promise<void> {
      postman.tryAgain();
      return flush();
    },

    /** Resolves when there is nothing more to send for now. */
    sendWaiting: flush,

    /** Stored when this resolves: it leaves now or with a later connection. */
    async tell(event: Event): Promise<void> {
      const [conversationId] = event.to;
      // Two tabs may each tell something in the same millisecond.
      const id = nextMessageId() + Math.random();
      if (conversationId) await queue.enqueue({ id, conversationId, ...event });
      if (event.isLast)
        await queue.update((jobs) => {
          for (const job of Object.values(jobs)) if (job.id !== id && isPost(event.post)(job.post)) delete jobs[job.id];
        });
      void flush();
    },

    stop: (): void => clearTimeout(timer),
  };
}
