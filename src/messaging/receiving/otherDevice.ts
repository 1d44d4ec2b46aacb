/**
 * Several devices may hold one account. They share no sessions: friends write for the device that they heard last, and strangers for
 * the one that published its keys last. So that a phone in a drawer takes no mail from the one in use, a device that has heard of
 * another one speaks for the account only while its user has it in hand: touched since the login, and since the other one was there.
 * Until then it publishes no keys, begins no sessions and tells friends nothing that would have them write here.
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
const TOLD_EVERY_MS = 1_000;
/** As long as gateways keep mail: then nothing is left for one that was not heard of again. */
const REMEMBERED_MS = 30 * 86_400_000;
/** Within this time somebody has put away one device and taken the other. */
const SWITCH_MS = 3_000;
/** So late the word may come that the other one has left. Nobody changes devices more quickly. */
const NOTICE_MS = 500;
/** Without a touch for so long, the user may have done something on the other device. */
const AWAY_MS = 60_000;
/** Whoever opens the app touches it before a slow line has let it in. */
const OPENING_MS = 60_000;

/** What outlives the page: when the other device was last heard of, and with whom this one has begun a session since. */
export type OtherDeviceRecord = { read(): unknown; write(value: Heard): void };
type Heard = { at: number; renewed: Readonly<Record<Did, number>> };
const inLocalStorage: OtherDeviceRecord = {
  read: () => readLocalJson(OTHER_DEVICE_KEY),
  write: (value) => void writeLocalJson(OTHER_DEVICE_KEY, value),
};

type Deps = { store: Store; now(): number; otherDeviceRecord?: OtherDeviceRecord };

