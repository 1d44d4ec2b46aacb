/** The account on this device: who it is, its name, and the secrets of the published keys. One record holds them all. */
import type { CoreIdentity } from '../actions';
import { anyText, bytes, count, optional, parse, personDid, print, record, unreadable } from './codec';
import { type Identity, identityFromSeed } from './identity';
import { type Prekeys, prekeysCodec } from './prekeys';

export type Account = {
  identity: Identity;
  nickname: string;
  createdAt: number;
  /** Null until they are needed: a start with the seed loads the stored ones right after. */
  prekeys: Prekeys | null;
};

const secretExport = record({
  version: count,
  did: personDid,
  nickname: anyText,
  created_at: count,
  seed: bytes(),
  prekeys: optional(prekeysCodec),
});
const VERSION = 1;

export const printAccount = ({ identity, nickname, createdAt, prekeys }: Account): string =>
  print(secretExport, {
    version: VERSION,
    did: identity.did,
    nickname,
    created_at: createdAt,
    seed: identity.seed,
    prekeys,
  });

export function readAccount(text: string): Account {
  const { version, did, seed, nickname, created_at: createdAt, prekeys } = parse(secretExport, text);
  if (version !== VERSION || (seed.length !== 32 && seed.length !== 64)) unreadable();
  const identity = identityFromSeed(seed);
  // A record that names another account than its seed gives is damaged.
  if (identity.did !== did) unreadable();
  return { identity, nickname, createdAt, prekeys: prekeys?.prekeys.length ? prekeys : null };
}

export const describeAccount = ({ identity, nickname, createdAt }: Account): string =>
  JSON.stringify({ did: identity.did, nickname, created_at: createdAt } satisfies CoreIdentity);
