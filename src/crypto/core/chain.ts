/**
 * A chain of message keys (Double Ratchet, section 2.2). Each step gives the key of one message and forgets how it was
 * made, so that who takes the device later cannot read what was read before. Pairwise sessions and group keys use it.
 */
import type { Bytes } from '../../foundation/bytes';
import { CoreError } from './CoreError';
import { bytes, count, record, type Value } from './codec';
import { BOX_LENGTH, equal, hkdf, hmac } from './primitives';

/** `n` is the number of the next message. */
export const chainCodec = record({ key: bytes(32), n: count });
export type Chain = Value<typeof chainCodec>;

/** The keys of messages that were overtaken, 32 bytes each, the first of them for message `first` of the chain `id`. */
export const skippedCodec = record({ id: bytes(), first: count, keys: bytes() });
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

/** Goes on to message `n` of the chain `id` and keeps the newest of the keys that it passes. */
export function skipTo(from: Chain, n: number, id: Bytes): { chain: Chain; skipped: Skipped[] } {
  if (n - from.n > MAX_STEPS) throw new CoreError('skipped-key window exceeded');
  const first = Math.max(from.n, n - MAX_SKIPPED);
  const keys = new Uint8Array(Math.max(0, n - first) * KEY);
  let chain = from;
  for (; chain.n < n; chain = nextOf(chain)) {
    if (chain.n >= first) keys.set(messageKeyOf(chain), (chain.n - first) * KEY);
  }
  return { chain, skipped: keys.length ? [{ id, first, keys }] : [] };
}

const indexOf = (skipped: readonly Skipped[], n: number, id: Bytes): number =>
  skipped.findIndex((run) => n >= run.first && n < run.first + run.keys.length / KEY && equal(run.id, id));
export const isSkipped = (skipped: readonly Skipped[], n: number, id: Bytes): boolean => indexOf(skipped, n, id) >= 0;

/** The key of message `n`, wherever it is, and what is left without it. */
export function takeKey(
  chain: Chain,
  skipped: readonly Skipped[],
  n: number,
  id: Bytes,
): { messageKey: Bytes; chain: Chain; skipped: readonly Skipped[] } {
  const at = indexOf(skipped, n, id);
  const run = skipped[at];
  if (run) {
    const offset = (n - run.first) * KEY;
    const rest = [
      { ...run, keys: run.keys.slice(0, offset) },
      { ...run, first: n + 1, keys: run.keys.slice(offset + KEY) },
    ].filter(({ keys }) => keys.length);
    const messageKey = run.keys.slice(offset, offset + KEY);
    return { messageKey, chain, skipped: [...skipped.slice(0, at), ...rest, ...skipped.slice(at + 1)] };
  }
  // Used before, or forgotten.
  if (n < chain.n) throw new CoreError('decryption failure or authentication tag mismatch');
  const passed = skipTo(chain, n, id);
  const { messageKey, next } = step(passed.chain);
  return { messageKey, chain: next, skipped: keepNewest([...skipped, ...passed.skipped]) };
}

function keepNewest(skipped: readonly Skipped[]): readonly Skipped[] {
  let spare = skipped.reduce((sum, run) => sum + run.keys.length / KEY, 0) - MAX_SKIPPED;
  if (spare <= 0) return skipped;
  return skipped.flatMap((run) => {
    const dropped = Math.min(Math.max(spare, 0), run.keys.length / KEY);
    spare -= dropped;
    const keys = run.keys.slice(dropped * KEY);
    return keys.length ? [{ ...run, first: run.first + dropped, keys }] : [];
  });
}
