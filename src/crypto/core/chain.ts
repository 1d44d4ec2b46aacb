/**
 * A chain of message keys (Double Ratchet, section 2.2). Each step gives the key of one message and forgets how it was
 * made, so that who takes the device later cannot read what was read before. Pairwise sessions and group keys use it.
 */
import type { Bytes } from '../../foundation/bytes';
import { CryptoError } from '../CryptoError';
import { bytes, count, list, record, type Value } from './codec';
import { BOX_LENGTH, concat, equal, hkdf, hmac } from './primitives';

/** `n` is the number of the next message. */
export const chainCodec = record({ key: bytes(32), n: count });
export type Chain = Value<typeof chainCodec>;

/** The keys of messages of the chain `id` that were overtaken: their numbers, and 32 bytes for each. */
export const skippedCodec = record({ id: bytes(), numbers: list(count), keys: bytes() });
export type Skipped = Value<typeof skippedCodec>;

const KEY = 32;
/** Much mail may wait, but nobody shall make us compute for minutes. */
const MAX_STEPS = 25_000;
const MAX_SKIPPED = 1_000;

const messageKeyOf = (chain: Chain): Bytes => hmac(chain.key, Uint8Array.of(1));
export const nextOf = (chain: Chain): Chain => ({ key: hmac(chain.key, Uint8Array.of(2)), n: chain.n + 1 });
export const step = (chain: Chain) => ({ messageKey: messageKeyOf(chain), next: nextOf(chain) });

/**
 * Key and nonce of one message. Its random id is mixed in: a device that was put back to an older state uses a message
 * key twice, but never encrypts two texts alike.
 */
export const boxOf = (messageKey: Uint8Array, messageId: Bytes, label: string): Bytes =>
  hkdf(messageKey, messageId, label, BOX_LENGTH);

/** Goes on to message `n` of the chain `id`, and adds the keys that it passes to those that are kept. */
export function skipTo(
  from: Chain,
  n: number,
  id: Bytes,
  kept: readonly Skipped[],
): { chain: Chain; skipped: readonly Skipped[] } {
  if (n - from.n > MAX_STEPS) throw new CryptoError('skipped-key window exceeded');
  const numbers: number[] = [];
  const keys: Bytes[] = [];
  let chain = from;
  for (; chain.n < n; chain = nextOf(chain)) {
    if (n - chain.n > MAX_SKIPPED) continue;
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

/** The key of message `n`, wherever it is, and what is left without it. */
export function takeKey(
  chain: Chain,
  skipped: readonly Skipped[],
  n: number,
  id: Bytes,
): { messageKey: Bytes; chain: Chain; skipped: readonly Skipped[] } {
  const entry = find(skipped, n, id);
  if (entry) {
    const at = entry.numbers.indexOf(n);
    const messageKey = entry.keys.slice(at * KEY, (at + 1) * KEY);
    const rest = without(entry, at, 1);
    return { messageKey, chain, skipped: skipped.flatMap((other) => (other === entry ? rest : other)) };
  }
  // Used before, or forgotten.
  if (n < chain.n) throw new CryptoError('decryption failure or authentication tag mismatch');
  const passed = skipTo(chain, n, id, skipped);
  return { messageKey: messageKeyOf(passed.chain), chain: nextOf(passed.chain), skipped: passed.skipped };
}

/** Nothing when no key is left. */
function without({ id, numbers, keys }: Skipped, from: number, length: number): Skipped[] {
  if (length === numbers.length) return [];
  const end = from + length;
  return [
    {
      id,
      numbers: [...numbers.slice(0, from), ...numbers.slice(end)],
      keys: concat(keys.subarray(0, from * KEY), keys.subarray(end * KEY)),
    },
  ];
}

/** The oldest chain comes first, and in it the oldest message. The same list when all may stay. */
export function keepNewest(skipped: readonly Skipped[]): readonly Skipped[] {
  let spare = skipped.reduce((sum, { numbers }) => sum + numbers.length, 0) - MAX_SKIPPED;
  if (spare <= 0) return skipped;
  return skipped.flatMap((entry) => {
    const dropped = Math.min(spare, entry.numbers.length);
    spare -= dropped;
    return dropped ? without(entry, 0, dropped) : entry;
  });
}
