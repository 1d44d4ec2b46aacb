/**
 * Decides in which order deliveries are processed. Friends come first, then members of shared groups, strangers, and blocked people. Within
 * each of these four groups, the senders take turns, and the deliveries of one sender begin in the order in which they arrived. Anybody can
 * send envelopes that take long to decrypt. So after a slow delivery, the sender's next ones have to wait, for as long as all slow
 * deliveries of this sender have taken together (for a friend: only as long as the latest one). Deliveries that keep failing come last, one
 * at a time.
 */
import type { Store } from '../../foundation/app';
import { normalizeDid, sameDid } from '../../foundation/did';
import type { Did } from '../../foundation/records';
import type { parsePeerControl } from '../../protocol/controlMessage';
import type { Arrival } from '../arrival';
import { RELATIONSHIPS_TO_USER_FROM_CLOSEST, rankOf } from '../contacts/standing';
import { findTarget } from '../controlKinds';
import type { Session } from '../session';
import { deliveryIdOf } from './deliveryDedup';
import { createFailingDeliveries } from './failingDeliveries';

/**
 * Limits how many deliveries are processed at the same time, for each group of people such as friends or strangers: enough for the crypto
 * worker to store many of them in one step, but not so many that one of them waits for the worker until its timeout.
 */
const MAX_PARALLEL_INCOMING_DELIVERIES_PER_KIND_OF_SENDER = 200;
/**
 * Limits how many deliveries of one sender are processed at the same time. People who are not friends begin with one, and their limit
 * doubles with each delivery that was processed, until it reaches this number.
 */
const MAX_PARALLEL_INCOMING_DELIVERIES_PER_SENDER = 50;
/**
 * A delivery that is still being processed after this time must be waiting for something, such as a connection. It then no longer counts as
 * in progress, so that other deliveries can begin.
 */
const STUCK_INCOMING_DELIVERY_STOPS_BLOCKING_OTHERS_AFTER_MS = 5_000;
/**
 * After a delivery froze the page and the page was loaded again, deliveries are processed one at a time, to find the one that did it. If
 * one takes longer than this, the next one begins anyway, because the cause would have frozen the page immediately.
 */
const MAX_WAIT_PER_DELIVERY_IN_SEQUENTIAL_PROCESSING_AFTER_PAGE_FREEZE_MS = 300;
/**
 * Only decryption that takes longer than this delays the sender's next deliveries. Even an old phone decrypts a normal envelope in less
 * time.
 */
const DELAY_SENDER_IF_DECRYPTION_TAKES_LONGER_THAN_MS = 20;
/**
 * Deliveries that keep failing are retried after a pause, which grows by this time with each retry. The first pause is long enough for
 * all other deliveries to arrive.
 */
const FAILED_INCOMING_DELIVERY_RETRY_DELAY_INCREASE_MS = 3_000;

/**
 * When more than this many deliveries arrive in a burst, from anybody, the app processes those of strangers only when no more arrive for a
 * moment, because a friend's delivery may come last.
 */
const PROCESS_STRANGERS_DELIVERIES_LAST_IF_BURST_FROM_ALL_SENDERS_EXCEEDS = 100;
/** The deliveries of strangers are processed when no delivery has arrived for this long. */
const PROCESS_STRANGERS_DELIVERIES_WHEN_NONE_ARRIVED_FOR_MS = 200;
const MAX_DELAY_OF_STRANGERS_DELIVERIES_DURING_BURST_MS = 5_000;
/** In a large burst of deliveries, those of strangers wait. A delivery that arrives after a longer pause than this begins a new burst. */
const NEW_BURST_OF_INCOMING_DELIVERIES_AFTER_PAUSE_MS = 10_000;

type Control = ReturnType<typeof parsePeerControl>;
/** Returns the author of the message to which a signal refers. Undefined if it refers to no single message, or does not name the author. */
function authorOf(control: Control, sender: Did): Did | undefined {
  if (control?.kind === 'react') return control.author;
  if (control?.kind === 'recall' || control?.kind === 'edit') return sender;
  return control?.kind === 'moments' && 'postAuthorDid' in control ? control.postAuthorDid : undefined;
}

