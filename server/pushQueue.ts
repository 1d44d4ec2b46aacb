/**
 * Who posts next. Where pushes go is named by whoever subscribes, and nothing says that somebody answers there: each person has a share
 * of the places, calls go first and friends before strangers, and all hosts that have not answered yet have a few places together.
 */
import type { Did } from '../src/foundation/records';
import { createTally } from './rates';

/** Who goes first, and who is the last to give way. */
const RANKS = { call: 2, friend: 1, other: 0 } as const;

type Job = {
  did: Did;
  /** Where the one is who wakes them. */
  source: string;
  host: string;
  /** Names the phone and the conversation that it is about. */
  about: string;
  rank: keyof typeof RANKS;
  /** False when it shall come again later. Rejects with `ABORT_ERR` when nobody has answered for so long. */
  run(patienceMs: number): Promise<boolean>;
  /** The service has it, or never will. */
  end(isTaken: boolean): void;
  tries?: number;
};
type Late = { job: Job; dueAt: number };
/** `seen`: under way when their reader came. */
type Line = { running: Set<Job>; waiting: Job[]; seen?: Set<Job> };
type Host = {
  isKnown: boolean;
  /** Before there was an answer only one push is on its way. */
  isAsked: boolean;
  waiting: Job[];
  answeredAt: number;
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
const MOST_WAITING_OF_ONE = 200;
/** When more than that wait, each person has a tenth of the room. */
const MOST_WAITING = 20_000;
const MOST_HOSTS = 10_000;
const PATIENCE_MS = 15_000;
const UNSURE_PATIENCE_MS = 5_000;
const FIRST_REST_MS = 2_000;
const LONGEST_REST_MS = 600_000;
/** A host that has answered before rests no longer than this: it may be back at any moment. */
const LONGEST_OUTAGE_MS = 15_000;
/** From one try to the next. Calls ring on by themselves. */
const AGAIN_MS = [3_000, 15_000, 60_000, 300_000, 1_200_000];
/** Conversations of one person, and people. */
const MOST_LATE_OF_ONE = 20;
const MOST_LATE = 5_000;

type Deps = { now(): number; report(event: string, error: unknown): void };

export function createPushQueue({ now, report }: Deps) {
  const lines = new Map<Did, Line>();
  const hosts = new Map<string, Host>();
  const ready: Job[] = [];
  const unsure: Host[] = [];
  /** What waits for another try, by person and what it is about: of several about the same, the newest is enough. */
  const late = new Map<Did, Map<string, Late>>();
  let running = 0;
  const runningFrom = createTally();
  let runningUnsure = 0;
  let waiting = 0;

  function hostOf({ host }: Job): Host {
    const fresh = { isKnown: false, isAsked: false, waiting: [], answeredAt: -1, silences: 0, restsUntil: 0 };
    const found = hosts.get(host) ?? fresh;
    // The one that was used last is forgotten last.
    hosts.delete(host);
    if (hosts.size >= MOST_HOSTS) hosts.delete(hosts.keys().next().value!);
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
    if (host.restsUntil > now()) return leave(job, host.answeredAt < 0 ? 'failed' : 'later');
    if (host.isKnown) return insert(ready, job);
    insert(host.waiting, job);
    if (!host.isAsked && host.waiting.length === 1) unsure[job.rank === 'call' ? 'unshift' : 'push'](host);
  }

  function end(job: Job, isTaken = false) {
    try {
      job.end(isTaken);
    } catch (error) {
      report('push failed', error);
    }
  }

  /** A newer one has come that is about the same. */
  function replaceLate({ did, about }: Job) {
    const theirs = late.get(did);
    const former = theirs?.get(about);
    if (!former) return;
    theirs!.delete(about);
    if (!theirs!.size) late.delete(did);
    end(former.job);
  }

  function postpone(job: Job) {
    const { did, about, rank, tries = 0 } = job;
    const pauseMs = AGAIN_MS[tries];
    const theirs = late.get(did) ?? new Map<string, Late>();
    if (pauseMs === undefined || (!theirs.size && late.size >= MOST_LATE)) return end(job);
    if (theirs.size >= MOST_LATE_OF_ONE) {
      const other = [...theirs.values()].find(({ job: { rank: theirRank } }) => RANKS[theirRank] < RANKS[rank]);
      if (!other) return end(job);
      theirs.delete(other.job.about);
      end(other.job);
    }
    late.set(did, theirs.set(about, { job: { ...job, tries: tries + 1 }, dueAt: now() + pauseMs }));
  }

  function leave(job: Job, outcome: 'taken' | 'failed' | 'later') {
    const line = lines.get(job.did)!;
    line.running.delete(job);
    if (!line.running.size && !line.waiting.length) lines.delete(job.did);
    if (job.rank !== 'call') replaceLate(job);
    if (outcome === 'later' && job.rank !== 'call') {
      if (!line.seen?.has(job)) postpone(job);
    } else end(job, outcome === 'taken');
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
    let outcome: Parameters<typeof leave>[1] = 'later';
    try {
      if (await job.run(patienceMs)) outcome = 'taken';
      host.isKnown = true;
      host.answeredAt = now();
      host.silences = 0;
      host.restsUntil = 0;
    } catch (error) {
      report('push failed', error);
      const isSilent = (error as { code?: string }).code === 'ABORT_ERR';
      if (isSilent) noteSilence(host, askedAt);
      // Nothing says that anybody is there.
      if (isSilent && host.answeredAt < 0) outcome = 'failed';
    }
    leave(job, outcome);
  }

  function noteSilence(host: Host, askedAt: number) {
    // Others were answered meanwhile, or the same silence was noted already.
    if (host.answeredAt >= askedAt || host.restsUntil > now()) return;
    const longest = host.answeredAt < 0 ? LONGEST_REST_MS : LONGEST_OUTAGE_MS;
    host.restsUntil = now() + Math.min(longest, FIRST_REST_MS * 2 ** host.silences++);
    host.isKnown = false;
  }

  function add(job: Job) {
    const line = lines.get(job.did) ?? { running: new Set(), waiting: [] };
    lines.set(job.did, line);
    const most = waiting < MOST_WAITING ? MOST_WAITING_OF_ONE : MOST_WAITING_OF_ONE / 10;
    insert(line.waiting, job);
    waiting++;
    if (line.waiting.length > most) {
      waiting--;
      end(line.waiting.pop()!);
    }
    advance(line);
  }

  return {
    add,
    /** Tries again what failed, as far as it is time. */
    retry() {
      for (const [did, theirs] of late) {
        for (const [about, { job, dueAt }] of theirs) {
          if (dueAt > now()) continue;
          theirs.delete(about);
          add(job);
        }
        if (!theirs.size && late.get(did) === theirs) late.delete(did);
      }
    },
    /** They have opened the app, or read all there: whoever brings them their mail sees whether they take it, and wakes them otherwise. */
    forget(did: Did) {
      late.delete(did);
      const line = lines.get(did);
      if (line) line.seen = new Set([...line.running, ...line.waiting]);
    },
  };
}
