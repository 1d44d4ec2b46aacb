/**
 * Whose letters are served first when many have come: those of friends, then of others in the user's groups, of strangers, and of
 * whoever is blocked. People who stand alike take turns, and what each of them sent begins in its order. A letter can be made so that it
 * takes long to open, even before anything in it is proven: as long as somebody's have taken altogether, their next one waits. What keeps
 * failing comes last, and alone.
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
import { createHardLetters } from './hardLetters';

/** Enough that the crypto worker stores many in one step, and few enough that none waits for it until the page gives up. */
const MOST_IN_HAND = 200;
/** Of one person. Whoever is no friend begins with one, and has twice as many after each. */
const MOST_OF_ONE = 50;
/** A letter that takes longer waits for something else, and holds up nobody meanwhile. */
const SHORT_MS = 5_000;
/** Where each is taken by itself. Whatever makes a page stand still does so at once. */
const ALONE_MS = 300;
/** So much any letter may cost, also on an old phone. */
const CHEAP_MS = 20;
/** An attempt at what keeps failing counts for so much. Before the first one, whatever else the gateway has is there. */
const HARD_MS = 3_000;

/** When more than so many have come at once, those of strangers wait until no others do, or for so long: a friend's may come last. */
const MANY = 100;
const STREAM_PAUSE_MS = 200;
const LONGEST_STREAM_MS = 5_000;
/** Then the next stream begins. */
const QUIET_MS = 10_000;

type Control = ReturnType<typeof parsePeerControl>;
/** Whose message it speaks of, where that is not the reader's. */
function authorOf(control: Control, sender: Did): Did | undefined {
  if (control?.kind === 'react') return control.author;
  if (control?.kind === 'recall' || control?.kind === 'edit') return sender;
  return control?.kind === 'moments' && 'postAuthorDid' in control ? control.postAuthorDid : undefined;
}

type Letter = {
  /** By which the gateway knows it. */
  id: string;
  from: Did;
  /** In the order of arrival. */
  n: number;
  isWaiting: boolean;
  take(): Promise<void>;
  isTaken: Promise<void>;
  settle(): void;
};
type Writer = { did: Did; letters: Letter[]; inHand: number; most: number; dearMs: number; restsUntil: number };
type Lane = { writers: Set<Writer>; inHand: number };

type Deps = { store: Store; services: { session: Pick<Session, 'identity'> | null } };

