/**
 * If a user hides when they are online, automatic answers could reveal it: a stranger can send anything, and watch for a receipt or for
 * new keys at the gateway. So all such answers to strangers wait for the same random moment some hours later. If the app is closed at
 * that moment, they wait until some minutes after the next login. Answers to friends and to members of shared groups do not wait, and
 * neither does anything that the user does.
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

/**
 * Stores the random moment at which strangers get receipts and other automatic answers. Otherwise each login would choose a new and later
 * one.
 */
const STRANGER_ANSWER_TIME_KEY: LocalKey = 'halvex_discreet_moment_v1';
const [MIN_STRANGER_ANSWER_DELAY_MS, MAX_STRANGER_ANSWER_DELAY_MS] = [3_600_000, 12 * 3_600_000];
/** Receipts to strangers wait for a random moment. If the app was closed then, they are sent at most this long after the next login. */
const MAX_FURTHER_DELAY_OF_OVERDUE_RECEIPTS_TO_STRANGERS_MS = 600_000;
/** If a timer fires more than this much too late, the device was asleep. */
const POSTPONE_RECEIPTS_TO_STRANGERS_IF_TIMER_LATE_BY_MS = 5_000;
/** Receipts and other automatic answers to strangers wait for a random moment. When it has come, they may be sent for this long. */
const SEND_LONG_DELAYED_RECEIPTS_TO_STRANGERS_FOR_MS = 10_000;
/**
 * After a change of the contacts, friend requests or groups, the app waits this long before it checks who is no longer a stranger. So
 * several changes cause one check.
 */
const COLLECT_CHANGES_BEFORE_CHECKING_WHO_IS_STRANGER_MS = 100;

/** Used in place of a DID for people who look up the user's keys at the gateway, because they can do that without giving their name. */
export const PLACEHOLDER_DID_OF_ANONYMOUS_KEY_REQUESTER = '';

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

  const standing = (did: Did) =>
    did === PLACEHOLDER_DID_OF_ANONYMOUS_KEY_REQUESTER ? 'stranger' : standingOf(store.get(), did);

  /** Whether this person may notice right now that the app is open. */
  const mayAnswer = (did: Did): boolean =>
    !isPresenceHidden() || answered.has(normalizeDid(did)) || ['friend', 'member'].includes(standing(did));

  function endAllowedWaits() {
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
  /** Forgets the random moment for which receipts to strangers wait. For the next receipt that has to wait, a new one is chosen. */
  function forgetMoment() {
    clearTimeout(moment?.timer);
    moment = undefined;
    removeLocal(STRANGER_ANSWER_TIME_KEY);
  }
  /**
   * Begins to watch for changes after which receipts to a person need not wait any more: the person becomes a friend, or the user no longer
   * hides when they are online.
   */
  function follow() {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const look = () => {
      timer ??= setTimeout(() => {
        timer = undefined;
        endAllowedWaits();
      }, COLLECT_CHANGES_BEFORE_CHECKING_WHO_IS_STRANGER_MS);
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
  const soon = () => now() + random() * MAX_FURTHER_DELAY_OF_OVERDUE_RECEIPTS_TO_STRANGERS_MS;

  function answer() {
    // If receipts to strangers were due while the device was asleep, choose another moment. Receipts right after the device wakes up would
    // reveal that the user is online.
    const isLate = Math.abs(now() - (moment?.at ?? 0)) > POSTPONE_RECEIPTS_TO_STRANGERS_IF_TIMER_LATE_BY_MS;
    if (isLate || !services.session?.gateway.isReady()) return waitUntil(soon());
    forgetMoment();
    answered = new Set([...waiting.keys()].filter((did) => standing(did) !== 'blocked'));
    endAllowedWaits();
    setTimeout(() => {
      answered = new Set();
    }, SEND_LONG_DELAYED_RECEIPTS_TO_STRANGERS_FOR_MS);
  }

  /** Chooses the random moment for which receipts and other automatic answers to strangers wait, unless there is one already. */
  function plan() {
    if (moment) return;
    const known = readTime(readLocalJson(STRANGER_ANSWER_TIME_KEY));
    // If the stored time is further away than the longest delay, it comes from a wrong clock, so ignore it.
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

    /**
     * Resolves once this person may notice that the app is open, for example by a receipt. Callers have to call this again after a reload,
     * because nothing is stored about the person.
     */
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

    /**
     * Called when the user signs out. Resolves all promises of `whenMayAnswer`. The callers then try to send their signals, which fails, because
     * there is no connection.
     */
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
