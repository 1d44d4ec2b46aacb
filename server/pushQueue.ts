/**
 * Who posts next. Where pushes go is named by whoever subscribes, and nothing says that somebody answers there: each person has a share
 * of the places, calls go first and friends before strangers, and all hosts that have not answered yet have a few places together.
 */
import type { Did } from '../src/foundation/records';
import { memoryLimits } from './memoryLimits';
import { createTally } from './rates';

/** Who goes first, and who is the last to give way. */
const RANKS = { call: 2, friend: 1, other: 0 } as const;

type Job = {
  did: Did;
  /** Where the one is who wakes them. */
  source: string;
  host: string;
  rank: keyof typeof RANKS;
  /** False when the service does not take this one now. Rejects when it takes none, or gives no answer. */
  run(patienceMs: number): Promise<boolean>;
  end(outcome: Outcome): void;
};
/** `refused`: others at this host may be taken. `away`: none is. `dropped`: there are too many for this person. */
export type Outcome = 'taken' | 'refused' | 'away' | 'dropped';
type Line = { running: Set<Job>; waiting: Job[] };
type Host = {
  isKnown: boolean;
  /** Before there was an answer only one push is on its way. */
  isAsked: boolean;
  waiting: Job[];
  /** When it last took one. */
  tookAt: number;
  /** Since then, each of them another person's. */
  refused: Set<Did>;
  /** One after another, and until when it is left alone for that. */
  silences: number;
  restsUntil: number;
};

const MOST_AT_ONCE = 200;
const MOST_OF_ONE = 10;
/** Accounts cost nothing, and a host may take its time for each answer. */
const MOST_OF_SOURCE = 60;
/** So many may be under way to hosts that have not answered yet. */
const MOST_UNSURE = 20;
const PATIENCE_MS = 15_000;
const UNSURE_PATIENCE_MS = 5_000;
const FIRST_REST_MS = 2_000;
const LONGEST_REST_MS = 600_000;
/** A host that has taken some before rests no longer than this: it may be back at any moment. */
const LONGEST_OUTAGE_MS = 15_000;
/** Whoever refuses so many people one after another refuses everybody. A single one may have been woken too often. */
const REFUSES_ALL = 3;

type Deps = { now(): number; report(event: string, error: unknown): void };

export function createPushQueue({ now, report }: Deps) {
  const lines = new Map<Did, Line>();
  const hosts = new Map<string, Host>();
  const ready: Job[] = [];
  const unsure: Host[] = [];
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
    // The one that was used last is forgotten last.
    hosts.delete(host);
    if (hosts.size >= memoryLimits.pushHosts.mostOfAll) hosts.delete(hosts.keys().next().value!);
    hosts.set(host, found);
    return found;
  }

  const insert = (jobs: Job[], job: Job) => {
    const before = jobs.findLastIndex(({ rank }) => RANKS[rank] >= RANKS[job.rank]);
    jobs.splice(before + 1, 0, job);
  };

  /** The next ones of a person, as many as they may have at once. */
  function admit(line: Line) {
    while (line.running.size < MOST_OF_ONE && line.waiting.length) {
      const job = line.waiting.shift()!;
      line.running.add(job);
      waiting--;
      place(job);
    }
  }

  function place(job: Job) {
    const host = hostOf(job);
    if (host.restsUntil > now()) return leave(job, 'away');
    if (host.isKnown) return insert(ready, job);
    insert(host.waiting, job);
    if (host.isAsked || host.waiting.length > 1) return;
    unsure[job.rank === 'call' || host.tookAt >= 0 ? 'unshift' : 'push'](host);
  }

  function end(job: Job, outcome: Outcome) {
    try {
      job.end(outcome);
    } catch (error) {
      report('push failed', error);
    }
  }

  function leave(job: Job, outcome: Outcome) {
    const line = lines.get(job.did)!;
    line.running.delete(job);
    if (!line.running.size && !line.waiting.length) lines.delete(job.did);
    end(job, outcome);
    // Not at once: a long line to a silent host would take as many levels.
    if (line.waiting.length) setImmediate(() => advance(line));
  }

  function advance(line: Line) {
    admit(line);
    start();
  }

  function start() {
    while (running < MOST_AT_ONCE - MOST_UNSURE) {
      const next = ready.findIndex(({ source }) => !runningFrom.over(source, 1, () => MOST_OF_SOURCE));
      const [job] = next < 0 ? [] : ready.splice(next, 1);
      if (!job) break;
      if (!hostOf(job).isKnown) {
        // It has fallen silent since.
        place(job);
        continue;
      }
      running++;
      runningFrom.add(job.source, 1);
      void ask(job, PATIENCE_MS).then(() => {
        running--;
        runningFrom.add(job.source, -1);
        start();
      });
    }
    while (runningUnsure < MOST_UNSURE && unsure.length) {
      const host = unsure.shift()!;
      const job = host.waiting.shift();
      if (!job) continue;
      runningUnsure++;
      host.isAsked = true;
      void ask(job, UNSURE_PATIENCE_MS).then(() => {
        runningUnsure--;
        host.isAsked = false;
        const rest = host.isKnown || host.restsUntil > now() ? host.waiting.splice(0) : [];
        for (const one of rest) place(one);
        if (host.waiting.length) unsure.push(host);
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
      if (isTaken || host.refused.add(job.did).size < REFUSES_ALL) host.isKnown = true;
      else leaveAlone(host, askedAt);
    } catch (error) {
      report('push failed', error);
      leaveAlone(host, askedAt);
    }
    if (isTaken) leave(job, 'taken');
    else leave(job, host.restsUntil > now() ? 'away' : 'refused');
  }

  function leaveAlone(host: Host, askedAt: number) {
    // It has taken others meanwhile, or the same outage was noted already.
    if (host.tookAt >= askedAt || host.restsUntil > now()) return;
    const longest = host.tookAt < 0 ? LONGEST_REST_MS : LONGEST_OUTAGE_MS;
    host.restsUntil = now() + Math.min(longest, FIRST_REST_MS * 2 ** host.silences++);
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
    /** How many pushes it can be given now: none while it is left alone, and one when nobody knows whether it takes any. */
    roomAt(name: string): number {
      const host = hosts.get(name);
      if (host?.isKnown) return MOST_AT_ONCE;
      return host && (host.restsUntil > now() || host.isAsked || host.waiting.length) ? 0 : 1;
    },
  };
}
export type PushQueue = ReturnType<typeof createPushQueue>;
