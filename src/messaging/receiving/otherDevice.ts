/**
 * An account can be on several devices, but each message is encrypted for one of them only: friends write to the device from which they
 * last heard, and strangers to the one that last published its keys. A phone in a drawer must not take the messages away from the device in
 * use. So if this device knows of another one, it publishes no keys, begins no sessions, and sends friends nothing but receipts for new
 * messages until it is in use. That means that the user has touched it since its login, and since the other device was connected.
 */
import { readLocalJson, writeLocalJson } from '../../device/localStore';
import type { LocalKey } from '../../device/persistedNames';
import { createTabChannel } from '../../device/tabChannel';
import type { Store } from '../../foundation/app';
import { atMostEvery } from '../../foundation/atMostEvery';
import { normalizeDid } from '../../foundation/did';
import { readFields, readTime } from '../../foundation/readers';
import type { Did } from '../../foundation/records';

const OTHER_DEVICE_KEY: LocalKey = 'halvex_other_device_v1';
const USER_INPUT_TAB_CHANNEL_NAME = 'halvex-touch-v1';
const TELL_OTHER_TABS_OF_USER_INPUT_EVERY_MS = 1_000;
/**
 * If this device has not heard of another one for this long, it assumes that there is none. Gateways keep envelopes for 30 days, so
 * nothing can be waiting for the other device any more.
 */
const FORGET_UNSEEN_OTHER_DEVICE_OF_USER_AFTER_MS = 30 * 86_400_000;
/**
 * When the gateway reports that the user's other device has disconnected, this device counts as in use if the user touched it at most this
 * long before. This longer limit holds if new encryption sessions were already waiting for that touch.
 */
const BEGIN_WAITING_SESSIONS_IF_TOUCHED_BEFORE_OTHER_DISCONNECTED_WITHIN_MS = 3_000;
/**
 * When the gateway reports that the user's other device has disconnected, this device counts as in use if the user touched it at most this
 * long before. The limit is longer if new encryption sessions were already waiting for that touch.
 */
const DEVICE_ACTIVE_IF_TOUCHED_BEFORE_OTHER_DISCONNECTED_WITHIN_MS = 500;
/** If the user has not touched this device for this long, they may have changed something on their other device meanwhile. */
const SYNC_ACCOUNT_AFTER_USER_WAS_AWAY_FOR_MS = 60_000;
/**
 * After the first login, this device counts as in use if the user touched it at most this long before. The limit is that high because a
 * slow connection can delay the login.
 */
const DEVICE_ACTIVE_IF_TOUCHED_BEFORE_FIRST_CONNECTION_WITHIN_MS = 60_000;

/**
 * Stores when this device last heard of another device of the user, and with which people this device has begun a new session since then.
 */
export type OtherDeviceRecord = { read(): unknown; write(value: Heard): void };
type Heard = { at: number; renewed: Readonly<Record<Did, number>> };
const inLocalStorage: OtherDeviceRecord = {
  read: () => readLocalJson(OTHER_DEVICE_KEY),
  write: (value) => void writeLocalJson(OTHER_DEVICE_KEY, value),
};

type Deps = { store: Store; now(): number; otherDeviceRecord?: OtherDeviceRecord };