export function createMailLanes({ store, services }: Deps) {
  const hardLetters = createHardLetters();
  const writers = new Map<Did, Writer>();
  /** Whoever sent them: what keeps failing. */
  const hard = newWriter('', 1);
  const lanes = [...STANDINGS, 'hard'].map((): Lane => ({ writers: new Set(), inHand: 0 }));
  const lastLane = lanes.at(-1)!;
  /** Waiting or in hand. */
  const open = new Map<string, Letter>();
  let count = 0;
  let stream = { since: Number.NEGATIVE_INFINITY, last: Number.NEGATIVE_INFINITY, letters: 0 };
  let timer: ReturnType<typeof setTimeout> | undefined;

  const isResting = ({ restsUntil }: Writer) => restsUntil > performance.now();

  function noteArrival() {
    const now = performance.now();
    if (now - stream.last > QUIET_MS) stream = { since: now, last: now, letters: 0 };
    stream.last = now;
    stream.letters++;
  }
  function isStreaming(): boolean {
    const now = performance.now();
    return stream.letters > MANY && now - stream.last < STREAM_PAUSE_MS && now - stream.since < LONGEST_STREAM_MS;
  }

  function newWriter(did: Did, most: number): Writer {
    return { did, letters: [], inHand: 0, most, dearMs: 0, restsUntil: 0 };
  }

  function writerOf(did: Did): Writer {
    const writer = writers.get(did) ?? newWriter(did, rankOf(store.get(), did) ? 1 : MOST_OF_ONE);
    writers.set(did, writer);
    return writer;
  }

  /** At the end of the lane in which they belong by now. */
  function queue(writer: Writer) {
    for (const lane of lanes) lane.writers.delete(writer);
    const lane = writer === hard ? lastLane : lanes[rankOf(store.get(), writer.did)]!;
    if (writer.letters.length) lane.writers.add(writer);
  }

  function mayBegin(lane: Lane, { inHand, most }: Writer, mostInLane: number): boolean {
    if (lane === lastLane || hardLetters.areNear()) return lanes.every((one) => !one.inHand);
    return lane.inHand < mostInLane && inHand < most && !lastLane.inHand;
  }

  function begin(lane: Lane, writer: Writer) {
    const letter = writer.letters.shift()!;
    letter.isWaiting = false;
    lane.inHand++;
    writer.inHand++;
    hardLetters.begin(letter.id);
    let isInHand = true;
    function letGo() {
      if (!isInHand) return;
      isInHand = false;
      lane.inHand--;
      writer.inHand--;
      hardLetters.end(letter.id);
      if (!writer.letters.length && !writer.inHand && !writer.dearMs) writers.delete(writer.did);
      next();
    }
    const tooLong = setTimeout(letGo, hardLetters.areNear() ? ALONE_MS : SHORT_MS);
    const report = (error: unknown) => console.warn('[MailLanes] a letter failed', error);
    void letter
      .take()
      .catch(report)
      .then(() => {
        clearTimeout(tooLong);
        if (open.get(letter.id) === letter) open.delete(letter.id);
        letter.settle();
        if (writer !== hard && !isResting(writer)) writer.most = Math.min(2 * writer.most, MOST_OF_ONE);
        letGo();
      });
  }

  function next() {
    clearTimeout(timer);
    let restMs = Number.POSITIVE_INFINITY;
    let most = MOST_IN_HAND;
    const waitsFrom = isStreaming() ? STANDINGS.indexOf('stranger') : lanes.length;
    if (waitsFrom < lanes.length) restMs = STREAM_PAUSE_MS;
    for (const lane of lanes.slice(0, waitsFrom)) {
      let isWaiting = false;
      for (const writer of [...lane.writers]) {
        if (isResting(writer)) {
          restMs = Math.min(restMs, writer.restsUntil - performance.now());
          continue;
        }
        if (mayBegin(lane, writer, most)) {
          // As many as they may have, since the crypto worker stores those of one person in one record.
          while (writer.letters.length && mayBegin(lane, writer, most)) begin(lane, writer);
          queue(writer);
        }
        if (writer.letters.length) isWaiting = true;
        if (lane.inHand >= most) break;
      }
      // Those who come later have one at a time meanwhile.
      if (isWaiting) most = 1;
    }
    if (restMs < Number.POSITIVE_INFINITY) timer = setTimeout(next, restMs);
  }

  function enqueue(writer: Writer, letter: Letter) {
    open.set(letter.id, letter);
    writer.letters.push(letter);
    if (writer.letters.length === 1) queue(writer);
    next();
  }

  /** Until their next one, as long as all have taken so far. */
  function rest(writer: Writer, ms: number) {
    writer.dearMs += ms;
    writer.restsUntil = performance.now() + writer.dearMs;
    writer.most = 1;
  }

  return {
    /** Calls `take` in its turn, and resolves when it is through. What comes again while it waits is taken once. */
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
      // The account may have left meanwhile.
      const takeHere = async () => (services.session === session ? take() : undefined);
      const letter = { id, from: did, n: count++, isWaiting: true, take: takeHere, isTaken, settle };
      const isHard = hardLetters.has(id);
      if (isHard) hard.restsUntil = Math.max(hard.restsUntil, performance.now() + HARD_MS);
      enqueue(isHard ? hard : writerOf(did), letter);
      return isTaken;
    },

    /**
     * For what speaks of a message that may still wait in a later lane: resolves once all that its author had sent before has been taken,
     * and what was set aside, as long as the message is not there. Undefined for everything else.
     */
    behindAuthor(control: Control, arrival: Arrival): { author: Did; isRead: Promise<unknown> } | undefined {
      const { delivery, senderDid } = arrival;
      const author = normalizeDid(authorOf(control, senderDid) ?? '');
      if (!author || sameDid(author, store.get().myIdentity?.did)) return undefined;
      const isOwn = sameDid(author, senderDid);
      const id = deliveryIdOf(delivery);
      const n = open.get(id)?.n ?? 0;
      const isMissing = () => control !== null && 'msgId' in control && !findTarget(control, arrival, store.get());
      function earlier() {
        const theirs = [...open.values()].filter((one) => one.from === author && one.id !== id);
        // What was set aside fails again and again, and comes back with a later number.
        return theirs.filter((one) => (hardLetters.has(one.id) ? isMissing() : !isOwn && one.n < n));
      }
      async function whenRead(letters: Letter[]): Promise<void> {
        await Promise.all(letters.map(({ isTaken }) => isTaken));
        const left = earlier();
        if (left.length) await whenRead(left);
      }
      const letters = earlier();
      return isOwn && !letters.length ? undefined : { author, isRead: whenRead(letters) };
    },

    /**
     * So long the crypto worker was busy with one of their letters. What is too much comes off what their next ones may cost. With a
     * friend each counts for itself: where a device has much else to do, many of a thousand good ones take long.
     */
    charge(from: Did, tookMs: number): void {
      if (tookMs <= CHEAP_MS) return;
      const writer = writerOf(normalizeDid(from));
      if (!rankOf(store.get(), writer.did)) writer.dearMs = 0;
      rest(writer, tookMs);
    },
    /** It waits for its turn, or is being taken. */
    isOpen: (id: string): boolean => open.has(id),
    isHard: hardLetters.has,
    /** It failed, though others could be stored. It is tried again, later and alone. */
    setAside(id: string): void {
      hardLetters.add(id);
      rest(hard, HARD_MS);
    },
    /** It could be taken after all. */
    worked(id: string): void {
      if (!hardLetters.delete(id)) return;
      hard.dearMs = 0;
      hard.restsUntil = 0;
    },

    /** Returns the undo. */
    start(): () => void {
      globalThis.addEventListener?.('pagehide', hardLetters.leave);
      return () => {
        globalThis.removeEventListener?.('pagehide', hardLetters.leave);
        hardLetters.leave();
      };
    },
  };
}

export type MailLanes = ReturnType<typeof createMailLanes>;

declare module '../../foundation/app' {
  interface Services {
    mailLanes: MailLanes;
  }
}