type QueuedDelivery = {
  /** The id that the gateway gave the delivery. */
  id: string;
  from: Did;
  /** The delivery's number in the order of arrival. */
  number: number;
  isWaiting: boolean;
  run(): Promise<void>;
  done: Promise<void>;
  markDone(): void;
};
type Sender = {
  did: Did;
  deliveries: QueuedDelivery[];
  inProgress: number;
  maxInProgress: number;
  costMs: number;
  pausedUntil: number;
};
type Lane = { senders: Set<Sender>; inProgress: number };

type Deps = { store: Store; services: { session: Pick<Session, 'identity'> | null } };

export function createDeliveryQueue({ store, services }: Deps) {
  const failingDeliveries = createFailingDeliveries();
  const senders = new Map<Did, Sender>();
  /** Deliveries that keep failing, of all senders together. They are queued as if they had one common sender. */
  const failing = newSender('', 1);
  const lanes = [...RELATIONSHIPS_TO_USER_FROM_CLOSEST, 'hard'].map(
    (): Lane => ({ senders: new Set(), inProgress: 0 }),
  );
  const lastLane = lanes.at(-1)!;
  /** Deliveries that wait or are being processed, by id. */
  const open = new Map<string, QueuedDelivery>();
  let count = 0;
  let burst = { since: Number.NEGATIVE_INFINITY, last: Number.NEGATIVE_INFINITY, deliveries: 0 };
  let timer: ReturnType<typeof setTimeout> | undefined;

  const isPaused = ({ pausedUntil }: Sender) => pausedUntil > performance.now();

  function noteArrival() {
    const now = performance.now();
    if (now - burst.last > NEW_BURST_OF_INCOMING_DELIVERIES_AFTER_PAUSE_MS)
      burst = { since: now, last: now, deliveries: 0 };
    burst.last = now;
    burst.deliveries++;
  }
  function isInBurst(): boolean {
    const now = performance.now();
    return (
      burst.deliveries > PROCESS_STRANGERS_DELIVERIES_LAST_IF_BURST_FROM_ALL_SENDERS_EXCEEDS &&
      now - burst.last < PROCESS_STRANGERS_DELIVERIES_WHEN_NONE_ARRIVED_FOR_MS &&
      now - burst.since < MAX_DELAY_OF_STRANGERS_DELIVERIES_DURING_BURST_MS
    );
  }

  function newSender(did: Did, maxInProgress: number): Sender {
    return { did, deliveries: [], inProgress: 0, maxInProgress, costMs: 0, pausedUntil: 0 };
  }

  function senderOf(did: Did): Sender {
    const sender =
      senders.get(did) ?? newSender(did, rankOf(store.get(), did) ? 1 : MAX_PARALLEL_INCOMING_DELIVERIES_PER_SENDER);
    senders.set(did, sender);
    return sender;
  }

  /**
   * Moves a sender to the end of their lane. A lane is a queue of senders. There is one each for friends, group members, strangers, blocked
   * people and failing deliveries.
   */
  function queue(sender: Sender) {
    for (const lane of lanes) lane.senders.delete(sender);
    const lane = sender === failing ? lastLane : lanes[rankOf(store.get(), sender.did)]!;
    if (sender.deliveries.length) lane.senders.add(sender);
  }

  function mayBegin(lane: Lane, { inProgress, maxInProgress }: Sender, maxInLane: number): boolean {
    if (lane === lastLane || failingDeliveries.mustIsolate()) return lanes.every((one) => !one.inProgress);
    return lane.inProgress < maxInLane && inProgress < maxInProgress && !lastLane.inProgress;
  }

  function begin(lane: Lane, sender: Sender) {
    const delivery = sender.deliveries.shift()!;
    delivery.isWaiting = false;
    lane.inProgress++;
    sender.inProgress++;
    failingDeliveries.begin(delivery.id);
    let isInProgress = true;
    function release() {
      if (!isInProgress) return;
      isInProgress = false;
      lane.inProgress--;
      sender.inProgress--;
      failingDeliveries.end(delivery.id);
      if (!sender.deliveries.length && !sender.inProgress && !sender.costMs) senders.delete(sender.did);
      next();
    }
    const timeout = setTimeout(
      release,
      failingDeliveries.mustIsolate()
        ? MAX_WAIT_PER_DELIVERY_IN_SEQUENTIAL_PROCESSING_AFTER_PAGE_FREEZE_MS
        : STUCK_INCOMING_DELIVERY_STOPS_BLOCKING_OTHERS_AFTER_MS,
    );
    const report = (error: unknown) => console.warn('[MailLanes] a letter failed', error);
    void delivery
      .run()
      .catch(report)
      .then(() => {
        clearTimeout(timeout);
        if (open.get(delivery.id) === delivery) open.delete(delivery.id);
        delivery.markDone();
        if (sender !== failing && !isPaused(sender))
          sender.maxInProgress = Math.min(2 * sender.maxInProgress, MAX_PARALLEL_INCOMING_DELIVERIES_PER_SENDER);
        release();
      });
  }

  function next() {
    clearTimeout(timer);
    let pauseMs = Number.POSITIVE_INFINITY;
    let maxInProgress = MAX_PARALLEL_INCOMING_DELIVERIES_PER_KIND_OF_SENDER;
    const firstWaiting = isInBurst() ? RELATIONSHIPS_TO_USER_FROM_CLOSEST.indexOf('stranger') : lanes.length;
    if (firstWaiting < lanes.length) pauseMs = PROCESS_STRANGERS_DELIVERIES_WHEN_NONE_ARRIVED_FOR_MS;
    for (const lane of lanes.slice(0, firstWaiting)) {
      let isWaiting = false;
      for (const sender of [...lane.senders]) {
        if (isPaused(sender)) {
          pauseMs = Math.min(pauseMs, sender.pausedUntil - performance.now());
          continue;
        }
        if (mayBegin(lane, sender, maxInProgress)) {
          // Begin as many deliveries of this sender together as allowed, because the crypto worker can store them in the sender's record in
          // one step.
          while (sender.deliveries.length && mayBegin(lane, sender, maxInProgress)) begin(lane, sender);
          queue(sender);
        }
        if (sender.deliveries.length) isWaiting = true;
        if (lane.inProgress >= maxInProgress) break;
      }
      // Each lane belongs to one group of people: friends first, then members, strangers and blocked people. While deliveries in one lane
      // wait, only one delivery at a time is processed in each lane after it.
      if (isWaiting) maxInProgress = 1;
    }
    if (pauseMs < Number.POSITIVE_INFINITY) timer = setTimeout(next, pauseMs);
  }

  function enqueue(sender: Sender, delivery: QueuedDelivery) {
    open.set(delivery.id, delivery);
    sender.deliveries.push(delivery);
    if (sender.deliveries.length === 1) queue(sender);
    next();
  }

  /**
   * Makes the next deliveries of this sender wait, for as long as the slow ones that `costMs` counts have taken together. `ms`: how long
   * the latest slow one took.
   */
  function pause(sender: Sender, ms: number) {
    sender.costMs += ms;
    sender.pausedUntil = performance.now() + sender.costMs;
    sender.maxInProgress = 1;
  }

  return {
    /**
     * Queues a delivery, calls `run` when its turn has come, and resolves when `run` is done. A duplicate is ignored while the first
     * copy still waits in the queue.
     */
    add(id: string, from: Did, run: () => Promise<void>): Promise<void> {
      const known = open.get(id);
      if (id && known?.isWaiting) return known.done;
      noteArrival();
      const { session } = services;
      let markDone = () => {};
      const done = new Promise<void>((resolve) => {
        markDone = resolve;
      });
      const did = normalizeDid(from);
      // Skip the delivery if the user has signed out while it waited.
      const runIfSignedIn = async () => (services.session === session ? run() : undefined);
      const delivery = { id, from: did, number: count++, isWaiting: true, run: runIfSignedIn, done, markDone };
      const isFailing = failingDeliveries.has(id);
      if (isFailing)
        failing.pausedUntil = Math.max(
          failing.pausedUntil,
          performance.now() + FAILED_INCOMING_DELIVERY_RETRY_DELAY_INCREASE_MS,
        );
      enqueue(isFailing ? failing : senderOf(did), delivery);
      return done;
    },

    /**
     * A signal about a message, such as a reaction, has to wait until everything was processed that the message's author had sent before.
     * Returns the author, and a promise that resolves then. Deliveries that keep failing are only awaited while the message is missing.
     * Returns undefined if the signal can stay in the queue of its sender.
     */
    behindAuthor(control: Control, arrival: Arrival): { author: Did; isRead: Promise<unknown> } | undefined {
      const { delivery, senderDid } = arrival;
      const author = normalizeDid(authorOf(control, senderDid) ?? '');
      if (!author || sameDid(author, store.get().myIdentity?.did)) return undefined;
      const isOwn = sameDid(author, senderDid);
      const id = deliveryIdOf(delivery);
      const number = open.get(id)?.number ?? 0;
      const isMissing = () => control !== null && 'msgId' in control && !findTarget(control, arrival, store.get());
      function earlier() {
        const theirs = [...open.values()].filter((one) => one.from === author && one.id !== id);
        // The `number` of a delivery that keeps failing does not show when it arrived, because the delivery gets a new number each time
        // that it is queued again.
        return theirs.filter((one) => (failingDeliveries.has(one.id) ? isMissing() : !isOwn && one.number < number));
      }
      async function whenRead(deliveries: QueuedDelivery[]): Promise<void> {
        await Promise.all(deliveries.map(({ done }) => done));
        const left = earlier();
        if (left.length) await whenRead(left);
      }
      const deliveries = earlier();
      return isOwn && !deliveries.length ? undefined : { author, isRead: whenRead(deliveries) };
    },

    /**
     * Notes how long the crypto worker needed for a delivery. If that was too long, the sender's next deliveries have to wait. Those of
     * friends wait only for as long as the latest one took, and not for the sum, because on a busy device many harmless deliveries take
     * long.
     */
    charge(from: Did, tookMs: number): void {
      if (tookMs <= DELAY_SENDER_IF_DECRYPTION_TAKES_LONGER_THAN_MS) return;
      const sender = senderOf(normalizeDid(from));
      if (!rankOf(store.get(), sender.did)) sender.costMs = 0;
      pause(sender, tookMs);
    },
    /** True from the moment at which the delivery is queued until it was processed. */
    isOpen: (id: string): boolean => open.has(id),
    isFailing: failingDeliveries.has,
    /**
     * Marks a delivery as failing, because it failed although others could be stored. It is retried later, while no other delivery is in
     * progress.
     */
    setAside(id: string): void {
      failingDeliveries.add(id);
      pause(failing, FAILED_INCOMING_DELIVERY_RETRY_DELAY_INCREASE_MS);
    },
    /** Takes a delivery off the list of failing ones, because it was processed after all. */
    worked(id: string): void {
      if (!failingDeliveries.delete(id)) return;
      failing.costMs = 0;
      failing.pausedUntil = 0;
    },

    /**
     * Begins to notice when the page is closed normally, so that no delivery is suspected of having frozen the page. Returns a function
     * that ends this.
     */
    start(): () => void {
      globalThis.addEventListener?.('pagehide', failingDeliveries.leave);
      return () => {
        globalThis.removeEventListener?.('pagehide', failingDeliveries.leave);
        failingDeliveries.leave();
      };
    },
  };
}

export type DeliveryQueue = ReturnType<typeof createDeliveryQueue>;

declare module '../../foundation/app' {
  interface Services {
    deliveryQueue: DeliveryQueue;
  }
}
