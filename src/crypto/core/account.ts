/** The account on this device: its identity, nickname and the secrets of the published keys, stored in one record. */
import type { CoreIdentity } from '../actions';
import { anyText, bytes, count, failAsUnreadable, optional, parse, personDid, print, record } from './codec';
import { type Identity, identityFromSeed } from './identity';
import { type Prekeys, prekeysCodec } from './prekeys';

export type Account = {
  identity: Identity;
  nickname: string;
  createdAt: number;
  /**
   * The account's secret prekeys. Null until they are first needed, because making them takes long. Code that only computes the DID of a seed
   * never needs them.
   */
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
const ACCOUNT_RECORD_VERSION = 1;

export const printAccount = ({ identity, nickname, createdAt, prekeys }: Account): string =>
  print(secretExport, {
    version: ACCOUNT_RECORD_VERSION,
    did: identity.did,
    nickname,
    created_at: createdAt,
    seed: identity.seed,
    prekeys,
  });

export function readAccount(text: string): Account {
  const { version, did, seed, nickname, created_at: createdAt, prekeys } = parse(secretExport, text);
  if (version !== ACCOUNT_RECORD_VERSION || (seed.length !== 32 && seed.length !== 64)) failAsUnreadable();
  const identity = identityFromSeed(seed);
  // The seed gives another DID than the record says, so the record is damaged.
  if (identity.did !== did) failAsUnreadable();
  return { identity, nickname, createdAt, prekeys: prekeys?.prekeys.length ? prekeys : null };
}

export const describeAccount = ({ identity, nickname, createdAt }: Account): string =>
  JSON.stringify({ did: identity.did, nickname, created_at: createdAt } satisfies CoreIdentity);
