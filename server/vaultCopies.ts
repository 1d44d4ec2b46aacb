/**
 * Encrypted copies of accounts, from which somebody comes back with handle and password alone. A copy may hold the only
 * trace of a recovery phrase, so the question of every line here is who may replace it.
 */
import { timingSafeEqual } from 'node:crypto';
import type { Did } from '../src/foundation/records';
import type { Allowances } from './allowances';
import type { Chores } from './chores';
import { sha256 } from './credentials';
import { type Directory, plainText } from './directory';
import { createQuota } from './limits';
import type { Sqlite } from './store/sqlite/sqliteStore';

/** A copy without its content, which is up to 1 MB: that is read for the one copy that opens. */
type Copy = { rowid: number; did: Did; nickname: string; token_hash: string; password_set_at: number | null };
export type VaultUpload = {
  handle: string;
  did: Did;
  nickname: unknown;
  authToken: string;
  blob: string;
  /** When the uploading device set the password, 0 when it did not. Older versions of the app do not say. */
  passwordSetAt: number | undefined;
};
export type Fetched = { encrypted_blob: string; nickname: string } | 'none' | 'wrong token' | 'too many tries';

const KEPT_MS = 30 * 86_400_000;
/** Accounts with a copy under one handle that nobody has registered. Whoever registers it is not counted. */
const MOST_CLAIMANTS = 5;
/** From one address. */
const MOST_WRONG = 10;
/** For one handle: more than one address may use up, so that nobody keeps the owner out by guessing. */
const MOST_WRONG_FROM_ALL = 50;
const WRONG_WINDOW_MS = 15 * 60_000;

type Gone = { did: Did; bytes: number };

type Deps = { sqlite: Sqlite; allowances: Allowances; directory: Directory; chores: Chores; now(): number };

export function createVaultCopies({ sqlite, allowances, directory, chores, now }: Deps) {
  const copies = 'SELECT rowid, did, nickname, token_hash, password_set_at FROM vault_copies WHERE quor_id = ?';
  const current = sqlite.read<Copy>(`${copies} AND replaced_at IS NULL`);
  const replaced = sqlite.read<Copy>(`${copies} AND replaced_at > ? ORDER BY replaced_at DESC`);
  const contentOf = sqlite.read<{ encrypted_blob: string }>('SELECT encrypted_blob FROM vault_copies WHERE rowid = ?');
  const claimants = sqlite.read<{ people: number; known: number | null }>(
    'SELECT count(DISTINCT did) AS people, max(did = ?) AS known FROM vault_copies WHERE quor_id = ?',
  );
  // One per owner: the account is uploaded again at every change of its contacts.
  const gone = 'RETURNING did, octet_length(encrypted_blob) AS bytes';
  const forgetOlder = sqlite.take<Gone>(
    `DELETE FROM vault_copies WHERE quor_id = ? AND did = ? AND replaced_at IS NOT NULL ${gone}`,
  );
  const retire = sqlite.write('UPDATE vault_copies SET replaced_at = ? WHERE rowid = ?');
  const insert = sqlite.write('INSERT INTO vault_copies VALUES (?, ?, ?, ?, ?, ?, NULL, ?)');
  const withFriends = sqlite.read<{ encrypted_blob: string }>(
    'SELECT encrypted_blob FROM vault_copies WHERE did = ? AND password_set_at IS NULL ORDER BY filed_at DESC LIMIT 1',
  );
  const forget = sqlite.take<Gone>(
    `DELETE FROM vault_copies WHERE rowid IN (SELECT rowid FROM vault_copies WHERE replaced_at <= ? LIMIT 10) ${gone}`,
  );
  const giveBack = (copies: Gone[]) => {
    for (const { did, bytes } of copies) allowances.use(did, -bytes);
  };
  // Half the tokens' worth lies in this limit: they are made from passwords.
  const wrongFrom = createQuota(MOST_WRONG, WRONG_WINDOW_MS, now);
  const wrongFor = createQuota(MOST_WRONG_FROM_ALL, WRONG_WINDOW_MS, now);

  // The token stands for the password, so only its hash is kept.
  const hashOf = (token: string) => sha256(token).digest('hex');
  const matches = (copy: Copy, token: string) =>
    timingSafeEqual(Buffer.from(copy.token_hash, 'hex'), sha256(token).digest());

  function isCrowded(handle: string, did: Did): boolean {
    const { people, known } = claimants.one(did, handle)!;
    return !known && people >= MOST_CLAIMANTS;
  }

  // In small helpings, since everybody waits meanwhile.
  chores.every(10_000, () => giveBack(forget(now() - KEPT_MS)));

  return {
    /** `bearer` is the DID that the request proves, if any: the first upload of a new account comes before its first login. */
    put(
      { handle, did, nickname, authToken, blob, passwordSetAt }: VaultUpload,
      bearer: Did | undefined,
    ): 'filed' | 'unproven' | 'taken' | 'another password' | 'no room left' {
      const old = current.one(handle);
      const owner = directory.find(handle)?.did;
      if (bearer !== undefined) {
        if (bearer !== did) return 'unproven';
        if (owner && owner !== did) return 'taken';
        if (!owner && isCrowded(handle, did)) return 'taken';
      } else if (old ? old.did !== did || !matches(old, authToken) : owner) return 'unproven';
      // A device that still has the former password must not bring it back. No clock is ahead of ours.
      const setAt = Math.min(passwordSetAt ?? 0, now());
      const knownSetAt = (old?.did === did && old.password_set_at) || 0;
      if (old?.did === did && !matches(old, authToken) && setAt <= knownSetAt) return 'another password';
      if (bearer !== undefined) {
        // Nobody fills another one's room: without a proof the address has a limit.
        if (!allowances.hasRoom(did, blob.length)) return 'no room left';
        allowances.use(did, blob.length);
      }
      if (old) {
        giveBack(forgetOlder(handle, old.did));
        retire(now(), old.rowid);
      }
      insert(
        handle,
        did,
        plainText(nickname, 24),
        hashOf(authToken),
        blob,
        now(),
        passwordSetAt === undefined ? null : Math.max(setAt, knownSetAt),
      );
      return 'filed';
    },

    /** The newest that may hold friends. */
    withFriends: (did: Did) => withFriends.one(did)?.encrypted_blob,

    fetch(handle: string, authToken: string, address: string): Fetched {
      if (wrongFrom.isSpent(address) || wrongFor.isSpent(handle)) return 'too many tries';
      const newest = current.one(handle);
      if (!newest) return 'none';
      // A copy that somebody else's replaced still opens for its owner; the owner's own older password does not.
      const others = replaced.all(handle, now() - KEPT_MS).filter((copy) => copy.did !== newest.did);
      const found = [newest, ...others].find((copy) => matches(copy, authToken));
      if (found) return { ...contentOf.one(found.rowid)!, nickname: found.nickname };
      wrongFrom.add(address);
      wrongFor.add(handle);
      return 'wrong token';
    },
  };
}
export type VaultCopies = ReturnType<typeof createVaultCopies>;
