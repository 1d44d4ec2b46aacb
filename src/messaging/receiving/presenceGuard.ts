/**
 * Automatic answers would reveal a user who hides their presence: strangers can send anything, and watch for an answer or for new keys
 * at the gateway. So these answers wait for one random moment some hours later, or some minutes after a login if the app was closed at
 * that moment. Friends, members of shared groups and the user's own actions do not wait.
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

/** Stores the random moment that was chosen last, because otherwise each login would choose a later one. */
const STRANGER_ANSWER_TIME_KEY: LocalKey = 'halvex_discreet_moment_v1';
const [MIN_STRANGER_ANSWER_DELAY_MS, MAX_STRANGER_ANSWER_DELAY_MS] = [3_600_000, 12 * 3_600_000];
/** If strangers should have been answered while the app was closed, this is the longest delay after the next login. */
const MAX_STRANGER_ANSWER_DELAY_AFTER_LOGIN_MS = 600_000;
/** A timer that fires this late means that the device was asleep. */
const SLEEP_DETECTION_THRESHOLD_MS = 5_000;
/** When the time to answer strangers has come, they may be answered for this long. */
const STRANGER_ANSWER_WINDOW_MS = 10_000;
/** Changes of contacts, friend requests and groups within this time are checked together. */
const CONTACTS_RECHECK_DEBOUNCE_MS = 100;

/** Stands for people who look up the user's keys at the gateway, which they can do without a name. */
export const ANONYMOUS_PERSON = '';

type Deps = {
  store: Store;
  services: { session: { gateway: Pick<Session['gateway'], 'isReady'> } | null };
  now(): number;
  random?(): number;
};

export const isPresenceHidden = (): boolean => deviceSettings.presenceMode.get() === 'hidden';

export function createPresenceGuard({ store, services, now, random = Math.random }: Deps) {
  const waiting = new Map<Did, { isOver: Promise<void>; end(): void }>();
  let answered: ReadonlySet<Did> = new Set();
  let moment: { at: number; timer: ReturnType<typeof setTimeout> } | undefined;
  let undo: (() => void)[] = [];

  const standing = (did: Did) => (did === ANONYMOUS_PERSON ? 'stranger' : standingOf(store.get(), did));

  /** Whether this person may notice right now that the app is open. */
  const mayAnswer = (did: Did): boolean =>
    !isPresenceHidden() || answered.has(normalizeDid(did)) || ['friend', 'member'].includes(standing(did));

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
  /** Forgets the chosen moment, so that the next stranger who has to wait gets a new one. */
  function forgetMoment() {
    clearTimeout(moment?.timer);
    moment = undefined;
    removeLocal(STRANGER_ANSWER_TIME_KEY);
  }
  /** Ends the wait of people who become friends, and of everybody once the user shows their presence. */
  function follow() {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const look = () => {
      timer ??= setTimeout(() => {
        timer = undefined;
        settle();
      }, CONTACTS_RECHECK_DEBOUNCE_MS);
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
  const soon = () => now() + random() * MAX_STRANGER_ANSWER_DELAY_AFTER_LOGIN_MS;

  function answer() {
    // A device that slept past the moment waits again, because an answer right after the next login would reveal the user.
    const isLate = Math.abs(now() - (moment?.at ?? 0)) > SLEEP_DETECTION_THRESHOLD_MS;
    if (isLate || !services.session?.gateway.isReady()) return waitUntil(soon());
    forgetMoment();
    answered = new Set([...waiting.keys()].filter((did) => standing(did) !== 'blocked'));
    settle();
    setTimeout(() => {
      answered = new Set();
    }, STRANGER_ANSWER_WINDOW_MS);
  }

  /** Chooses the moment for answers, unless others already wait for one. */
  function plan() {
    if (moment) return;
    const known = readTime(readLocalJson(STRANGER_ANSWER_TIME_KEY));
    // A stored moment further away than the longest delay comes from a wrong clock.
    if (known !== undefined && known - now() <= MAX_STRANGER_ANSWER_DELAY_MS)
      return waitUntil(known > now() ? known : soon());
    const at = Math.round(
      now() + MIN_STRANGER_ANSWER_DELAY_MS + random() * (MAX_STRANGER_ANSWER_DELAY_MS - MIN_STRANGER_ANSWER_DELAY_MS),
    );
    writeLocalJson(STRANGER_ANSWER_TIME_KEY, at);
    waitUntil(at);
  }

  return {
    mayAnswer,

    /** Resolves once this person may be answered. After a reload, callers have to ask again, because waits are not stored. */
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

    /** Ends all waits when the session ends. Answers of callers then fail, because there is no connection. */
    stop(): void {
      clearTimeout(moment?.timer);
      moment = undefined;
      stopFollowing();
      for (const { end } of waiting.values()) end();
      waiting.clear();
    },
  };
}

export type PresenceGuard = ReturnType<typeof createPresenceGuard>;

declare module '../../foundation/app' {
  interface Services {
    presenceGuard: PresenceGuard;
  }
}
