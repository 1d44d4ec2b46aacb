/**
 * Whoever hides is not to be seen by what their app does by itself either. Strangers can send anything, and watch for an answer or for
 * new keys at the gateway. So whatever would answer them waits for one moment that has nothing to do with theirs: some hours from then,
 * and where the app was closed meanwhile, some minutes after a login. Friends and members of a shared group do not wait, nor does anything
 * that the user does.
 */

import { deviceSettings } from '../../device/deviceSettings';
import { readLocalJson, removeLocal, writeLocalJson } from '../../device/localStore';
import type { LocalKey } from '../../device/persistedNames';
import type { Store } from '../../foundation/app';
import { normalizeDid } from '../../foundation/did';
import { readTime } from '../../foundation/readers';
import type { Did } from '../../foundation/records';
import { watch } from '../../foundation/watch';
import { standingOf } from '../contacts/standing';
import type { Session } from '../session';

/** The moment that was drawn last. It outlives the page: otherwise each login would draw a later one. */
const MOMENT_KEY: LocalKey = 'halvex_discreet_moment_v1';
const [SOONEST_MS, LATEST_MS] = [3_600_000, 12 * 3_600_000];
/** After a login, for a moment that has passed. */
const MOST_AFTER_LOGIN_MS = 600_000;
/** A timer that is later than that comes from a device that slept. */
const LATE_MS = 5_000;
/** So long those are answered who waited for the moment. */
const LASTS_MS = 10_000;
/** Who changes are looked through together. */
const PAUSE_MS = 100;

/** Whoever looks something up, at any time and without a name. */
export const ANYBODY = '';

type Deps = {
  store: Store;
  services: { session: { gateway: Pick<Session['gateway'], 'isReady'> } | null };
  now(): number;
  random?(): number;
};

export const isHidden = (): boolean => deviceSettings.presenceMode.get() === 'hidden';

export function createDiscretion({ store, services, now, random = Math.random }: Deps) {
  const waiting = new Map<Did, { isOver: Promise<void>; end(): void }>();
  let answered: ReadonlySet<Did> = new Set();
  let moment: { at: number; timer: ReturnType<typeof setTimeout> } | undefined;
  let undo: (() => void)[] = [];

  const standing = (did: Did) => (did === ANYBODY ? 'stranger' : standingOf(store.get(), did));

  /** Whether this person may see right now that the app is open. */
  const mayAnswer = (did: Did): boolean =>
    !isHidden() || answered.has(normalizeDid(did)) || ['friend', 'member'].includes(standing(did));

  function settle() {
    for (const [did, { end }] of waiting)
      if (mayAnswer(did)) {
        waiting.delete(did);
        end();
      }
    if (waiting.size) return;
    stopFollowing();
    forgetMoment();
  }

  function stopFollowing() {
    for (const stop of undo.splice(0)) stop();
  }
  /** What comes next has one of its own. */
  function forgetMoment() {
    clearTimeout(moment?.timer);
    moment = undefined;
    removeLocal(MOMENT_KEY);
  }
  /** Whoever becomes a friend waits no longer, and nobody does once the user shows themselves. */
  function follow() {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const look = () => {
      timer ??= setTimeout(() => {
        timer = undefined;
        settle();
      }, PAUSE_MS);
    };
    undo = [
      () => clearTimeout(timer),
      deviceSettings.presenceMode.subscribe(look),
      ...(['contacts', 'friendReqs', 'groups'] as const).map((field) => watch(store, (state) => state[field], look)),
    ];
  }

  function waitUntil(at: number) {
    clearTimeout(moment?.timer);
    moment = { at, timer: setTimeout(answer, at - now()) };
  }
  const soon = () => now() + random() * MOST_AFTER_LOGIN_MS;

  function answer() {
    // It would follow the login that comes next.
    const isLate = Math.abs(now() - (moment?.at ?? 0)) > LATE_MS;
    if (isLate || !services.session?.gateway.isReady()) return waitUntil(soon());
    forgetMoment();
    answered = new Set([...waiting.keys()].filter((did) => standing(did) !== 'blocked'));
    settle();
    setTimeout(() => {
      answered = new Set();
    }, LASTS_MS);
  }

  /** Those who wait later wait for the same. */
  function plan() {
    if (moment) return;
    const known = readTime(readLocalJson(MOMENT_KEY));
    // A later one comes from a clock that was wrong.
    if (known !== undefined && known - now() <= LATEST_MS) return waitUntil(known > now() ? known : soon());
    const at = Math.round(now() + SOONEST_MS + random() * (LATEST_MS - SOONEST_MS));
    writeLocalJson(MOMENT_KEY, at);
    waitUntil(at);
  }

  return {
    mayAnswer,

    /** Resolves once that is so. Nothing waits across a reload: whatever does has to come or be found again. */
    whenMayAnswer(peerDid: Did): Promise<void> {
      const did = normalizeDid(peerDid);
      if (mayAnswer(did)) return Promise.resolve();
      plan();
      if (!waiting.size) follow();
      let entry = waiting.get(did);
      if (!entry) {
        let end = () => {};
        const isOver = new Promise<void>((resolve) => {
          end = resolve;
        });
        entry = { isOver, end };
        waiting.set(did, entry);
      }
      return entry.isOver;
    },

    /** The session is over, and nothing that still waits finds a line. */
    stop(): void {
      clearTimeout(moment?.timer);
      moment = undefined;
      stopFollowing();
      for (const { end } of waiting.values()) end();
      waiting.clear();
    },
  };
}

export type Discretion = ReturnType<typeof createDiscretion>;

declare module '../../foundation/app' {
  interface Services {
    discretion: Discretion;
  }
}
