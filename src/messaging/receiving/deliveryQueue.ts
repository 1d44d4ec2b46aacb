/**
 * Decides in which order deliveries are processed. Friends come first, then members of shared groups, strangers, and blocked people.
 * Senders of the same kind take turns, and the deliveries of one sender begin in their order. Anybody can send an envelope that takes
 * long to decrypt, so each sender pauses for as long as their deliveries have taken together. Deliveries that keep failing come last,
 * one at a time.
 */
import type { Store } from '../../foundation/app';
import { normalizeDid, sameDid } from '../../foundation/did';
import type { Did } from '../../foundation/records';
import type { parsePeerControl } from '../../protocol/controlMessage';
import type { Arrival } from '../arrival';
import { rankOf, STANDINGS } from '../contacts/standing';
import { findTarget } from '../controlKinds';
import type { Session } from '../session';
import { deliveryIdOf } from './deliveryDedup';
import { createFailingDeliveries } from './failingDeliveries';

/** High enough that the crypto worker stores many deliveries in one step, and low enough that none waits there until it times out. */
const MAX_DELIVERIES_IN_PROGRESS = 200;
/** The limit for one sender. People who are no friends begin with one, and may have twice as many after each delivery. */
const MAX_DELIVERIES_IN_PROGRESS_PER_SENDER = 50;
/** A delivery that takes longer is waiting for something, and makes room for others. */
const DELIVERY_SLOT_TIMEOUT_MS = 5_000;
/** The timeout while deliveries are processed one at a time, to find the one that freezes the page. That happens at once. */
const ISOLATED_DELIVERY_TIMEOUT_MS = 300;
/** Decryption up to this time never makes the sender pause. Even an old phone needs no more for a normal envelope. */
const SLOW_DECRYPTION_MS = 20;
/** Added to the pause before each retry of deliveries that keep failing. By the first retry, everything else has arrived. */
const FAILING_DELIVERY_RETRY_STEP_MS = 3_000;

/** In a burst of more than this many deliveries, those of strangers wait until it pauses, because a friend's may come last. */
const MIN_BURST_DELIVERIES = 100;
const BURST_PAUSE_MS = 200;
const MAX_BURST_WAIT_MS = 5_000;
/** After this much silence, the next delivery begins a new burst. */
const NEW_BURST_AFTER_MS = 10_000;

type Control = ReturnType<typeof parsePeerControl>;
/** The author of the message to which a signal refers. Undefined for other signals, and for some about the user's own messages. */
function authorOf(control: Control, sender: Did): Did | undefined {
  if (control?.kind === 'react') return control.author;
  if (control?.kind === 'recall' || control?.kind === 'edit') return sender;
  return control?.kind === 'moments' && 'postAuthorDid' in control ? control.postAuthorDid : undefined;
}

