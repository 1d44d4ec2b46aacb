/**
 * Stores posts, comments, likes and deletions until they have reached the mailboxes of all their recipients. Each one is an outbox entry
 * with its remaining recipients. Each friend gets them in the order in which they were made, because a comment is useless before its post.
 */

import type { KvChanges } from '../device/kv';
import type { App } from '../foundation/app';
import type { SharedClock } from '../foundation/clock';
import { includesDid, normalizeDid, toDidSet } from '../foundation/did';
import type { Did, MessageId } from '../foundation/records';
import { selectFriends } from '../messaging/contacts/selectFriends';
import { signalIdAfter } from '../messaging/messageClock';
import { createBulkSender, type GiveToGateway } from '../messaging/sending/bulkSender';
import { createPersistentQueue, type QueueDeps, type QueueJob } from '../messaging/sending/persistentQueue';
import { deletedName } from '../messaging/stored/deletedMoments';
import type { PostRef } from './feedChanges';
import type { SentPosts } from './sentPosts';

/**
 * To how many friends posts, comments and likes are sent at the same time. This is limited so that chat messages need not wait behind
 * hundreds of them.
 */
const MAX_PARALLEL_RECIPIENTS_OF_FEED_CHANGES = 6;
/**
 * A post, comment, like or deletion that could not be sent is given up after this time, because gateways keep envelopes for just as long.
 */
const GIVE_UP_UNSENT_FEED_CHANGES_AFTER_MS = 30 * 86_400_000;

export type OutboxEvent = {
  text: string;
  to: readonly Did[];
  /** The recipients who get a push notification about the post, comment or like. */
  alerts?: readonly Did[];
  post: PostRef;
  /** The ids of the likes and comments that this event adds or deletes, made by `deletedName`. */
  words?: readonly string[];
  /** True if the recipients get the whole post, and not only a comment, a like or a deletion. */
  isWhole?: boolean;
  /**
   * True if this deletes a post, comment or like. The outbox then no longer sends what is deleted, and the deletion also goes to former
   * friends.
   */
  isLast?: boolean;
};
type Job = QueueJob & OutboxEvent;

/**
 * If an envelope with a push notification goes to a single person who is offline, the gateway reports this to the sender, and the chat
 * would show it. For an envelope to several people (a fan-out), it reports nothing. So these envelopes are sent as a fan-out to a single
 * recipient.
 */
const giveToGateway =
  ({ alerts }: OutboxEvent): GiveToGateway =>
  (gateway, envelope) =>
    includesDid(alerts, envelope.recipient_did)
      ? gateway.sendFanoutAndWait([envelope.recipient_did], { ...envelope, notify: true })
      : gateway.sendEnvelopeAndWait({ ...envelope, notify: false });

type Deps = App &
  QueueDeps & {
    clock: Pick<SharedClock, 'isOver'>;
    nextMessageId(): MessageId;
    sentPosts: Pick<SentPosts, 'note'>;
  };

export function createMomentsOutbox({ store, services, clock, nextMessageId, sentPosts, ...queueDeps }: Deps) {
  const queue = createPersistentQueue<Job>('halvex_moments_outbox_v1', queueDeps);
  const postman = createBulkSender({
    store,
    services,
    sender: 'Moments',
    maxParallel: MAX_PARALLEL_RECIPIENTS_OF_FEED_CHANGES,
  });
  let timer: ReturnType<typeof setTimeout> | undefined;
  const nameOf = (post: PostRef) => deletedName(store.get().myIdentity?.did ?? '', post);

  /**
   * The recipients of a post, comment or like, without people whom the user has blocked or removed since. A deletion is still sent to all
   * of its recipients.
   */
  function remainingRecipients({ to, isLast }: Job): readonly Did[] {
    const friends = toDidSet(selectFriends(store.get()).map(({ did }) => did));
    return isLast ? to : to.filter((did) => friends.has(normalizeDid(did)));
  }

  /** Sends an outbox entry to its recipients, and stores who has not received it yet. Resolves to these people. */
  async function send(job: Job, heldUp: ReadonlySet<Did>): Promise<Did[]> {
    const meant = remainingRecipients(job);
    const to = meant.filter((did) => !heldUp.has(did));
    if (job.isWhole) await sentPosts.note([job.post], to);
    const reached = toDidSet(await postman.sendToEach(to, job.text, giveToGateway(job)));
    const isLeft = (did: Did) => !reached.has(normalizeDid(did));
    await queue.update((jobs) => {
      const stored = jobs[job.id];
      if (!stored) return;
      stored.to = meant.filter(isLeft);
      if (!stored.to.length || clock.isOver(stored.createdAt + GIVE_UP_UNSENT_FEED_CHANGES_AFTER_MS))
        delete jobs[job.id];
    });
    return to.filter(isLeft);
  }

  async function sendAll() {
    const heldUp = new Set<Did>();
    for await (const job of queue.oneByOne()) {
      if (!postman.isReady()) return;
      for (const did of await send(job, heldUp)) heldUp.add(did);
    }
    clearTimeout(timer);
    if (heldUp.size) timer = setTimeout(flush, postman.pauseFor([...heldUp]));
  }

  const flush = queue.createFlush(sendAll);

  /**
   * Removes outbox entries about `names`, but only those for which `isOver` returns true, because they need not be sent any more. `names`
   * are ids of posts, likes and comments, made by `deletedName`. The id of a post also stands for its likes and comments.
   */
  const drop = (names: readonly string[], isOver: (job: Job) => boolean) =>
    queue.update((jobs) => {
      const isAbout = ({ post, words = [] }: Job) => names.some((name) => [nameOf(post), ...words].includes(name));
      const dropped = Object.values(jobs).filter((job) => isOver(job) && isAbout(job));
      for (const { id } of dropped) delete jobs[id];
      return dropped;
    });

  return {
    /** Called after each login, to send the posts, comments, likes and deletions that are still waiting. */
    flush(): Promise<void> {
      postman.tryAgain();
      return flush();
    },

    /**
     * Stores a post, comment, like or deletion, in one transaction with the changes in `beside`, and sends it now or after the next login.
     * `wokeNobody` is true if a deletion came early enough to prevent a push notification about what was deleted.
     */
    async tell(event: OutboxEvent, beside: KvChanges = []): Promise<{ wokeNobody: boolean }> {
      const [conversationId] = event.to;
      // Two tabs may add entries to the outbox in the same millisecond, so an entry's id must not depend on the time alone.
      const id = signalIdAfter(nextMessageId());
      if (conversationId) await queue.enqueue({ id, conversationId, ...event }, beside);
      else await queue.update(() => {}, beside);
      const over = event.isLast ? await drop(event.words ?? [nameOf(event.post)], (job) => job.id !== id) : [];
      void flush();
      return { wokeNobody: over.some(({ to, alerts }) => to.some((did) => includesDid(alerts, did))) };
    },

    /**
     * Called when another person has deleted posts, comments or likes, so that this device does not send them any more. The user's own
     * deletions are still sent.
     */
    drop: async (names: readonly string[]): Promise<void> => void (await drop(names, ({ isLast }) => !isLast)),

    stop: (): void => clearTimeout(timer),
  };
}

export type MomentsOutbox = ReturnType<typeof createMomentsOutbox>;
