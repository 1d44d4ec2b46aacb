/**
 * The secrets behind what a person publishes, so that others can write to them while they are away: a medium-term
 * X25519 key with an ML-KEM key beside it, and one-time X25519 keys.
 */
import type { Bytes } from '../../foundation/bytes';
import { bytes, count, list, optional, record, type Value } from './codec';
import { agreementKeys } from './curves';
import { equal, KEM, keyPair, type RandomBytes } from './primitives';

const DAY_MS = 86_400_000;
/** Mail waits up to 30 days at the gateway, and bundles are cached: older keys are still needed so long. */
const REPLACED_KEPT_MS = 30 * DAY_MS;
/** Bundles are handed out whole, so that others may pick a one-time key that somebody has used already. */
const USED_KEPT_MS = 7 * DAY_MS;
/** Strangers may start sessions without end, and each new one costs the storing of all these. */
const MAX_USED = 1_000;
const ONE_TIME_KEYS = 50;
/** Handshakes with one one-time key: more than chance could bring. */
const MAX_USES = 100;

const prekey = record({ agreement: keyPair, kemSeed: bytes(KEM.seed), replacedAt: optional(count) });
const oneTimeKey = record({
  keys: keyPair,
  /** First use, and the tags of the handshakes that used it: none of them may open a second session. */
  usedAt: optional(count),
  tags: list(bytes(8)),
});
export const prekeysCodec = record({ prekeys: list(prekey), oneTime: list(oneTimeKey) });

export type Prekey = Value<typeof prekey>;
export type OneTimeKey = Value<typeof oneTimeKey>;
/** The newest prekey comes first. */
export type Prekeys = Value<typeof prekeysCodec>;

const newPrekey = (random: RandomBytes): Prekey => ({
  agreement: agreementKeys(random(32)),
  kemSeed: random(KEM.seed),
  replacedAt: null,
});

export const createPrekeys = (random: RandomBytes, nowMs: number): Prekeys =>
  refresh({ prekeys: [newPrekey(random)], oneTime: [] }, random, nowMs);

export const unused = (prekeys: Prekeys): readonly OneTimeKey[] => prekeys.oneTime.filter((key) => key.usedAt === null);

export const rotate = (old: Prekeys, random: RandomBytes, nowMs: number): Prekeys => ({
  ...old,
  prekeys: [newPrekey(random), ...old.prekeys.map((key) => ({ ...key, replacedAt: key.replacedAt ?? nowMs }))],
});

/** A time far in the future is that of a clock that was wrong, and no reason to keep a secret for years. */
export const isWithin = (ms: number, since: number, nowMs: number): boolean => Math.abs(nowMs - since) < ms;

/** Forgets what has expired and fills the one-time keys up. The same object when there was nothing to do. */
export function refresh(old: Prekeys, random: RandomBytes, nowMs: number): Prekeys {
  const prekeys = old.prekeys.filter(
    ({ replacedAt }) => replacedAt === null || isWithin(REPLACED_KEPT_MS, replacedAt, nowMs),
  );
  const used = old.oneTime.filter(({ usedAt }) => usedAt !== null && isWithin(USED_KEPT_MS, usedAt, nowMs));
  const kept = [...used.slice(-MAX_USED), ...unused(old)];
  const missing = Math.max(0, ONE_TIME_KEYS - unused(old).length);
  if (!missing && prekeys.length === old.prekeys.length && kept.length === old.oneTime.length) return old;
  const added = Array.from({ length: missing }, () => ({ keys: agreementKeys(random(32)), usedAt: null, tags: [] }));
  return { prekeys, oneTime: [...kept, ...added] };
}

/** Notes that a handshake was accepted. */
export const markUsed = (old: Prekeys, used: OneTimeKey, tag: Bytes, nowMs: number): Prekeys => ({
  ...old,
  oneTime: old.oneTime.map((key) =>
    key === used ? { ...key, usedAt: key.usedAt ?? nowMs, tags: [...key.tags, tag] } : key,
  ),
});

/** The secrets that a handshake asks for, unless they are gone. */
export function findSecrets(own: Prekeys, prekey: Uint8Array, oneTime: Uint8Array) {
  const medium = own.prekeys.find((key) => equal(key.agreement.public, prekey));
  const single = own.oneTime.find((key) => equal(key.keys.public, oneTime));
  return medium && single && single.tags.length < MAX_USES ? { medium, single } : null;
}
