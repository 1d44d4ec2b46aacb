/**
 * An account can be on several devices, which share no sessions: friends encrypt for the device that they heard from last, and strangers
 * for the one that published its keys last. So a device that has heard of another one speaks for the account only while it is in use:
 * its user has touched it since the login, and since the other one was connected. Until then it publishes no keys, begins no sessions,
 * and tells friends nothing, so that a phone in a drawer takes no messages from the device in use.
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
const TOUCH_CHANNEL_NAME = 'halvex-touch-v1';
const TOUCH_BROADCAST_INTERVAL_MS = 1_000;
/** Gateways keep envelopes for 30 days. After that, nothing can wait for a device that was not heard of again. */
const FORGET_OTHER_DEVICE_AFTER_MS = 30 * 86_400_000;
/** A user needs up to this time to put one device away and take the other. */
const MAX_DEVICE_SWITCH_MS = 3_000;
/** The gateway may report this late that the other device has left. No user changes devices more quickly. */
const DISCONNECT_REPORT_DELAY_MS = 500;
/** After this time without a touch, the user may have done something on the other device. */
const USER_AWAY_AFTER_MS = 60_000;
/** A touch this long before the first login counts as one after it, because a slow connection delays the login. */
const MAX_TIME_FROM_TOUCH_TO_LOGIN_MS = 60_000;

/** What is stored: when this device last heard of another one, and with whom it has begun a new session since. */
export type OtherDeviceRecord = { read(): unknown; write(value: Heard): void };
type Heard = { at: number; renewed: Readonly<Record<Did, number>> };
const inLocalStorage: OtherDeviceRecord = {
  read: () => readLocalJson(OTHER_DEVICE_KEY),
  write: (value) => void writeLocalJson(OTHER_DEVICE_KEY, value),
};

type Deps = { store: Store; now(): number; otherDeviceRecord?: OtherDeviceRecord };

export function createOtherDevice({ store, now, otherDeviceRecord: record = inLocalStorage }: Deps) {
  let isInUse = false;
  /** Whether another device is connected right now. If both began sessions, they would take them from each other forever. */
  let isConnected = false;
  let touchedAt = Number.NEGATIVE_INFINITY;
  let wasLoggedIn = false;
  /** People who write to the other device, with whom this one wants to begin a session: since when, and who waits for the outcome. */
  const waiting = new Map<Did, { since: number; settle(isNeeded: boolean): void }>();
  const followers = new Set<() => void>();
  const returns = new Set<() => void>();
  let awaitingOther: (() => void)[] = [];
  const isRecent = (at: unknown) => now() - (readTime(at) ?? 0) < FORGET_OTHER_DEVICE_AFTER_MS;

  /** The stored record, read once for each login: every message asks for it, and it is long for users with many friends. */
  let stored: Heard | null | undefined;
  function read(): Heard | null {
    const fields = readFields(record.read());
    const at = readTime(fields?.at);
    if (at === undefined) return null;
    const renewed = Object.entries(readFields(fields?.renewed) ?? {}).filter(([, since]) => isRecent(since));
    return { at, renewed: Object.fromEntries(renewed) as Heard['renewed'] };
  }
  /** Returns null while no other device is known. */
  function load(): Heard | null {
    if (stored === undefined) stored = read();
    return stored && isRecent(stored.at) ? stored : null;
  }
  function save(heard: Heard) {
    stored = heard;
    record.write(heard);
  }
  const isKnown = () => load() !== null;
  /** Reads the stored record again before it changes, because another tab may have noted new sessions there. */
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
    one?.settle(isNeeded);
  }

  function touched() {
    const isBack = Math.abs(now() - touchedAt) > USER_AWAY_AFTER_MS;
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
    /** To be called when the keys of another device were found at the gateway. */
    note,
    touched,
    isInUse: (): boolean => isInUse,
    /** Whether this device may act for the account, as long as no friend has to answer it. */
    mayActForAccount: (): boolean => isInUse || !isKnown(),
    /**
     * Whether this device may contact friends without being asked. It may not while another device is connected, because friends would
     * write to this one from then on.
     */
    mayTell,

    /** `hasArrived`: the user has just brought the account to this device. */
    loggedIn({ hasArrived }: { hasArrived: boolean }): void {
      stored = undefined;
      isInUse = hasArrived || (!wasLoggedIn && now() - touchedAt < MAX_TIME_FROM_TOUCH_TO_LOGIN_MS);
      wasLoggedIn = true;
      isConnected = false;
      store.set('devicesOnline', 1);
    },

    /**
     * Takes from the gateway on how many devices the account is connected. If one of them lost its connection, `silentMs` says how long
     * ago.
     */
    heard(count: number, silentMs = 0): void {
      note();
      const isOneOfSeveralGone = count > 1 && count < store.get().devicesOnline;
      isConnected = count > 1;
      store.set('devicesOnline', count);
      if (isConnected) for (const tell of awaitingOther.splice(0)) tell();
      // One of several other devices has left, which does not tell whether this device is in use.
      if (isOneOfSeveralGone) return;
      isInUse = false;
      if (isConnected) return;
      // The gateway notices later than the user that the other device has left, so a touch shortly before counts, too.
      const touchedMs = now() - touchedAt;
      const isAwaited = [...waiting.values()].some(({ since }) => since < touchedAt);
      if (touchedMs < Math.max(silentMs, isAwaited ? MAX_DEVICE_SWITCH_MS : DISCONNECT_REPORT_DELAY_MS)) touched();
    },

    /** Calls `tell` whenever the user begins to use this device. Returns the undo. */
    onTaken,
    /**
     * Calls `tell` when the user touches this device after a longer pause, because they may have used another device meanwhile. Returns
     * the undo.
     */
    onReturn: subscribeTo(returns),

    /** Resolves at once if no other device is known, and otherwise when the user begins to use this one. */
    async whenInUse(): Promise<void> {
      if (isInUse || !isKnown()) return;
      await new Promise<void>((taken) => {
        const stop = onTaken(() => {
          stop();
          taken();
        });
      });
    },

    /** Whether another device is connected right now, so that it receives what this one cannot decrypt. */
    isOnline: (): boolean => isConnected,
    /** Resolves as soon as another device is connected. */
    whenOnline: (): Promise<void> =>
      isConnected ? Promise.resolve() : new Promise((resolve) => awaitingOther.push(resolve)),

    /**
     * Resolves with true when this device may begin a session with this person: at once, or when its user touches it. Resolves with
     * false if that is not needed any more, because the person writes to this device again or the user has signed out.
     */
    whenOurs: (did: Did): Promise<boolean> =>
      mayTell() ? Promise.resolve(true) : new Promise((settle) => waiting.set(did, { since: now(), settle })),
    writesHere: (did: Did): void => decide(did, false),

    /** Notes that this person knows a new session with this device. Their app then also sends earlier messages again, for this device. */
    noteRenewed(did: Did): void {
      change((heard) => heard && { ...heard, renewed: { ...heard.renewed, [normalizeDid(did)]: now() } });
    },
    hasRenewedSince(did: Did, time: number): boolean {
      const renewedAt = load()?.renewed[normalizeDid(did)] ?? 0;
      // A time in the future comes from a wrong clock, and would cover all messages until then.
      return renewedAt >= time && renewedAt <= now();
    },

    /** Listens for touches and keystrokes, also in tabs without a connection. Returns the undo. */
    start(): () => void {
      const tabs = createTabChannel<null>(TOUCH_CHANNEL_NAME);
      const isDue = atMostEvery(TOUCH_BROADCAST_INTERVAL_MS, now);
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
        // The next session may be that of another account.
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
