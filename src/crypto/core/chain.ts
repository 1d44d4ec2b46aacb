/**
 * A chain of message keys (Double Ratchet, section 2.2), used by pairwise sessions and group keys. Each step gives the
 * key of one message and deletes what it was derived from, so a thief of the device cannot decrypt earlier
 * messages.
 */
import type { Bytes } from '../../foundation/bytes';
import { CryptoError } from '../CryptoError';
import { bytes, count, list, record, type Value } from './codec';
import { CHACHA20_KEY_AND_NONCE_BYTES, concat, equal, hkdf, hmac } from './primitives';

/** The state of a key chain. `n` is the number of the next message. */
export const chainCodec = record({ key: bytes(32), n: count });
export type Chain = Value<typeof chainCodec>;

/**
 * Keys of messages that are still missing, although later messages of the chain `id` have arrived: the numbers of the
 * missing messages, and 32 bytes of key for each.
 */
export const skippedCodec = record({ id: bytes(), numbers: list(count), keys: bytes() });
export type Skipped = Value<typeof skippedCodec>;

const MESSAGE_KEY_BYTES = 32;
/**
 * The most messages of a chain that may still be missing when a later one arrives. Many messages may wait in a mailbox,
 * but a message with a huge number must not make the device compute keys for minutes.
 */
const REFUSE_MESSAGE_IF_MORE_EARLIER_ONES_MISSING_THAN = 25_000;
const MAX_KEYS_KEPT_FOR_MISSING_MESSAGES = 1_000;

const messageKeyOf = (chain: Chain): Bytes => hmac(chain.key, Uint8Array.of(1));
export const nextOf = (chain: Chain): Chain => ({ key: hmac(chain.key, Uint8Array.of(2)), n: chain.n + 1 });
export const step = (chain: Chain) => ({ messageKey: messageKeyOf(chain), next: nextOf(chain) });

/**
 * Key and nonce for encrypting one message. The random message id is part of the input: a device that was restored from
 * an older state uses message keys again, but must not encrypt two messages with the same key and nonce.
 */
export const keyAndNonceOf = (messageKey: Uint8Array, messageId: Bytes, label: string): Bytes =>
  hkdf(messageKey, messageId, label, CHACHA20_KEY_AND_NONCE_BYTES);

/** Advances the chain to message `n`, and adds the keys of the missing messages before it to `kept`. */
export function skipTo(
  from: Chain,
  n: number,
  id: Bytes,
  kept: readonly Skipped[],
): { chain: Chain; skipped: readonly Skipped[] } {
  if (n - from.n > REFUSE_MESSAGE_IF_MORE_EARLIER_ONES_MISSING_THAN)
    throw new CryptoError('skipped-key window exceeded');
  const numbers: number[] = [];
  const keys: Bytes[] = [];
  let chain = from;
  for (; chain.n < n; chain = nextOf(chain)) {
    if (n - chain.n > MAX_KEYS_KEPT_FOR_MISSING_MESSAGES) continue;
    numbers.push(chain.n);
    keys.push(messageKeyOf(chain));
  }
  if (!numbers.length) return { chain, skipped: kept };
  const mine = kept.find((entry) => equal(entry.id, id)) ?? { id, numbers: [], keys: new Uint8Array() };
  const more = { id, numbers: [...mine.numbers, ...numbers], keys: concat(mine.keys, ...keys) };
  return { chain, skipped: keepNewest([...kept.filter((entry) => entry !== mine), more]) };
}

const find = (skipped: readonly Skipped[], n: number, id: Bytes): Skipped | undefined =>
  skipped.find((entry) => entry.numbers.includes(n) && equal(entry.id, id));
export const isSkipped = (skipped: readonly Skipped[], n: number, id: Bytes): boolean => !!find(skipped, n, id);

/** Returns the key of message `n`, and the state of the chain and of the kept keys without that key. */
export function takeKey(
  chain: Chain,
  skipped: readonly Skipped[],
  n: number,
  id: Bytes,
): { messageKey: Bytes; chain: Chain; skipped: readonly Skipped[] } {
  const entry = find(skipped, n, id);
  if (entry) {
    const at = entry.numbers.indexOf(n);
    const messageKey = entry.keys.slice(at * MESSAGE_KEY_BYTES, (at + 1) * MESSAGE_KEY_BYTES);
    const rest = without(entry, at, 1);
    return { messageKey, chain, skipped: skipped.flatMap((other) => (other === entry ? rest : other)) };
  }
  // The key of this message was used before, or it was deleted because too many keys were kept.
  if (n < chain.n) throw new CryptoError('decryption failure or authentication tag mismatch');
  const passed = skipTo(chain, n, id, skipped);
  return { messageKey: messageKeyOf(passed.chain), chain: nextOf(passed.chain), skipped: passed.skipped };
}

/** Removes `length` keys, beginning at position `from`, from a list of keys for missing messages. The result is empty if none is left. */
function without({ id, numbers, keys }: Skipped, from: number, length: number): Skipped[] {
  if (length === numbers.length) return [];
  const end = from + length;
  return [
    {
      id,
      numbers: [...numbers.slice(0, from), ...numbers.slice(end)],
      keys: concat(keys.subarray(0, from * MESSAGE_KEY_BYTES), keys.subarray(end * MESSAGE_KEY_BYTES)),
    },
  ];
}

/**
 * If there are too many keys of missing messages, deletes the oldest ones, which are at the beginning of the list. Returns the same list if
 * nothing was deleted.
 */
export function keepNewest(skipped: readonly Skipped[]): readonly Skipped[] {
  let excess = skipped.reduce((sum, { numbers }) => sum + numbers.length, 0) - MAX_KEYS_KEPT_FOR_MISSING_MESSAGES;
  if (excess <= 0) return skipped;
  return skipped.flatMap((entry) => {
    const dropped = Math.min(excess, entry.numbers.length);
    excess -= dropped;
    return dropped ? without(entry, 0, dropped) : entry;
  });
}
