/**
 * Decides which tab leads. Only the leading tab changes sessions and holds the connection to the gateway. An exclusive
 * lock of the browser shows when the leading tab is gone, and a number in the database, one higher for each new leader,
 * decides who leads. Each tab runs one loop: wait for the lock, store the next number, lead until the lead is given up
 * or taken, follow, and wait again.
 */
import { type Clock, wait } from './clock';
import type { Term } from './stateStore';

const LEADING_TAB_LOCK = 'halvex-crypto-leader-v1';
/**
 * If the browser does not say within this time whether another tab holds the leading tab's lock, this tab leads without
 * the lock.
 */
const LEAD_WITHOUT_LOCK_IF_BROWSER_SILENT_FOR_MS = 1_200;
const BECOME_LEADING_TAB_RETRY_DELAY_MS = 1_000;

export type Locks = Pick<LockManager, 'request'>;

type Deps = {
  /** The browser's locks. Null if it has none: then each new worker takes the lead immediately, and the latest one keeps it. */
  locks: Locks | null;
  clock: Clock;
  /** Stores in the database that this tab leads now, with a number above `atLeast` and above those of all former leading tabs. */
  claim(atLeast: number): Promise<Term>;
  /** Tells the other tabs that this one leads. */
  announce(epoch: number): void;
  /** Called after each decision about which tab leads, even if nothing changed. */
  onDecided(leads: boolean): void;
};

export function createLeadership({ locks, clock, claim, announce, onDecided }: Deps) {
  let term: Term | null = null;
  let ownEpoch = 0;
  /** The highest number of a leading tab that this tab knows. Each new leading tab gets a higher one. */
  let highestSeen = 0;
  /** A counter that `leave` increases. Attempts to take the lead that began with a lower number then have no effect. */
  let generation = 0;
  let takesPart = false;
  let looping = false;
  /** True while the browser has not said whether another tab holds the leading tab's lock. */
  let unanswered = false;
  let wantsToSteal = false;
  let stopWaiting = new AbortController();
  let release: (() => void) | null = null;
  /** Functions to call when it is decided whether this tab leads. */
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

  async function lead(ownGeneration = generation): Promise<void> {
    const claimed = await claim(highestSeen);
    // While this tab was storing its leader number, another tab may have stored a higher one, or `leave` was called. Then this tab does not
    // lead.
    if (ownGeneration !== generation || claimed.epoch < highestSeen) return;
    ownEpoch = highestSeen = claimed.epoch;
    decide(claimed);
    announce(claimed.epoch);
  }

  const follow = () => {
    if (!term) decide(null);
  };
  const leadWithoutLock = (ownGeneration: number): Promise<void> => lead(ownGeneration).then(follow);

  /** Makes this tab the leading one without a lock. Tries again if that could not be stored, for example on a full disk. */
  async function leadAtOnce(ownGeneration: number): Promise<void> {
    try {
      await leadWithoutLock(ownGeneration);
    } catch {
      follow();
      const seen = highestSeen;
      clock.after(BECOME_LEADING_TAB_RETRY_DELAY_MS, () => {
        if (ownGeneration === generation && !term && highestSeen === seen) void leadAtOnce(ownGeneration);
      });
    }
  }

  /**
   * Requests the leading tab's lock, and holds it until it is lost or released. Returns whether this tab was the leading tab while it had the
   * lock.
   */
  async function holdLock(ownGeneration: number, how: LockOptions): Promise<boolean> {
    const stopTimer = how.signal
      ? () => {}
      : clock.after(LEAD_WITHOUT_LOCK_IF_BROWSER_SILENT_FOR_MS, () => {
          unanswered = true;
          leadWithoutLock(ownGeneration).catch(follow);
        });
    const answered = () => {
      stopTimer();
      unanswered = false;
    };
    let led = false;
    try {
      await locks!.request(LEADING_TAB_LOCK, how, async (lock) => {
        answered();
        if (!lock || ownGeneration !== generation) return;
        const given = new Promise<void>((resolve) => {
          release = resolve;
        });
        if (!term) await lead(ownGeneration);
        led = term !== null;
        if (led) await given;
      });
    } catch {
      // This tab does not get or keep the lead: another tab has taken the lock, the request for the lock was cancelled, or the leader
      // number could not be stored.
    }
    answered();
    release?.();
    release = null;
    return led;
  }

  async function loop(ownGeneration: number): Promise<void> {
    let how: LockOptions = { ifAvailable: true };
    while (ownGeneration === generation) {
      const led = await holdLock(ownGeneration, how);
      if (ownGeneration !== generation) return;
      if (!wantsToSteal || how.steal) {
        // This tab may lead without the lock, because the browser was slow to answer. It continues to lead if another tab has the lock:
        // only the tab that took the lead last can write to the database.
        if (term ? led : asking.length) decide(null);
        if (!led && !how.ifAvailable) await wait(clock, BECOME_LEADING_TAB_RETRY_DELAY_MS);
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
    /** Identifies the period in which this tab is leading now; null while another tab leads. */
    term: (): Term | null => term,

    async acquireLeadershipAtInit(nativeShell: boolean): Promise<boolean> {
      takesPart = true;
      const decided = decision();
      looping = Boolean(locks) && !nativeShell;
      if (looping) void loop(generation);
      else await leadAtOnce(generation);
      return decided;
    },

    /** Takes the lead from the tab that leads now. Returns whether this tab leads afterwards. */
    stealLeaderLock(): Promise<boolean> {
      if (term || !takesPart) return Promise.resolve(term !== null);
      const decided = decision();
      if (!looping || unanswered) {
        leadWithoutLock(generation).catch(follow);
      } else {
        wantsToSteal = true;
        stopWaiting.abort();
      }
      return decided;
    },

    releaseLeaderLock: (): void => release?.(),

    /** Called when another tab says that it leads. */
    heardClaim(epoch: number): void {
      if (epoch < ownEpoch) return;
      highestSeen = Math.max(highestSeen, epoch);
      standDown();
    },

    /** Called when the database shows that another tab leads. */
    standDown,

    /**
     * Call this when this tab's crypto worker has no account or is about to end. After that, this tab only becomes the leading tab again if
     * `acquireLeadershipAtInit` is called again.
     */
    leave(): void {
      generation++;
      takesPart = false;
      decide(null);
      stopWaiting.abort();
      release?.();
    },
  };
}
