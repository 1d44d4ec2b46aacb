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
import type { Sources } from './sources';
import { one, type Query, type Store, type Value } from './store/store';
import { storedLimits } from './storedLimits';

/** A copy without its content, which is up to 1 MB: that is read for the one copy that opens. */
type Copy = { did: Did; nickname: string; token_hash: string; password_set_at: number; is_counted: number };
type Filed = Copy & { quor_id: string };
export type VaultUpload = {
  handle: string;
  did: Did;
  nickname: unknown;
  authToken: string;
  blob: string;
  /** When the password was set, 0 where its device does not know. */
  passwordSetAt: number;
};
type Refusal = 'unproven' | 'taken' | 'another password' | 'no room left';
export type Fetched =
  { encrypted_blob: string; nickname: string; password_set_at: number } | 'none' | 'wrong token' | 'too many tries';

const KEPT_MS = 30 * 86_400_000;
/** Accounts with a copy under one handle that nobody has registered. Whoever registers it is not counted. */
const MOST_CLAIMANTS = 5;
/** What a copy takes besides its content, and under how many handles one person has one without having registered them. */
const { bytes: ROW_BYTES, most: MOST_UNCLAIMED } = storedLimits.vault_copies;
/** Handles of one person under which no former password is taken again. */
const { bytes: ENDED_BYTES, most: MOST_ENDED } = storedLimits.ended_passwords;
const roomOf = (blob: string) => Buffer.byteLength(blob) + ROW_BYTES;
/** From one address. */
const MOST_WRONG = 10;
/** One handle may be tried so often from everywhere. Its owner still comes in from where they have been before. */
const MOST_WRONG_FROM_ALL = 50;
const WRONG_WINDOW_MS = 15 * 60_000;

type Gone = { did: Did; bytes: number; is_counted: number };
/** `setAt`: when its password was set, 0 where nobody has said so. `gone` had to go for it. */
type Taken = { setAt: number; gone: Gone[] };

type Deps = {
  store: Store;
  siblings: Siblings;
  allowances: Allowances;
  sources: Pick<Sources, 'add' | 'hasRoom'>;
  chores: Chores;
  clock: Clock;
};

