/**
 * Decides which push is sent next. Users name the push services themselves, and some may never answer. So only some of the pushes that are
 * sent at the same time may be for one person, or for services that have not answered yet. Pushes about calls are sent before those about
 * messages, and those from friends before those from strangers.
 */
import type { Did } from '../src/foundation/records';
import { memoryLimits } from './memoryLimits';
import { createTally } from './rates';

/** Pushes with a higher rank are sent first, and discarded last. */
const PUSH_RANKS = { call: 2, friend: 1, other: 0 } as const;

type Job = {
  did: Did;
  /** The network of the sender who wakes this person. */
  source: string;
  host: string;
  rank: keyof typeof PUSH_RANKS;
  /** Sends the push. Returns false if the push service does not accept this push now. Rejects if it accepts none, or does not answer. */
  run(patienceMs: number): Promise<boolean>;
  end(outcome: Outcome): void;
};
/** `refused`: the service may accept pushes to other people. `away`: it accepts none. `dropped`: too many pushes wait for this person. */
export type Outcome = 'taken' | 'refused' | 'away' | 'dropped';
type PersonQueue = { running: Set<Job>; waiting: Job[] };
type Host = {
  isKnown: boolean;
  /** As long as a service has not answered, only one push is on its way there. */
  isAsked: boolean;
  waiting: Job[];
  /** When the service last accepted a push; -1 if it never has. */
  tookAt: number;
  /** The people whose pushes the service has refused since it last accepted one. */
  refused: Set<Did>;
  /** How often the service has failed in a row, and until when it gets no pushes because of that. */
  silences: number;
  restsUntil: number;
};

const MAX_PARALLEL_PUSHES = 200;
const MAX_PARALLEL_PUSHES_PER_PERSON = 10;
/**
 * How many pushes that senders in one network cause may be on their way at the same time. Accounts cost nothing, and a push service may be
 * slow.
 */
const MAX_PARALLEL_PUSHES_PER_NETWORK = 60;
/** How many pushes may be on their way to services that have not answered yet. */
const MAX_PARALLEL_PUSHES_TO_NEW_PUSH_SERVICES = 20;
const PUSH_TIMEOUT_MS = 15_000;
const NEW_PUSH_SERVICE_TIMEOUT_MS = 5_000;
const FIRST_PAUSE_AFTER_PUSH_SERVICE_FAILURE_MS = 2_000;
const MAX_PAUSE_AFTER_PUSH_SERVICE_FAILURE_MS = 600_000;
/** A push service that has worked before gets no pushes for at most 15 seconds after a failure, because it may work again at any moment. */
const MAX_PAUSE_IF_PUSH_SERVICE_WORKED_BEFORE_MS = 15_000;
/**
 * A push service that refuses pushes to three people in a row probably refuses everybody, so it gets no pushes for a while. If it refuses
 * only one person, that person may have been woken too often.
 */
const PUSH_REFUSALS_UNTIL_PAUSE = 3;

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
    // Removes and adds the entry, so that the push service that was used longest ago is forgotten first.
    hosts.delete(host);
    if (hosts.size >= memoryLimits.pushHosts.mostOfAll) hosts.delete(hosts.keys().next().value!);
    hosts.set(host, found);
    return found;
  }

  const insert = (jobs: Job[], job: Job) => {
    const before = jobs.findLastIndex(({ rank }) => PUSH_RANKS[rank] >= PUSH_RANKS[job.rank]);
    jobs.splice(before + 1, 0, job);
  };

  /** Starts the next pushes for a person, as many as may be on their way at once. */
  function startNextOf(line: PersonQueue) {
    while (line.running.size < MAX_PARALLEL_PUSHES_PER_PERSON && line.waiting.length) {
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
    // Goes on in the next round of the event loop, because a long queue for a failing service would cause a deep recursion.
    if (line.waiting.length) setImmediate(() => advance(line));
  }

  function advance(line: PersonQueue) {
    startNextOf(line);
    start();
  }

  function start() {
    while (running < MAX_PARALLEL_PUSHES - MAX_PARALLEL_PUSHES_TO_NEW_PUSH_SERVICES) {
      const next = ready.findIndex(({ source }) => !runningFrom.over(source, 1, () => MAX_PARALLEL_PUSHES_PER_NETWORK));
      const [job] = next < 0 ? [] : ready.splice(next, 1);
      if (!job) break;
      if (!hostOf(job).isKnown) {
        // The push service has stopped answering since this push was ready to be sent.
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
    while (runningUnsure < MAX_PARALLEL_PUSHES_TO_NEW_PUSH_SERVICES && hostsToTry.length) {
      const host = hostsToTry.shift()!;
      const job = host.waiting.shift();
      if (!job) continue;
      runningUnsure++;
      host.isAsked = true;
      void ask(job, NEW_PUSH_SERVICE_TIMEOUT_MS).then(() => {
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
      if (isTaken || host.refused.add(job.did).size < PUSH_REFUSALS_UNTIL_PAUSE) host.isKnown = true;
      else pauseHost(host, askedAt);
    } catch (error) {
      report('push failed', error);
      pauseHost(host, askedAt);
    }
    if (isTaken) finish(job, 'taken');
    else finish(job, host.restsUntil > now() ? 'away' : 'refused');
  }

  function pauseHost(host: Host, askedAt: number) {
    // The service has accepted other pushes meanwhile, or the same outage was already noted.
    if (host.tookAt >= askedAt || host.restsUntil > now()) return;
    const longest =
      host.tookAt < 0 ? MAX_PAUSE_AFTER_PUSH_SERVICE_FAILURE_MS : MAX_PAUSE_IF_PUSH_SERVICE_WORKED_BEFORE_MS;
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
     * How many pushes the service can be given now: none during the pause after a failure, and one while nobody knows whether the service
     * works.
     */
    roomAt(name: string): number {
      const host = hosts.get(name);
      if (host?.isKnown) return MAX_PARALLEL_PUSHES;
      return host && (host.restsUntil > now() || host.isAsked || host.waiting.length) ? 0 : 1;
    },
  };
}
export type PushQueue = ReturnType<typeof createPushQueue>;