export function createOtherDevice({ store, now, otherDeviceRecord: record = inLocalStorage }: Deps) {
  let isInUse = false;
  /**
   * Whether another device is connected right now. Meanwhile this one begins no sessions, because two connected devices would replace
   * each other's sessions for ever.
   */
  let isConnected = false;
  let touchedAt = Number.NEGATIVE_INFINITY;
  let wasLoggedIn = false;
  /**
   * People with whom this device has yet to begin a session. It may do so when the user touches it, and no other device of the user is
   * connected. `since`: when the wait began. `endWait` ends it, and says whether the session is still needed.
   */
  const waiting = new Map<Did, { since: number; endWait(isNeeded: boolean): void }>();
  const followers = new Set<() => void>();
  const returns = new Set<() => void>();
  let awaitingOther: (() => void)[] = [];
  const isRecent = (at: unknown) => now() - (readTime(at) ?? 0) < FORGET_UNSEEN_OTHER_DEVICE_OF_USER_AFTER_MS;

  /**
   * A cache of what is stored about the other device. It is read once for each login, because every arriving message needs it, and it is
   * long for users with many friends.
   */
  let stored: Heard | null | undefined;
  function read(): Heard | null {
    const fields = readFields(record.read());
    const at = readTime(fields?.at);
    if (at === undefined) return null;
    const renewed = Object.entries(readFields(fields?.renewed) ?? {}).filter(([, since]) => isRecent(since));
    return { at, renewed: Object.fromEntries(renewed) as Heard['renewed'] };
  }
  /** Returns what is stored about the user's other device, or null if no other device is known. */
  function load(): Heard | null {
    if (stored === undefined) stored = read();
    return stored && isRecent(stored.at) ? stored : null;
  }
  function save(heard: Heard) {
    stored = heard;
    record.write(heard);
  }
  const isKnown = () => load() !== null;
  /** Reads what is stored about the other device again before changing it, because another tab may have noted new sessions there. */
  function change(edit: (heard: Heard | null) => Heard | null) {
    stored = undefined;
    const heard = edit(load());
    if (heard) save(heard);
  }
  const note = () => change((heard) => ({ at: now(), renewed: heard?.renewed ?? {} }));
  const mayTell = () => !isKnown() || (isInUse && !isConnected);

  const subscribeTo = (listeners: Set<() => void>) => (tell: () => void) => {
    listeners.add(tell);
    return () => void listeners.delete(tell);
  };
  const onTaken = subscribeTo(followers);

  function decide(did: Did, isNeeded: boolean) {
    const one = waiting.get(did);
    waiting.delete(did);
    one?.endWait(isNeeded);
  }

  function touched() {
    const isBack = Math.abs(now() - touchedAt) > SYNC_ACCOUNT_AFTER_USER_WAS_AWAY_FOR_MS;
    touchedAt = now();
    if (!isInUse) {
      isInUse = true;
      for (const tell of followers) tell();
    }
    if (isBack && isKnown()) for (const tell of returns) tell();
    if (waiting.size && mayTell()) for (const did of waiting.keys()) decide(did, true);
  }

  return {
    isKnown,
    /**
     * To be called when the gateway turns out to have the keys of another device of this account. Remembers that there is another device.
     */
    note,
    touched,
    isInUse: (): boolean => isInUse,
    /** Whether this device may act for the account, for example publish its keys. For sending something to friends, use `mayTell`. */
    mayActForAccount: (): boolean => isInUse || !isKnown(),
    /**
     * Whether this device may send something to friends on its own. It may not while another device is connected, because friends would
     * write to this device from then on.
     */
    mayTell,

    /**
     * To be called after each login. `hasArrived`: the user has just moved the account to this device, which therefore counts as in use.
     */
    loggedIn({ hasArrived }: { hasArrived: boolean }): void {
      stored = undefined;
      isInUse =
        hasArrived || (!wasLoggedIn && now() - touchedAt < DEVICE_ACTIVE_IF_TOUCHED_BEFORE_FIRST_CONNECTION_WITHIN_MS);
      wasLoggedIn = true;
      isConnected = false;
      store.set('devicesOnline', 1);
    },

    /**
     * Called when the gateway reports on how many devices the account is connected. If one of them has lost its connection, `silentMs`
     * says how long ago the gateway last heard from it.
     */
    heard(count: number, silentMs = 0): void {
      note();
      const isOneOfSeveralGone = count > 1 && count < store.get().devicesOnline;
      isConnected = count > 1;
      store.set('devicesOnline', count);
      if (isConnected) for (const tell of awaitingOther.splice(0)) tell();
      // If one of several other devices has disconnected, that says nothing about whether this device is in use.
      if (isOneOfSeveralGone) return;
      isInUse = false;
      if (isConnected) return;
      // The gateway notices late that the other device has disconnected. So this device also counts as in use if the user touched it
      // shortly before the report.
      const touchedMs = now() - touchedAt;
      const isAwaited = [...waiting.values()].some(({ since }) => since < touchedAt);
      if (
        touchedMs <
        Math.max(
          silentMs,
          isAwaited
            ? BEGIN_WAITING_SESSIONS_IF_TOUCHED_BEFORE_OTHER_DISCONNECTED_WITHIN_MS
            : DEVICE_ACTIVE_IF_TOUCHED_BEFORE_OTHER_DISCONNECTED_WITHIN_MS,
        )
      )
        touched();
    },

    /** Calls `tell` whenever the user begins to use this device. Returns a function that ends this. */
    onTaken,
    /**
     * Calls `tell` when the user touches this device after a longer pause, because they may have used another device meanwhile. Returns a
     * function that ends this.
     */
    onReturn: subscribeTo(returns),

    /** Resolves immediately if no other device is known, and otherwise when the user begins to use this one. */
    async whenInUse(): Promise<void> {
      if (isInUse || !isKnown()) return;
      await new Promise<void>((taken) => {
        const stop = onTaken(() => {
          stop();
          taken();
        });
      });
    },

    /** Whether another device is connected right now. If so, it receives the messages that this one cannot decrypt. */
    isOnline: (): boolean => isConnected,
    /** Resolves as soon as another device of the user is connected to the gateway. */
    whenOnline: (): Promise<void> =>
      isConnected ? Promise.resolve() : new Promise((resolve) => awaitingOther.push(resolve)),

    /**
     * Resolves with true when this device may begin a session with this person: immediately, or when its user touches it. Resolves with
     * false if that is not needed any more, because this person already writes to this device, or because the user has signed out.
     */
    whenOurs: (did: Did): Promise<boolean> =>
      mayTell() ? Promise.resolve(true) : new Promise((endWait) => waiting.set(did, { since: now(), endWait })),
    writesHere: (did: Did): void => decide(did, false),

    /**
     * Notes that a new session with this person was begun on this device. The person's app then also sends earlier messages again,
     * encrypted for this device.
     */
    noteRenewed(did: Did): void {
      change((heard) => heard && { ...heard, renewed: { ...heard.renewed, [normalizeDid(did)]: now() } });
    },
    hasRenewedSince(did: Did, time: number): boolean {
      const renewedAt = load()?.renewed[normalizeDid(did)] ?? 0;
      // Ignore the stored time of a new session if it is in the future. It comes from a wrong clock, and all messages until then would seem
      // to be from before the new session.
      return renewedAt >= time && renewedAt <= now();
    },

    /** Listens for touches and keystrokes, also in tabs without a connection. Returns a function that ends this. */
    start(): () => void {
      const tabs = createTabChannel<null>(USER_INPUT_TAB_CHANNEL_NAME);
      const isDue = atMostEvery(TELL_OTHER_TABS_OF_USER_INPUT_EVERY_MS, now);
      const leave = tabs.join(() => store.get().isCryptoLeader && touched());
      const whenTouched = () => {
        touched();
        if (!store.get().isCryptoLeader && isDue()) tabs.post(null);
      };
      const events = ['pointerdown', 'keydown'] as const;
      for (const event of events) globalThis.addEventListener?.(event, whenTouched, { passive: true, capture: true });
      return () => {
        for (const event of events) globalThis.removeEventListener?.(event, whenTouched, { capture: true });
        leave();
        for (const did of waiting.keys()) decide(did, false);
        awaitingOther = [];
        // Forget what is cached about the other device, because the user may sign in to another account next.
        stored = undefined;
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