export function createVaultCopies({ store, siblings, allowances, sources, chores, clock }: Deps) {
  const { query, alone } = store;
  const homes = createHomes({ store, sources, chores, clock });
  const { now } = clock;
  const countedOf = (copies: Gone[]) => copies.filter(({ is_counted }) => Number(is_counted));
  const giveBack = (copies: Gone[]) => {
    for (const { did, bytes } of countedOf(copies)) allowances.use(did, -bytes, true);
  };
  async function remove(which: string, ask: Query, ...values: Value[]): Promise<Gone[]> {
    const copies = await ask<Gone>(
      `DELETE FROM vault_copies WHERE ${which} RETURNING did, octet_length(encrypted_blob) + ${ROW_BYTES} AS bytes, is_counted`,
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
  /** The owner only mistyped their password. Without this, a class that signs in on new laptops would lock itself out. */
  const takeBackWrong = (handle: string, address: string) => {
    const place = placeOf(handle, address);
    const counted = wrongThere.countedFor(place);
    wrongFrom.takeBack(address, counted);
    wrongFor.takeBack(handle, counted);
    wrongThere.takeBack(place, counted);
  };
  const onTry = { 'wrong token': countWrong, 'right token': takeBackWrong };
  type Try = keyof typeof onTry;
  for (const which of Object.keys(onTry) as Try[])
    siblings.hear(which, (text) => onTry[which](...(JSON.parse(text) as [string, string])));
  const noteTry = (which: Try, handle: string, address: string) => {
    onTry[which](handle, address);
    siblings.tell(which, JSON.stringify([handle, address]));
  };
  const inTurnOf = createQueues();

  // The token stands for the password, so only its hash is kept.
  const hashOf = (token: string) => sha256(token).digest('hex');
  const matches = (copy: Copy, token: string) =>
    timingSafeEqual(Buffer.from(copy.token_hash, 'hex'), sha256(token).digest());

  /** The newest first, and of each person the newest alone: their older ones opened with a former password. */
  async function copiesOf(handle: string, ask: Query): Promise<Copy[]> {
    const copies = await ask<Copy>(
      `SELECT did, nickname, token_hash, password_set_at, is_counted FROM vault_copies
      WHERE quor_id = ? AND (replaced_at IS NULL OR replaced_at > ?) ORDER BY replaced_at IS NOT NULL, replaced_at DESC`,
      handle,
      clock.earliest() - KEPT_MS,
    );
    return copies.filter(({ did }, i) => copies.findIndex((copy) => copy.did === did) === i);
  }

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

  /** A date that is to come was set by a clock that was ahead, and says nothing. */
  const past = (date = 0): number => (date <= now() ? date : 0);

  /**
   * Whether somebody who has proved who they are brings a password that is newer than all that they filed, one that holds, or a former
   * one.
   */
  async function judge({ handle, did, authToken }: VaultUpload, setAt: number, ask: Query) {
    // What anybody may have filed keeps no owner out.
    const filed = await ask<Filed>(
      `SELECT quor_id, token_hash, password_set_at FROM vault_copies WHERE did = ? AND is_counted = 1
      ORDER BY replaced_at IS NOT NULL, filed_at DESC`,
      did,
    );
    const ended = await ask<{ quor_id: string; set_at: number }>(
      'SELECT quor_id, set_at FROM ended_passwords WHERE did = ?',
      did,
    );
    const newest = Math.max(
      0,
      ...[...filed.map((one) => one.password_set_at), ...ended.map((one) => one.set_at)].map(past),
    );
    if (setAt > newest) return 'newer';
    const there = filed.find((one) => one.quor_id === handle);
    if (there && matches(there, authToken)) return 'known';
    // Without a date they bring the password along to a new handle.
    if (!setAt) return there || ended.some((one) => one.quor_id === handle) ? 'former' : 'known';
    return setAt === newest && past(there?.password_set_at) < setAt ? 'known' : 'former';
  }

  /**
   * Whoever saw a former password opens nothing with it, under no handle that its owner ever had. `setAt` is when the one that holds was
   * set. Copies without a date may have the same, but not when it is new.
   */
  async function endFormer(did: Did, setAt: number, isNew: boolean, ask: Query): Promise<Gone[]> {
    // A clock that was ahead has been set right since: one day those dates would pass for newer ones.
    if (isNew) await ask('UPDATE ended_passwords SET set_at = ? WHERE did = ? AND set_at > ?', setAt, did, setAt);
    const isFormer = 'did = ? AND password_set_at BETWEEN ? AND ?';
    const former = [did, isNew ? 0 : 1, isNew ? Number.MAX_SAFE_INTEGER : setAt - 1];
    const ended = await ask(
      `INSERT INTO ended_passwords (did, quor_id, set_at)
      SELECT DISTINCT did, quor_id, CAST(? AS BIGINT) FROM vault_copies WHERE is_counted = 1 AND ${isFormer}
      ON CONFLICT (did, quor_id) DO UPDATE SET set_at = excluded.set_at RETURNING quor_id`,
      setAt,
      ...former,
    );
    if (ended.length)
      await ask(
        `DELETE FROM ended_passwords WHERE did = ? AND quor_id NOT IN (
          SELECT quor_id FROM ended_passwords WHERE did = ? ORDER BY set_at DESC LIMIT ${MOST_ENDED})`,
        did,
        did,
      );
    sources.add(did, ended.length * ENDED_BYTES);
    return remove(isFormer, ask, ...former);
  }

  /** In the place of the newest one, if this person may. Without a proof it takes only a handle that is free. */
  async function file(upload: VaultUpload, isProven: boolean, hasRoom: boolean, ask: Query): Promise<Taken | Refusal> {
    const { handle, did, nickname, authToken, blob, passwordSetAt } = upload;
    const copies = await copiesOf(handle, ask);
    const owner = (await findHandle(ask, handle))?.did;
    if (isProven) {
      if (owner && owner !== did) return 'taken';
      if (!owner && (await isCrowded(handle, did, ask))) return 'taken';
      // Comparing the password here would let anybody guess it.
    } else if (owner || copies.length) return 'unproven';
    // No clock is ahead of ours.
    const setAt = Math.min(passwordSetAt, now());
    // A device that still has the former password must not bring it back.
    const password = isProven ? await judge(upload, setAt, ask) : 'known';
    if (password === 'former') return 'another password';
    if (!hasRoom || (!owner && (await hasMany(upload, isProven, ask)))) return 'no room left';
    const same = copies.find((copy) => copy.did === did && matches(copy, authToken));
    const heldSince = Math.max(setAt, past(same?.password_set_at));
    const gone = isProven ? await endFormer(did, heldSince, password === 'newer', ask) : [];
    gone.push(...(await remove('quor_id = ? AND did = ?', ask, handle, did)));
    // Another one's, which still opens for them.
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
      heldSince,
      Number(isProven),
    );
    if (isProven) await allowances.note(ask, did, roomOf(blob));
    return { setAt: heldSince, gone };
  }

  async function open(handle: string, authToken: string, address: string): Promise<Exclude<Fetched, 'too many tries'>> {
    const copies = await copiesOf(handle, query);
    if (!copies.length) return 'none';
    // One that somebody else's replaced still opens for its owner.
    const found = copies.find((copy) => matches(copy, authToken));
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
    if (!content) return 'wrong token';
    // With a copy beside somebody else's, its owner could otherwise guess at that one without end.
    if (copies.length === 1) noteTry('right token', handle, address);
    return { ...content, nickname: found.nickname, password_set_at: past(found.password_set_at) };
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
    async put(upload: VaultUpload, bearer: Did | undefined): Promise<Pick<Taken, 'setAt'> | Refusal> {
      const { did, handle, blob } = upload;
      const isProven = bearer === did;
      if (bearer !== undefined && !isProven) return 'unproven';
      // Nobody fills another one's room: without a proof the address has a limit.
      const bytes = roomOf(blob);
      const hasRoom = !isProven || allowances.hasRoom(did, bytes);
      // All copies of this person may go for it, and somebody else may take the handle in the same moment.
      const names = [`vault copies of ${did}`, `vault copy ${handle}`];
      const filed = await alone(names, (ask) => file(upload, isProven, hasRoom, ask));
      if (typeof filed === 'string') return filed;
      if (isProven) allowances.use(did, bytes, true);
      giveBack(filed.gone);
      return filed;
    },

    /** The copy that the newest password opens, of those that this person has proved to be theirs; the one under `handle`, if several are. */
    newest: (did: Did, handle = ''): Promise<Pick<Filed, 'quor_id' | 'password_set_at'> | undefined> =>
      one(
        query<Filed>(
          `SELECT quor_id, password_set_at FROM vault_copies WHERE did = ? AND is_counted = 1
          ORDER BY password_set_at DESC, quor_id = ? DESC, filed_at DESC LIMIT 1`,
          did,
          handle,
        ),
      ),

    noteHome: homes.note,

    /** In turn, or many tries would be judged before the first of them counts. What is refused anyway holds up no owner there. */
    fetch: async (handle: string, authToken: string, address: string): Promise<Fetched> => {
      if (await mayNotTry(handle, address)) return 'too many tries';
      return inTurnOf(address, () =>
        inTurnOf(handle, async () => {
          if (await mayNotTry(handle, address)) return 'too many tries';
          const fetched = await open(handle, authToken, address);
          if (fetched === 'wrong token') noteTry(fetched, handle, address);
          return fetched;
        }),
      );
    },
  };
}
export type VaultCopies = ReturnType<typeof createVaultCopies>;
