/**
 * Encrypted copies of accounts, from which somebody comes back with handle and password alone. A copy may hold the only
 * trace of a recovery phrase, so the question of every line here is who may replace it.
 */
import { timingSafeEqual } from 'node:crypto';
import { MAX_NICKNAME_LENGTH } from '../src/foundation/nickname';
import { createQueues } from '../src/foundation/queues';
import type { Did } from '../src/foundation/records';
import { surroundingsOf } from './addresses';
import type { Allowances } from './allowances';
import type { Chores } from './chores';
import type { Clock } from './clock';
import { sha256 } from './credentials';
import { findHandle, plainText } from './directory';
import { createHomes } from './homes';
import { createAddressQuota, createQuota } from './rates';
import type { Siblings } from './siblings';
import { one, type Query, type Store, type Value } from './store/store';

/** A copy without its content, which is up to 1 MB: that is read for the one copy that opens. */
type Copy = { did: Did; nickname: string; token_hash: string; password_set_at: number | null; is_counted: number };
export type VaultUpload = {
  handle: string;
  did: Did;
  nickname: unknown;
  authToken: string;
  blob: string;
  /** When the uploading device set the password, 0 when it did not. Older versions of the app do not say. */
  passwordSetAt: number | undefined;
};
type Refusal = 'unproven' | 'taken' | 'another password' | 'no room left';
export type Fetched = { encrypted_blob: string; nickname: string } | 'none' | 'wrong token' | 'too many tries';

const KEPT_MS = 30 * 86_400_000;
/** Accounts with a copy under one handle that nobody has registered. Whoever registers it is not counted. */
const MOST_CLAIMANTS = 5;
/** Handles under which one person has copies without having registered them: the newest copy is looked for among all. */
const MOST_UNCLAIMED = 20;
/** From one address. */
const MOST_WRONG = 10;
/** One handle may be tried so often from everywhere. Its owner still comes in from where they have been before. */
const MOST_WRONG_FROM_ALL = 50;
const WRONG_WINDOW_MS = 15 * 60_000;

type Gone = { did: Did; bytes: number; is_counted: number };

type Deps = { store: Store; siblings: Siblings; allowances: Allowances; chores: Chores; clock: Clock };

