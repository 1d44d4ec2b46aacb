/**
 * Decides which push notification is sent next. Users name the push services themselves, and some of these may never answer. So only some
 * of the pushes that are sent at the same time may be for one person, or go to push services that have not answered yet. Pushes about calls
 * are sent first, then those about messages from friends, then all others.
 */
import type { Did } from '../src/foundation/records';
import { memoryLimits } from './memoryLimits';
import { createTally } from './rates';

/**
 * The order in which push notifications are sent: those with a higher number first. If too many are waiting, those with the lowest number
 * are discarded.
 */
const PUSH_PRIORITIES = { call: 2, friend: 1, other: 0 } as const;

type Job = {
  did: Did;
  /** The network of the person whose message or call causes this push notification. */
  source: string;
  host: string;
  rank: keyof typeof PUSH_PRIORITIES;
  /**
   * Sends the push notification. Returns false if the push service does not accept this push now, but may accept others. Rejects if the
   * service has an error or does not answer.
   */
  run(patienceMs: number): Promise<boolean>;
  end(outcome: Outcome): void;
};
/**
 * What became of a push notification. `taken`: the push service has accepted it, or will never accept it, for example because the
 * subscription has ended. `refused`: the service did not accept it now, but it may accept pushes to other people. `away`: the push service
 * accepts no pushes at all. `dropped`: the push was discarded, because too many are waiting for this person.
 */
export type Outcome = 'taken' | 'refused' | 'away' | 'dropped';
type PersonQueue = { running: Set<Job>; waiting: Job[] };
type Host = {
  isKnown: boolean;
  /**
   * True while the gateway tries with a single push notification whether this service works. Until it has answered, no other push is sent
   * there.
   */
  isAsked: boolean;
  waiting: Job[];
  /** When the push service last accepted a push notification; -1 if it has not accepted any yet. */
  tookAt: number;
  /** The people to whom the push service has refused push notifications since it last accepted one. */
  refused: Set<Did>;
  /** `silences`: how often in a row the push service has failed. `restsUntil`: no push notifications are sent there until this time. */
  silences: number;
  restsUntil: number;
};

const MAX_PARALLEL_PUSHES = 200;
const MAX_PARALLEL_PUSHES_PER_RECIPIENT = 10;
/**
 * How many push notifications may be sent at the same time because of messages and calls from one network. Accounts cost nothing, so
 * without this limit, one attacker with a slow push service could delay the pushes of everybody else.
 */
const MAX_PARALLEL_PUSHES_PER_SENDER_NETWORK = 60;
/**
 * How many push notifications may be sent at the same time to push services that have never worked, or have failed since they last worked.
 */
const MAX_PARALLEL_PUSHES_TO_POSSIBLY_DOWN_SERVICES = 20;
const PUSH_TIMEOUT_MS = 15_000;
const POSSIBLY_DOWN_PUSH_SERVICE_TIMEOUT_MS = 5_000;
/** After a failure, a push service gets no push notifications for this long. The pause doubles with each further failure. */
const FIRST_PAUSE_AFTER_PUSH_SERVICE_FAILURE_MS = 2_000;
const MAX_RETRY_DELAY_IF_PUSH_SERVICE_NEVER_WORKED_MS = 600_000;
/**
 * The longest pause after failures of a push service that has worked before. It is short, because the service may work again at any moment.
 */
const MAX_RETRY_DELAY_IF_PUSH_SERVICE_WORKED_BEFORE_MS = 15_000;
/**
 * A push service that refuses push notifications to so many people in a row probably refuses everybody, so it gets no pushes for a while.
 * If it refuses only one person, that person may have got too many.
 */
const PAUSE_PUSH_SERVICE_AFTER_CONSECUTIVE_REFUSED_RECIPIENTS = 3;

type Deps = { now(): number; report(event: string, error: unknown): void };

