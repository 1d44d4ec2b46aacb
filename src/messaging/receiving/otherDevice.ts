/**
 * Several devices may hold one account. They share no sessions: friends write for the device that they heard last, and strangers for
 * the one that published its keys last. So that a phone in a drawer takes no mail from the one in use, a device that has heard of
 * another one speaks for the account only while its user has it in hand: touched since the login, and since the other one was there.
 * Until then it publishes no keys, begins no sessions and tells nobody anything by itself.
 */
import { readLocalJson, writeLocalJson } from '../../device/localStore';
import type { LocalKey } from '../../device/persistedNames';
import type { Store } from '../../foundation/app';
import { atMostEvery } from '../../foundation/atMostEvery';
import { normalizeDid } from '../../foundation/did';
import { readFields, readNumber } from '../../foundation/readers';
import type { Did } from '../../foundation/records';

/** There is one once another device was heard of: with whom this one has begun a session since, and when. */
export const OTHER_DEVICE_KEY: LocalKey = 'halvex_other_device_v1';
const TOUCH_CHANNEL_NAME = 'halvex-touch-v1';
const TOLD_EVERY_MS = 1_000;
/** As long as gateways keep mail. */
const MAIL_LIFETIME_MS = 30 * 86_400_000;

/** Where that is kept: null before another device was heard of. */
export type OtherDeviceRecord = { read(): unknown; write(heardAt: Readonly<Record<Did, number>>): void };
const inLocalStorage: OtherDeviceRecord = {
  read: () => readLocalJson(OTHER_DEVICE_KEY),
  write: (heardAt) => void writeLocalJson(OTHER_DEVICE_KEY, heardAt),
};

type Deps = { store: Store; now(): number; otherDeviceRecord?: OtherDeviceRecord };

export function createOtherDevice({ store, now, otherDeviceRecord: record = inLocalStorage }: Deps) {
  let isInHand = false;
  /** Another one is connected right now: each would take the sessions from the other, for ever. */
  let isConnected = false;
  let touchedAt = Number.NEGATIVE_INFINITY;
  /** Whose mail went to the other device, since when, and who wants to know of it. */
  const waiting = new Map<Did, { since: number; settle(isOurs: boolean): void }>();
  const followers = new Set<() => void>();

  const heardAt = () => readFields(record.read());
  const isKnown = () => heardAt() !== null;
  const mayTell = () => !isKnown() || (isInHand && !isConnected);

  function decide(did: Did, isOurs: boolean) {
    const one = waiting.get(did);
    waiting.delete(did);
    one?.settle(isOurs);
  }

  function letGo() {
    if (isConnected) return;
    for (const [did, { since }] of waiting) if (mayTell() || touchedAt > since) decide(did, true);
  }

  function note() {
    if (!isKnown()) record.write({});
  }

  function touched() {
    touchedAt = now();
    if (!isInHand) {
      isInHand = true;
      for (const tell of followers) tell();
    }
    letGo();
  }

  return {
    isKnown,
    /** Its keys were found at the gateway. */
    note,
    touched,
    isInHand: (): boolean => isInHand,
    isOurs: (): boolean => isInHand || !isKnown(),
    /** Whether friends may hear from this device unasked. While another one is connected only what the user does there moves them. */
    mayTell,

    /** `hasArrived`: the account has just come here, by its user's hand. */
    loggedIn({ hasArrived }: { hasArrived: boolean }): void {
      isInHand = hasArrived;
      isConnected = false;
      letGo();
    },

    /** The gateway says on how many devices the account is connected. */
    heard(count: number): void {
      note();
      isConnected = count > 1;
      isInHand = false;
      letGo();
    },

    /** Tells when the user takes this device in hand, each time anew. Returns the undo. */
    onTaken(tell: () => void): () => void {
      followers.add(tell);
      return () => void followers.delete(tell);
    },

    /** Whether it is connected right now, and reads what this one cannot. */
    isThere: (): boolean => isConnected,

    /**
     * Resolves as soon as this device may begin a session with somebody by itself: at once, or when its user touches it next. False
     * when that is no longer wanted, because they write for this device again or the account has left.
     */
    whenOurs: (did: Did): Promise<boolean> =>
      mayTell() ? Promise.resolve(true) : new Promise((settle) => waiting.set(did, { since: now(), settle })),
    writesHere: (did: Did): void => decide(did, false),

    /** This person has heard of a new session with this device: what came before for another one is sent here as well. */
    noteRenewed(did: Did): void {
      const heard = heardAt();
      if (!heard) return;
      const recent = Object.entries(heard).flatMap(([one, at]) =>
        typeof at === 'number' && now() - at < MAIL_LIFETIME_MS ? [[one, at] as const] : [],
      );
      record.write({ ...Object.fromEntries(recent), [normalizeDid(did)]: now() });
    },
    hasRenewedSince: (did: Did, time: number): boolean => (readNumber(heardAt()?.[normalizeDid(did)]) ?? 0) >= time,

    /** Until the undo is called: notices the user's keys and pointers, also in the tabs without a connection. */
    start(): () => void {
      const channel = new BroadcastChannel(TOUCH_CHANNEL_NAME);
      const isDue = atMostEvery(TOLD_EVERY_MS, now);
      channel.onmessage = () => store.get().isCryptoLeader && touched();
      const whenTouched = () => {
        touched();
        if (!store.get().isCryptoLeader && isDue()) channel.postMessage(null);
      };
      const events = ['pointerdown', 'keydown'] as const;
      for (const event of events) globalThis.addEventListener?.(event, whenTouched, { passive: true, capture: true });
      return () => {
        for (const event of events) globalThis.removeEventListener?.(event, whenTouched, { capture: true });
        channel.close();
        for (const did of waiting.keys()) decide(did, false);
      };
    },
  };
}

export type OtherDevice = ReturnType<typeof createOtherDevice>;

declare module '../../foundation/app' {
  interface Services {
    otherDevice: OtherDevice;
  }
}
