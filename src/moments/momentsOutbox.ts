/**
 * What the user says and deletes in Moments, until every friend's mailbox has it. One event is one stored job with those whom it has
 * still to reach. Each friend gets them in their order: a comment is of no use before its post.
 */

import type { KvChanges } from '../device/kv';
import type { App } from '../foundation/app';
import type { SharedClock } from '../foundation/clock';
import { includesDid, normalizeDid, toDidSet } from '../foundation/did';
import type { Did, MessageId } from '../foundation/records';
import { selectFriends } from '../messaging/contacts/selectFriends';
import { signalIdAfter } from '../messaging/messageClock';
import { createPersistentQueue, type QueueDeps, type QueueJob } from '../messaging/sending/persistentQueue';
import { createPostman, type HandOver } from '../messaging/sending/postman';
import { deletedName } from '../messaging/stored/deletedMoments';
import type { PostRef } from './feedChanges';
import type { SentPosts } from './sentPosts';

/** Chat messages never wait behind two hundred friends. */
const AT_ONCE = 6;
/** As long as gateways keep mail. */
const LIFETIME_MS = 30 * 86_400_000;

export type MomentsWord = {
  text: string;
  to: readonly Did[];
  /** Those whose device it wakes: they will find something new. */
  alerts?: readonly Did[];
  post: PostRef;
  /** What is said under it, by name. */
  words?: readonly string[];
  /** The post itself goes along. */
  isWhole?: boolean;
  /**
   * These words are gone, or the post with all of them: nobody needs what was said of them before, and everybody who may have them hears
   * of this.
   */
  isLast?: boolean;
};
type Job = QueueJob & MomentsWord;

/** The gateway tells whoever wakes somebody absent, and that stands in the chat with them. Of fan-outs it tells nothing. */
const handOver =
  ({ alerts }: MomentsWord): HandOver =>
  (gateway, envelope) =>
    includesDid(alerts, envelope.recipient_did)
      ? gateway.deliverFanout([envelope.recipient_did], { ...envelope, notify: true })
      : gateway.deliverEnvelope({ ...envelope, notify: false });

type Deps = App &
  QueueDeps & {
    clock: Pick<SharedClock, 'isOver'>;
    nextMessageId(): MessageId;
    sentPosts: Pick<SentPosts, 'note'>;
  };

export function createMomentsOutbox({ store, services, clock, nextMessageId, sentPosts, ...queueDeps }: Deps) {
  const queue = createPersistentQueue<Job>('halvex_moments_outbox_v1', queueDeps);
  const postman = createPostman({ store, services, sender: 'Moments', atOnce: AT_ONCE });
  let timer: ReturnType<typeof setTimeout> | undefined;
  const nameOf = (post: PostRef) => deletedName(store.get().myIdentity?.did ?? '', post);

  /** Without those whom the user has blocked or removed while it waited. */
  function stillMeant({ to, isLast }: Job): readonly Did[] {
    const friends = toDidSet(selectFriends(store.get()).map(({ did }) => did));
    return isLast ? to : to.filter((did) => friends.has(normalizeDid(did)));
  }

  /** Answers whom it did not reach. */
  async function send(job: Job, heldUp: ReadonlySet<Did>): Promise<Did[]> {
    const meant = stillMeant(job);
    const to = meant.filter((did) => !heldUp.has(did));
    if (job.isWhole) await sentPosts.note([job.post], to);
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

  /** Nothing more is said of what bears these names, and with a post of anything under it. */
  const drop = (names: readonly string[], isOver: (job: Job) => boolean) =>
    queue.update((jobs) => {
      const isAbout = ({ post, words = [] }: Job) => names.some((name) => [nameOf(post), ...words].includes(name));
      const dropped = Object.values(jobs).filter((job) => isOver(job) && isAbout(job));
      for (const { id } of dropped) delete jobs[id];
      return dropped;
    });

  return {
    /** With each new connection. */
    flush(): Promise<void> {
      postman.tryAgain();
      return flush();
    },

    /**
     * Stored when this resolves, in one step with what changes `beside` it: it leaves now or with a later connection. `wokeNobody`: it takes
     * something back before that had woken those whom it was to wake.
     */
    async tell(event: MomentsWord, beside: KvChanges = []): Promise<{ wokeNobody: boolean }> {
      const [conversationId] = event.to;
      // Two tabs may each tell something in the same millisecond.
      const id = signalIdAfter(nextMessageId());
      if (conversationId) await queue.enqueue({ id, conversationId, ...event }, beside);
      else await queue.update(() => {}, beside);
      const over = event.isLast ? await drop(event.words ?? [nameOf(event.post)], (job) => job.id !== id) : [];
      void flush();
      return { wokeNobody: over.some(({ to, alerts }) => to.some((did) => includesDid(alerts, did))) };
    },

    /** Somebody else has deleted them. */
    drop: async (names: readonly string[]): Promise<void> => void (await drop(names, ({ isLast }) => !isLast)),

    stop: (): void => clearTimeout(timer),
  };
}

export type MomentsOutbox = ReturnType<typeof createMomentsOutbox>;