export function createVaultCopies({ store, siblings, allowances, chores, clock }: Deps) {
  const { query, alone } = store;
  const homes = createHomes({ store, chores, clock });
  const { now } = clock;
  const countedOf = (copies: Gone[]) => copies.filter(({ is_counted }) => Number(is_counted));
  const giveBack = (copies: Gone[]) => {
    for (const { did, bytes } of countedOf(copies)) allowances.use(did, -bytes, true);
  };
  async function remove(which: string, ask: Query, ...values: Value[]): Promise<Gone[]> {
    const copies = await ask<Gone>(
      `DELETE FROM vault_copies WHERE ${which} RETURNING did, octet_length(encrypted_blob) AS bytes, is_counted`,
      ...values,
    );
    for (const { did, bytes } of countedOf(copies)) await allowances.note(ask, did, -bytes);
    return copies;
  }
  // Half the tokens' worth lies in this limit: they are made from passwords.
  const wrongFrom = createAddressQuota(MOST_WRONG, WRONG_WINDOW_MS, now);
  const wrongFor = createQuota(MOST_WRONG_FROM_ALL, WRONG_WINDOW_MS, now);
  /** Wrong tries for one handle from one place. */
  const wrongThere = createQuota(MOST_WRONG, WRONG_WINDOW_MS, now);
  const placeOf = (handle: string, address: string) => `${handle} ${surroundingsOf(address)}`;
  const countWrong = (handle: string, address: string) => {
    wrongFrom.add(address);
    wrongFor.add(handle);
    wrongThere.add(placeOf(handle, address));
  };
  siblings.hear('wrong token', (text) => countWrong(...(JSON.parse(text) as [string, string])));
  const inTurnOf = createQueues();

  // The token stands for the password, so only its hash is kept.
  const hashOf = (token: string) => sha256(token).digest('hex');
  const matches = (copy: Copy, token: string) =>
    timingSafeEqual(Buffer.from(copy.token_hash, 'hex'), sha256(token).digest());

  /** The newest first. */
  const copiesOf = (handle: string, ask: Query) =>
    ask<Copy>(
      `SELECT did, nickname, token_hash, password_set_at, is_counted FROM vault_copies
      WHERE quor_id = ? AND (replaced_at IS NULL OR replaced_at > ?) ORDER BY replaced_at IS NOT NULL, replaced_at DESC`,
      handle,
      clock.earliest() - KEPT_MS,
    );

  async function isCrowded(handle: string, did: Did, ask: Query): Promise<boolean> {
    const claimants = await ask<{ did: Did }>('SELECT DISTINCT did FROM vault_copies WHERE quor_id = ?', handle);
    return claimants.length >= MOST_CLAIMANTS && !claimants.some((one) => one.did === did);
  }

  /** Nobody keeps somebody out by copies in their name: those count apart that prove nothing. */
  async function hasMany({ did, handle }: VaultUpload, isProven: boolean, ask: Query): Promise<boolean> {
    const unclaimed = await ask(
      `SELECT DISTINCT quor_id FROM vault_copies WHERE did = ? AND quor_id <> ?
       AND quor_id NOT IN (SELECT quor_id FROM handles WHERE did = ?) AND is_counted = ?`,
      did,
      handle,
      did,
      Number(isProven),
    );
    return unclaimed.length >= MOST_UNCLAIMED;
  }

  /** In the place of the newest one, if this person may. Answers which copies had to go for it. */
  async function file(upload: VaultUpload, isProven: boolean, hasRoom: boolean, ask: Query): Promise<Gone[] | Refusal> {
    const { handle, did, nickname, authToken, blob, passwordSetAt } = upload;
    const [old] = await copiesOf(handle, ask);
    const owner = (await findHandle(ask, handle))?.did;
    if (isProven) {
      if (owner && owner !== did) return 'taken';
      if (!owner && (await isCrowded(handle, did, ask))) return 'taken';
    } else if (old ? old.did !== did || !matches(old, authToken) : owner) return 'unproven';
    // A device that still has the former password must not bring it back. No clock is ahead of ours.
    const setAt = Math.min(passwordSetAt ?? 0, now());
    // One that is to come was set by a clock that was ahead, and says nothing.
    // Nor does one that anybody may have filed keep its owner out.
    const isOwn = old?.did === did && (!isProven || Number(old.is_counted) === 1);
    const known = isOwn ? (old.password_set_at ?? 0) : 0;
    const knownSetAt = known > now() ? 0 : known;
    if (isOwn && !matches(old, authToken) && setAt <= knownSetAt) return 'another password';
    if (!hasRoom || (!owner && (await hasMany(upload, isProven, ask)))) return 'no room left';
    // One per owner: the account is uploaded again at every change of its contacts.
    const older = await remove('quor_id = ? AND did = ? AND replaced_at IS NOT NULL', ask, handle, old?.did ?? '');
    await ask('UPDATE vault_copies SET replaced_at = ? WHERE quor_id = ? AND replaced_at IS NULL', now(), handle);
    await ask(
      `INSERT INTO vault_copies (quor_id, did, nickname, token_hash, encrypted_blob, filed_at, password_set_at, is_counted)
      VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
      handle,
      did,
      plainText(nickname, MAX_NICKNAME_LENGTH),
      hashOf(authToken),
      blob,
      now(),
      passwordSetAt === undefined ? null : Math.max(setAt, knownSetAt),
      Number(isProven),
    );
    if (isProven) await allowances.note(ask, did, Buffer.byteLength(blob));
    return older;
  }

  async function open(handle: string, authToken: string): Promise<Exclude<Fetched, 'too many tries'>> {
    const [newest, ...replaced] = await copiesOf(handle, query);
    if (!newest) return 'none';
    // A copy that somebody else's replaced still opens for its owner; the owner's own older password does not.
    const others = replaced.filter((copy) => copy.did !== newest.did);
    const found = [newest, ...others].find((copy) => matches(copy, authToken));
    if (!found) return 'wrong token';
    const content = await one(
      query<{ encrypted_blob: string }>(
        `SELECT encrypted_blob FROM vault_copies WHERE quor_id = ? AND did = ? AND token_hash = ?
        ORDER BY replaced_at IS NOT NULL, filed_at DESC LIMIT 1`,
        handle,
        found.did,
        found.token_hash,
      ),
    );
    // It was replaced in this moment, under another password.
    return content ? { ...content, nickname: found.nickname } : 'wrong token';
  }

  async function isAtHome(handle: string, address: string): Promise<boolean> {
    const owner = await findHandle(query, handle);
    return owner !== undefined && homes.knows(owner.did, address);
  }

  /** Neither strangers elsewhere nor neighbours who guess at others keep an owner out. */
  const mayNotTry = async (handle: string, address: string) =>
    wrongThere.isSpent(placeOf(handle, address)) ||
    ((wrongFrom.isSpent(address) || wrongFor.isSpent(handle)) && !(await isAtHome(handle, address)));

  const isOld = 'replaced_at <= ?';
  // Anybody can file one under a handle that nobody has.
  const isUnclaimed =
    'replaced_at IS NULL AND filed_at <= ? AND NOT EXISTS (SELECT 1 FROM handles WHERE handles.quor_id = vault_copies.quor_id)';
  // In small helpings, since everybody waits meanwhile.
  chores.every(10_000, async () => {
    const before = clock.earliest() - KEPT_MS;
    for (const which of [isOld, isUnclaimed])
      giveBack(
        await alone('old vault copies', (ask) =>
          remove(
            `${which} AND quor_id IN (SELECT quor_id FROM vault_copies WHERE ${which} LIMIT 10)`,
            ask,
            before,
            before,
          ),
        ),
      );
  });

  return {
    /** `bearer` is the DID that the request proves, if any: the first upload of a new account comes before its first login. */
    async put(upload: VaultUpload, bearer: Did | undefined): Promise<'filed' | Refusal> {
      const { did, handle, blob } = upload;
      const isProven = bearer === did;
      if (bearer !== undefined && !isProven) return 'unproven';
      // Nobody fills another one's room: without a proof the address has a limit.
      const bytes = Buffer.byteLength(blob);
      const hasRoom = !isProven || allowances.hasRoom(did, bytes);
      const filed = await alone(`vault copy ${handle}`, (ask) => file(upload, isProven, hasRoom, ask));
      if (typeof filed === 'string') return filed;
      if (isProven) allowances.use(did, bytes, true);
      giveBack(filed);
      return 'filed';
    },

    noteHome: homes.note,

    /** The newest that may hold friends. */
    async withFriends(did: Did): Promise<string | undefined> {
      const copy = await one(
        query<{ encrypted_blob: string }>(
          // Under a handle that nobody has, anybody may have filed one in their name.
          `SELECT encrypted_blob FROM vault_copies WHERE did = ? AND password_set_at IS NULL
          ORDER BY quor_id IN (SELECT quor_id FROM handles WHERE did = ?) DESC, filed_at DESC LIMIT 1`,
          did,
          did,
        ),
      );
      return copy?.encrypted_blob;
    },

    /** In turn, or many tries would be judged before the first of them counts. What is refused anyway holds up no owner there. */
    fetch: async (handle: string, authToken: string, address: string): Promise<Fetched> => {
      if (await mayNotTry(handle, address)) return 'too many tries';
      return inTurnOf(address, () =>
        inTurnOf(handle, async () => {
          if (await mayNotTry(handle, address)) return 'too many tries';
          const fetched = await open(handle, authToken);
          if (fetched !== 'wrong token') return fetched;
          countWrong(handle, address);
          siblings.tell('wrong token', JSON.stringify([handle, address]));
          return fetched;
        }),
      );
    },
  };
}
export type VaultCopies = ReturnType<typeof createVaultCopies>;