export function createOtherDevice({ store, now, otherDeviceRecord: record = inLocalStorage }: Deps) {
  let isInHand = false;
  /** Another one is connected right now: each would take the sessions from the other, for ever. */
  let isConnected = false;
  let touchedAt = Number.NEGATIVE_INFINITY;
  let wasLoggedIn = false;
  /** Whose mail goes to the other device, since when, and who wants to know how that ends. */
  const waiting = new Map<Did, { since: number; settle(isOurs: boolean): void }>();
  const followers = new Set<() => void>();
  const returns = new Set<() => void>();
  let awaitingOther: (() => void)[] = [];
  const isRecent = (at: unknown) => now() - (readTime(at) ?? 0) < REMEMBERED_MS;

  /** As stored, read once for each login: asked for every message, and long where there are many friends. */
  let stored: Heard | null | undefined;
  function read(): Heard | null {
    const fields = readFields(record.read());
    const at = readTime(fields?.at);
    if (at === undefined) return null;
    const renewed = Object.entries(readFields(fields?.renewed) ?? {}).filter(([, since]) => isRecent(since));
    return { at, renewed: Object.fromEntries(renewed) as Heard['renewed'] };
  }
  /** Null while no other device is known. */
  function load(): Heard | null {
    if (stored === undefined) stored = read();
    return stored && isRecent(stored.at) ? stored : null;
  }
  function save(heard: Heard) {
    stored = heard;
    record.write(heard);
  }
  const isKnown = () => load() !== null;
  /** Begins with what is stored: a tab that follows notes as well whom its user has had begin anew. */
  function change(edit: (heard: Heard | null) => Heard | null) {
    stored = undefined;
    const heard = edit(load());
    if (heard) save(heard);
  }
  const note = () => change((heard) => ({ at: now(), renewed: heard?.renewed ?? {} }));
  const mayTell = () => !isKnown() || (isInHand && !isConnected);

  const subscribeTo = (those: Set<() => void>) => (tell: () => void) => {
    those.add(tell);
    return () => void those.delete(tell);
  };
  const onTaken = subscribeTo(followers);

  function decide(did: Did, isOurs: boolean) {
    const one = waiting.get(did);
    waiting.delete(did);
    one?.settle(isOurs);
  }

  function touched() {
    const isBack = Math.abs(now() - touchedAt) > AWAY_MS;
    touchedAt = now();
    if (!isInHand) {
      isInHand = true;
      for (const tell of followers) tell();
    }
    if (isBack && isKnown()) for (const tell of returns) tell();
    if (waiting.size && mayTell()) for (const did of waiting.keys()) decide(did, true);
  }

  return {
    isKnown,
    /** Its keys were found at the gateway. */
    note,
    touched,
    isInHand: (): boolean => isInHand,
    /** Whether this device may speak for the account where no friend has to answer it. */
    isOurs: (): boolean => isInHand || !isKnown(),
    /** Whether friends may hear from this device unasked. While another one is connected only what the user does there moves them. */
    mayTell,

    /** `hasArrived`: the account has just come here, by its user's hand. */
    loggedIn({ hasArrived }: { hasArrived: boolean }): void {
      stored = undefined;
      isInHand = hasArrived || (!wasLoggedIn && now() - touchedAt < OPENING_MS);
      wasLoggedIn = true;
      isConnected = false;
      store.set('devicesOnline', 1);
    },

    /** The gateway says on how many devices the account is connected. One that vanished has left `silentMs` ago. */
    heard(count: number, silentMs = 0): void {
      note();
      const isOneOfSeveralGone = count > 1 && count < store.get().devicesOnline;
      isConnected = count > 1;
      store.set('devicesOnline', count);
      if (isConnected) for (const tell of awaitingOther.splice(0)) tell();
      // The user may have this one in hand all the same.
      if (isOneOfSeveralGone) return;
      isInHand = false;
      if (isConnected) return;
      // The gateway notices later than the user that the other one is gone.
      const touchedMs = now() - touchedAt;
      const isAwaited = [...waiting.values()].some(({ since }) => since < touchedAt);
      if (touchedMs < Math.max(silentMs, isAwaited ? SWITCH_MS : NOTICE_MS)) touched();
    },

    /** Tells when the user takes this device in hand, each time anew. Returns the undo. */
    onTaken,
    /** Tells when the user comes back to this device, though it may have been in hand all the time: both can lie open on one desk. */
    onReturn: subscribeTo(returns),

    /** Resolves at once where no other device is known, else as soon as the user has this one in hand. */
    async whenInHand(): Promise<void> {
      if (isInHand || !isKnown()) return;
      await new Promise<void>((taken) => {
        const stop = onTaken(() => {
          stop();
          taken();
        });
      });
    },

    /** Whether it is connected right now, and reads what this one cannot. */
    isThere: (): boolean => isConnected,
    /** Resolves as soon as it is connected. */
    whenThere: (): Promise<void> =>
      isConnected ? Promise.resolve() : new Promise((resolve) => awaitingOther.push(resolve)),

    /**
     * Resolves as soon as this device may begin a session with somebody by itself: at once, or when its user touches it next. False
     * when that is no longer wanted, because they write for this device again or the account has left.
     */
    whenOurs: (did: Did): Promise<boolean> =>
      mayTell() ? Promise.resolve(true) : new Promise((settle) => waiting.set(did, { since: now(), settle })),
    writesHere: (did: Did): void => decide(did, false),

    /** This person has heard of a new session with this device: what came before for another one is sent here as well. */
    noteRenewed(did: Did): void {
      change((heard) => heard && { ...heard, renewed: { ...heard.renewed, [normalizeDid(did)]: now() } });
    },
    hasRenewedSince(did: Did, time: number): boolean {
      const renewedAt = load()?.renewed[normalizeDid(did)] ?? 0;
      // A time in the future is that of a clock that was wrong: it would cover whatever comes until then.
      return renewedAt >= time && renewedAt <= now();
    },

    /** Until the undo is called: notices the user's keys and pointers, also in the tabs without a connection. */
    start(): () => void {
      const tabs = createTabChannel<null>(TOUCH_CHANNEL_NAME);
      const isDue = atMostEvery(TOLD_EVERY_MS, now);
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
        // Another account may come.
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
