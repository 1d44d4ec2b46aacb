/**
 * The secret keys of a published key bundle, by which others can write to a person who is offline: a medium-term X25519
 * key with an ML-KEM key beside it, and one-time X25519 keys.
 */
import type { Bytes } from '../../foundation/bytes';
import { bytes, count, list, optional, record, type Value } from './codec';
import { agreementKeys } from './curves';
import { equal, keyPair, ML_KEM_BYTES, type RandomBytes } from './primitives';

const DAY_MS = 86_400_000;
/** Replaced medium-term keys are still needed for a while: messages wait up to 30 days in a mailbox, and key bundles are cached. */
const REPLACED_PREKEY_LIFETIME_MS = 30 * DAY_MS;
/** Used one-time keys are still needed for a while: everybody gets the whole key bundle, so two people may pick the same one. */
const USED_ONE_TIME_KEY_LIFETIME_MS = 7 * DAY_MS;
/**
 * Limits the used one-time keys that are kept. Strangers can begin any number of sessions, and each time all kept keys
 * are stored again.
 */
const MAX_KEPT_USED_ONE_TIME_KEYS = 1_000;
const PUBLISHED_ONE_TIME_KEY_COUNT = 50;
/** A one-time key is refused after this many handshakes. A few people may pick the same key by chance, but not so many. */
const MAX_HANDSHAKES_WITH_SAME_ONE_TIME_KEY = 100;

const prekey = record({ agreement: keyPair, kemSeed: bytes(ML_KEM_BYTES.seed), replacedAt: optional(count) });
const oneTimeKey = record({
  keys: keyPair,
  /**
   * When the one-time key was first used. `tags` identify the handshakes that used it, so that none of them can begin a
   * second session.
   */
  usedAt: optional(count),
  tags: list(bytes(8)),
});
export const prekeysCodec = record({ prekeys: list(prekey), oneTime: list(oneTimeKey) });

export type Prekey = Value<typeof prekey>;
export type OneTimeKey = Value<typeof oneTimeKey>;
/** All secret prekeys of a device. In `prekeys`, the newest is first. */
export type Prekeys = Value<typeof prekeysCodec>;

const newPrekey = (random: RandomBytes): Prekey => ({
  agreement: agreementKeys(random(32)),
  kemSeed: random(ML_KEM_BYTES.seed),
  replacedAt: null,
});

export const createPrekeys = (random: RandomBytes, nowMs: number): Prekeys =>
  refresh({ prekeys: [newPrekey(random)], oneTime: [] }, random, nowMs);

export const unused = (prekeys: Prekeys): readonly OneTimeKey[] => prekeys.oneTime.filter((key) => key.usedAt === null);

export const rotate = (old: Prekeys, random: RandomBytes, nowMs: number): Prekeys => ({
  ...old,
  prekeys: [newPrekey(random), ...old.prekeys.map((key) => ({ ...key, replacedAt: key.replacedAt ?? nowMs }))],
});

/**
 * Whether `since` is less than `ms` away from now, in either direction. A time far in the future was stored while the clock was wrong: without
 * this rule, a secret key with that time would be kept for years.
 */
export const isWithin = (ms: number, since: number, nowMs: number): boolean => Math.abs(nowMs - since) < ms;

/** Deletes expired keys and replaces used one-time keys. Returns the same object if there was nothing to do. */
export function refresh(old: Prekeys, random: RandomBytes, nowMs: number): Prekeys {
  const prekeys = old.prekeys.filter(
    ({ replacedAt }) => replacedAt === null || isWithin(REPLACED_PREKEY_LIFETIME_MS, replacedAt, nowMs),
  );
  const used = old.oneTime.filter(
    ({ usedAt }) => usedAt !== null && isWithin(USED_ONE_TIME_KEY_LIFETIME_MS, usedAt, nowMs),
  );
  const kept = [...used.slice(-MAX_KEPT_USED_ONE_TIME_KEYS), ...unused(old)];
  const missing = Math.max(0, PUBLISHED_ONE_TIME_KEY_COUNT - unused(old).length);
  if (!missing && prekeys.length === old.prekeys.length && kept.length === old.oneTime.length) return old;
  const added = Array.from({ length: missing }, () => ({ keys: agreementKeys(random(32)), usedAt: null, tags: [] }));
  return { prekeys, oneTime: [...kept, ...added] };
}

/** Marks the one-time key of an accepted handshake as used. */
export const markUsed = (old: Prekeys, used: OneTimeKey, tag: Bytes, nowMs: number): Prekeys => ({
  ...old,
  oneTime: old.oneTime.map((key) =>
    key === used ? { ...key, usedAt: key.usedAt ?? nowMs, tags: [...key.tags, tag] } : key,
  ),
});

/**
 * The secret keys that belong to the public keys named in a handshake. Null if they were deleted, or if the one-time key was already used
 * in too many handshakes.
 */
export function findSecrets(own: Prekeys, prekey: Uint8Array, oneTime: Uint8Array) {
  const medium = own.prekeys.find((key) => equal(key.agreement.public, prekey));
  const single = own.oneTime.find((key) => equal(key.keys.public, oneTime));
  return medium && single && single.tags.length < MAX_HANDSHAKES_WITH_SAME_ONE_TIME_KEY ? { medium, single } : null;
}