type QueuedDelivery = {
  /** The gateway's id of the delivery. */
  id: string;
  from: Did;
  /** Numbers the deliveries in the order of arrival. */
  number: number;
  isWaiting: boolean;
  take(): Promise<void>;
  isTaken: Promise<void>;
  settle(): void;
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
  /** One queue for deliveries that keep failing, of all senders. */
  const failing = newSender('', 1);
  const lanes = [...STANDINGS, 'hard'].map((): Lane => ({ senders: new Set(), inProgress: 0 }));
  const lastLane = lanes.at(-1)!;
  /** Deliveries that wait or are being processed, by id. */
  const open = new Map<string, QueuedDelivery>();
  let count = 0;
  let burst = { since: Number.NEGATIVE_INFINITY, last: Number.NEGATIVE_INFINITY, deliveries: 0 };
  let timer: ReturnType<typeof setTimeout> | undefined;

  const isPaused = ({ pausedUntil }: Sender) => pausedUntil > performance.now();

  function noteArrival() {
    const now = performance.now();
    if (now - burst.last > NEW_BURST_AFTER_MS) burst = { since: now, last: now, deliveries: 0 };
    burst.last = now;
    burst.deliveries++;
  }
  function isInBurst(): boolean {
    const now = performance.now();
    return (
      burst.deliveries > MIN_BURST_DELIVERIES &&
      now - burst.last < BURST_PAUSE_MS &&
      now - burst.since < MAX_BURST_WAIT_MS
    );
  }

  function newSender(did: Did, maxInProgress: number): Sender {
    return { did, deliveries: [], inProgress: 0, maxInProgress, costMs: 0, pausedUntil: 0 };
  }

  function senderOf(did: Did): Sender {
    const sender =
      senders.get(did) ?? newSender(did, rankOf(store.get(), did) ? 1 : MAX_DELIVERIES_IN_PROGRESS_PER_SENDER);
    senders.set(did, sender);
    return sender;
  }

  /** Moves a sender to the end of the lane for friends, group members, strangers, blocked people or failing deliveries. */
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
      failingDeliveries.mustIsolate() ? ISOLATED_DELIVERY_TIMEOUT_MS : DELIVERY_SLOT_TIMEOUT_MS,
    );
    const report = (error: unknown) => console.warn('[MailLanes] a letter failed', error);
    void delivery
      .take()
      .catch(report)
      .then(() => {
        clearTimeout(timeout);
        if (open.get(delivery.id) === delivery) open.delete(delivery.id);
        delivery.settle();
        if (sender !== failing && !isPaused(sender))
          sender.maxInProgress = Math.min(2 * sender.maxInProgress, MAX_DELIVERIES_IN_PROGRESS_PER_SENDER);
        release();
      });
  }

  function next() {
    clearTimeout(timer);
    let pauseMs = Number.POSITIVE_INFINITY;
    let maxInProgress = MAX_DELIVERIES_IN_PROGRESS;
    const firstWaiting = isInBurst() ? STANDINGS.indexOf('stranger') : lanes.length;
    if (firstWaiting < lanes.length) pauseMs = BURST_PAUSE_MS;
    for (const lane of lanes.slice(0, firstWaiting)) {
      let isWaiting = false;
      for (const sender of [...lane.senders]) {
        if (isPaused(sender)) {
          pauseMs = Math.min(pauseMs, sender.pausedUntil - performance.now());
          continue;
        }
        if (mayBegin(lane, sender, maxInProgress)) {
          // Begins as many deliveries of this sender as allowed, because the crypto worker stores those of one person in one record.
          while (sender.deliveries.length && mayBegin(lane, sender, maxInProgress)) begin(lane, sender);
          queue(sender);
        }
        if (sender.deliveries.length) isWaiting = true;
        if (lane.inProgress >= maxInProgress) break;
      }
      // While deliveries in this lane have to wait, less important lanes may have only one in progress.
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

  /** Pauses a sender for as long as all their deliveries have taken together. */
  function pause(sender: Sender, ms: number) {
    sender.costMs += ms;
    sender.pausedUntil = performance.now() + sender.costMs;
    sender.maxInProgress = 1;
  }

  return {
    /**
     * Queues a delivery, calls `take` when it is its turn, and resolves when that is done. A duplicate is ignored while the first one
     * waits.
     */
    add(id: string, from: Did, take: () => Promise<void>): Promise<void> {
      const known = open.get(id);
      if (id && known?.isWaiting) return known.isTaken;
      noteArrival();
      const { session } = services;
      let settle = () => {};
      const isTaken = new Promise<void>((resolve) => {
        settle = resolve;
      });
      const did = normalizeDid(from);
      // The user may have signed out meanwhile.
      const takeIfSignedIn = async () => (services.session === session ? take() : undefined);
      const delivery = { id, from: did, number: count++, isWaiting: true, take: takeIfSignedIn, isTaken, settle };
      const isFailing = failingDeliveries.has(id);
      if (isFailing)
        failing.pausedUntil = Math.max(failing.pausedUntil, performance.now() + FAILING_DELIVERY_RETRY_STEP_MS);
      enqueue(isFailing ? failing : senderOf(did), delivery);
      return isTaken;
    },

    /**
     * For a signal about a message of somebody else, resolves once everything that the message's author had sent before is processed.
     * While the message is missing, it also waits for deliveries of the author that keep failing. Returns undefined for other signals.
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
        // Deliveries that keep failing are queued again with a new number, which says nothing about their order.
        return theirs.filter((one) => (failingDeliveries.has(one.id) ? isMissing() : !isOwn && one.number < number));
      }
      async function whenRead(deliveries: QueuedDelivery[]): Promise<void> {
        await Promise.all(deliveries.map(({ isTaken }) => isTaken));
        const left = earlier();
        if (left.length) await whenRead(left);
      }
      const deliveries = earlier();
      return isOwn && !deliveries.length ? undefined : { author, isRead: whenRead(deliveries) };
    },

    /**
     * Notes how long the crypto worker was busy with a delivery of this sender, who pauses if it was too long. For friends each delivery
     * counts alone, because on a busy device many harmless ones take long.
     */
    charge(from: Did, tookMs: number): void {
      if (tookMs <= SLOW_DECRYPTION_MS) return;
      const sender = senderOf(normalizeDid(from));
      if (!rankOf(store.get(), sender.did)) sender.costMs = 0;
      pause(sender, tookMs);
    },
    /** Whether the delivery waits or is being processed. */
    isOpen: (id: string): boolean => open.has(id),
    isFailing: failingDeliveries.has,
    /** Marks a delivery that failed although others could be stored. It is retried later, alone. */
    setAside(id: string): void {
      failingDeliveries.add(id);
      pause(failing, FAILING_DELIVERY_RETRY_STEP_MS);
    },
    /** Unmarks a failing delivery, because it was processed after all. */
    worked(id: string): void {
      if (!failingDeliveries.delete(id)) return;
      failing.costMs = 0;
      failing.pausedUntil = 0;
    },

    /** Notes when the page closes normally, so that no delivery is blamed for a freeze. Returns the undo. */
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
