/**
 * One tab leads: it alone changes sessions and holds the gateway's socket. An exclusive named lock tells when a leader
 * is gone; a number in the database, one higher for each leader, decides who it is. There is one loop: ask for the
 * lock, claim the next number, hold both until they are given up or taken, follow, ask again.
 */
import { type Clock, wait } from './clock';
import type { Term } from './stateStore';

const LEADER_LOCK = 'halvex-crypto-leader-v1';
/** How long the platform may take to say whether the lock is free; after that this tab leads without it. */
const LOCK_ANSWER_MS = 1_200;
const RETRY_MS = 1_000;

export type Locks = Pick<LockManager, 'request'>;

type Deps = {
  /** Null where the platform has none: then every worker leads at once, and whoever claimed last stays the leader. */
  locks: Locks | null;
  clock: Clock;
  /** Stores the next number, which is higher than `atLeast`. */
  claim(atLeast: number): Promise<Term>;
  /** Tells the other tabs. */
  announce(epoch: number): void;
  /** Called at every decision, also when the answer stays the same. */
  onDecided(leads: boolean): void;
};

export function createLeadership({ locks, clock, claim, announce, onDecided }: Deps) {
  let term: Term | null = null;
  let ownEpoch = 0;
  /** The highest number among the own claims and those heard. */
  let highestSeen = 0;
  /** Counts the times this worker took part; what an earlier time left behind must not lead. */
  let part = 0;
  let takesPart = false;
  let looping = false;
  /** The platform owes an answer about the lock. */
  let unanswered = false;
  let wantsToSteal = false;
  let stopWaiting = new AbortController();
  let release: (() => void) | null = null;
  /** Those who asked whether this tab leads and have no answer yet. */
  let asking: ((leads: boolean) => void)[] = [];

  function decide(next: Term | null): void {
    term = next;
    wantsToSteal = false;
    onDecided(next !== null);
    const answered = asking;
    asking = [];
    for (const answer of answered) answer(next !== null);
  }
  const decision = () => new Promise<boolean>((resolve) => asking.push(resolve));

  async function lead(mine = part): Promise<void> {
    const claimed = await claim(highestSeen);
    // While the number was being stored another tab may have taken the next one, or this worker have left.
    if (mine !== part || claimed.epoch < highestSeen) return;
    ownEpoch = highestSeen = claimed.epoch;
    decide(claimed);
    announce(claimed.epoch);
  }

  const follow = () => {
    if (!term) decide(null);
  };
  const leadWithoutLock = (mine: number): Promise<void> => lead(mine).then(follow);

  /** Where no lock is asked for again and again. The disk may have had no room for the claim. */
  async function leadAtOnce(mine: number): Promise<void> {
    try {
      await leadWithoutLock(mine);
    } catch {
      follow();
      const seen = highestSeen;
      clock.after(RETRY_MS, () => {
        if (mine === part && !term && highestSeen === seen) void leadAtOnce(mine);
      });
    }
  }

  /** One request for the lock, until the lock is gone again. Answers whether this tab led with it. */
  async function holdLock(mine: number, how: LockOptions): Promise<boolean> {
    const stopTimer = how.signal
      ? () => {}
      : clock.after(LOCK_ANSWER_MS, () => {
          unanswered = true;
          leadWithoutLock(mine).catch(follow);
        });
    const answered = () => {
      stopTimer();
      unanswered = false;
    };
    let led = false;
    try {
      await locks!.request(LEADER_LOCK, how, async (lock) => {
        answered();
        if (!lock || mine !== part) return;
        const given = new Promise<void>((resolve) => {
          release = resolve;
        });
        if (!term) await lead(mine);
        led = term !== null;
        if (led) await given;
      });
    } catch {
      // Stolen, no longer wanted, or the claim could not be stored.
    }
    answered();
    release?.();
    release = null;
    return led;
  }

  async function loop(mine: number): Promise<void> {
    let how: LockOptions = { ifAvailable: true };
    while (mine === part) {
      const led = await holdLock(mine, how);
      if (mine !== part) return;
      if (!wantsToSteal || how.steal) {
        // Who leads without the lock, because the platform was slow to answer, goes on when it turns out to be taken.
        if (term ? led : asking.length) decide(null);
        if (!led && !how.ifAvailable) await wait(clock, RETRY_MS);
      }
      stopWaiting = new AbortController();
      how = wantsToSteal ? { steal: true } : { signal: stopWaiting.signal };
    }
  }

  function standDown(): void {
    if (!term) return;
    decide(null);
    release?.();
  }

  return {
    /** Null while this tab follows. */
    term: (): Term | null => term,

    async acquireLeadershipAtInit(nativeShell: boolean): Promise<boolean> {
      takesPart = true;
      const decided = decision();
      looping = Boolean(locks) && !nativeShell;
      if (looping) void loop(part);
      else await leadAtOnce(part);
      return decided;
    },

    /** Takes the lead from whoever has it. */
    stealLeaderLock(): Promise<boolean> {
      if (term || !takesPart) return Promise.resolve(term !== null);
      const decided = decision();
      if (!looping || unanswered) {
        leadWithoutLock(part).catch(follow);
      } else {
        wantsToSteal = true;
        stopWaiting.abort();
      }
      return decided;
    },

    releaseLeaderLock: (): void => release?.(),

    /** Another tab says that it leads. */
    heardClaim(epoch: number): void {
      if (epoch < ownEpoch) return;
      highestSeen = Math.max(highestSeen, epoch);
      standDown();
    },

    /** The database says that another tab leads. */
    standDown,

    /** This worker has no identity or is about to end: others may lead, it never will. */
    leave(): void {
      part++;
      takesPart = false;
      decide(null);
      stopWaiting.abort();
      release?.();
    },
  };
}