export function createPushQueue({ now, report }: Deps) {
  const lines = new Map<Did, PersonQueue>();
  const hosts = new Map<string, Host>();
  const ready: Job[] = [];
  const hostsToTry: Host[] = [];
  let running = 0;
  const runningFrom = createTally();
  let runningUnsure = 0;
  let waiting = 0;

  function hostOf({ host }: Job): Host {
    const fresh = {
      isKnown: false,
      isAsked: false,
      waiting: [],
      tookAt: -1,
      refused: new Set<Did>(),
      silences: 0,
      restsUntil: 0,
    };
    const found = hosts.get(host) ?? fresh;
    // Moves the entry to the end of the map. So when the map is full, the push service that was used longest ago is forgotten first.
    hosts.delete(host);
    if (hosts.size >= memoryLimits.pushHosts.mostOfAll) hosts.delete(hosts.keys().next().value!);
    hosts.set(host, found);
    return found;
  }

  const insert = (jobs: Job[], job: Job) => {
    const before = jobs.findLastIndex(({ rank }) => PUSH_PRIORITIES[rank] >= PUSH_PRIORITIES[job.rank]);
    jobs.splice(before + 1, 0, job);
  };

  /** Starts the next waiting push notifications for this person, until as many are being sent as allowed. */
  function startNextOf(line: PersonQueue) {
    while (line.running.size < MAX_PARALLEL_PUSHES_PER_RECIPIENT && line.waiting.length) {
      const job = line.waiting.shift()!;
      line.running.add(job);
      waiting--;
      place(job);
    }
  }

  function place(job: Job) {
    const host = hostOf(job);
    if (host.restsUntil > now()) return finish(job, 'away');
    if (host.isKnown) return insert(ready, job);
    insert(host.waiting, job);
    if (host.isAsked || host.waiting.length > 1) return;
    hostsToTry[job.rank === 'call' || host.tookAt >= 0 ? 'unshift' : 'push'](host);
  }

  function end(job: Job, outcome: Outcome) {
    try {
      job.end(outcome);
    } catch (error) {
      report('push failed', error);
    }
  }

  function finish(job: Job, outcome: Outcome) {
    const line = lines.get(job.did)!;
    line.running.delete(job);
    if (!line.running.size && !line.waiting.length) lines.delete(job.did);
    end(job, outcome);
    // The next push notification to this person begins in a later round of the event loop. If a push service fails, all of its waiting
    // pushes end together. Without the delay, this function would then call itself thousands of times.
    if (line.waiting.length) setImmediate(() => advance(line));
  }

  function advance(line: PersonQueue) {
    startNextOf(line);
    start();
  }

  function start() {
    while (running < MAX_PARALLEL_PUSHES - MAX_PARALLEL_PUSHES_TO_POSSIBLY_DOWN_SERVICES) {
      const next = ready.findIndex(
        ({ source }) => !runningFrom.over(source, 1, () => MAX_PARALLEL_PUSHES_PER_SENDER_NETWORK),
      );
      const [job] = next < 0 ? [] : ready.splice(next, 1);
      if (!job) break;
      if (!hostOf(job).isKnown) {
        // This push notification was ready to be sent, but its push service has failed since. So it is given up, or waits until the service
        // works again.
        place(job);
        continue;
      }
      running++;
      runningFrom.add(job.source, 1);
      void ask(job, PUSH_TIMEOUT_MS).then(() => {
        running--;
        runningFrom.add(job.source, -1);
        start();
      });
    }
    while (runningUnsure < MAX_PARALLEL_PUSHES_TO_POSSIBLY_DOWN_SERVICES && hostsToTry.length) {
      const host = hostsToTry.shift()!;
      const job = host.waiting.shift();
      if (!job) continue;
      runningUnsure++;
      host.isAsked = true;
      void ask(job, POSSIBLY_DOWN_PUSH_SERVICE_TIMEOUT_MS).then(() => {
        runningUnsure--;
        host.isAsked = false;
        const rest = host.isKnown || host.restsUntil > now() ? host.waiting.splice(0) : [];
        for (const one of rest) place(one);
        if (host.waiting.length) hostsToTry.push(host);
        start();
      });
    }
  }

  async function ask(job: Job, patienceMs: number) {
    const host = hostOf(job);
    const askedAt = now();
    let isTaken = false;
    try {
      isTaken = await job.run(patienceMs);
      if (isTaken) {
        host.tookAt = now();
        host.refused.clear();
        host.silences = 0;
        host.restsUntil = 0;
      }
      if (isTaken || host.refused.add(job.did).size < PAUSE_PUSH_SERVICE_AFTER_CONSECUTIVE_REFUSED_RECIPIENTS)
        host.isKnown = true;
      else pauseHost(host, askedAt);
    } catch (error) {
      report('push failed', error);
      pauseHost(host, askedAt);
    }
    if (isTaken) finish(job, 'taken');
    else finish(job, host.restsUntil > now() ? 'away' : 'refused');
  }

  function pauseHost(host: Host, askedAt: number) {
    // The push service is not paused if it has accepted another push notification since this one was sent. Nor is it paused a second time
    // because of the same outage.
    if (host.tookAt >= askedAt || host.restsUntil > now()) return;
    const longest =
      host.tookAt < 0
        ? MAX_RETRY_DELAY_IF_PUSH_SERVICE_NEVER_WORKED_MS
        : MAX_RETRY_DELAY_IF_PUSH_SERVICE_WORKED_BEFORE_MS;
    host.restsUntil = now() + Math.min(longest, FIRST_PAUSE_AFTER_PUSH_SERVICE_FAILURE_MS * 2 ** host.silences++);
    host.isKnown = false;
  }

  function add(job: Job) {
    const line = lines.get(job.did) ?? { running: new Set(), waiting: [] };
    lines.set(job.did, line);
    const most = waiting < memoryLimits.pushes.mostOfAll ? memoryLimits.pushes.most : memoryLimits.pushes.most / 10;
    insert(line.waiting, job);
    waiting++;
    if (line.waiting.length > most) {
      waiting--;
      end(line.waiting.pop()!, 'dropped');
    }
    advance(line);
  }

  return {
    add,
    /**
     * How many push notifications may be sent to this push service now: none during the pause after a failure, and only one while the
     * gateway does not know whether the service works.
     */
    roomAt(name: string): number {
      const host = hosts.get(name);
      if (host?.isKnown) return MAX_PARALLEL_PUSHES;
      return host && (host.restsUntil > now() || host.isAsked || host.waiting.length) ? 0 : 1;
    },
  };
}
export type PushQueue = ReturnType<typeof createPushQueue>;
