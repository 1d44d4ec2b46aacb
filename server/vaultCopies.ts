/**
 * Encrypted copies of accounts, by which people sign in on a new device with only their handle and password. A copy may contain the only
 * record of a recovery phrase, so this file is mostly about who may replace it.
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
import { createLoginNetworks } from './loginNetworks';
import { createAddressQuota, createQuota } from './rates';
import type { Siblings } from './siblings';
import type { Sources } from './sources';
import { one, type Query, type Store, type Value } from './store/store';
import { storedLimits } from './storedLimits';

/** An account copy without its content. The content may have 1 MB, and is only read for the copy that opens. */
type Copy = { did: Did; nickname: string; token_hash: string; password_set_at: number; is_counted: number };
type Filed = Copy & { quor_id: string };
export type VaultUpload = {
  handle: string;
  did: Did;
  nickname: unknown;
  authToken: string;
  blob: string;
  /** When the password was set; 0 if the device that uploads the copy does not know. */
  passwordSetAt: number;
};
type Refusal = 'unproven' | 'taken' | 'another password' | 'no room left';
export type Fetched =
  { encrypted_blob: string; nickname: string; password_set_at: number } | 'none' | 'wrong token' | 'too many tries';

const OLD_ACCOUNT_COPY_LIFETIME_MS = 30 * 86_400_000;
/** How many people can store an account copy under the same unregistered handle. The person who registers the handle can always do so. */
const MAX_PEOPLE_PER_UNREGISTERED_HANDLE = 5;
/**
 * The bytes that an account copy uses besides its content, and how many copies one person can store under handles that they have not
 * registered.
 */
const { bytes: COPY_OVERHEAD_BYTES, most: MAX_COPIES_UNDER_UNREGISTERED_HANDLES } = storedLimits.vault_copies;
/**
 * For up to 25 handles of each person, the gateway remembers when a password was replaced, and refuses account copies with an older one.
 */
const { bytes: ENDED_PASSWORD_BYTES, most: MAX_ENDED_PASSWORDS } = storedLimits.ended_passwords;
const roomOf = (blob: string) => Buffer.byteLength(blob) + COPY_OVERHEAD_BYTES;
const MAX_WRONG_PASSWORDS_PER_ADDRESS = 10;
/**
 * How many wrong passwords are allowed for one handle from all addresses together. The owner of the handle can still sign in from networks
 * where they have logged in before.
 */
const MAX_WRONG_PASSWORDS_PER_HANDLE = 50;
const WRONG_PASSWORDS_WINDOW_MS = 15 * 60_000;

type Gone = { did: Did; bytes: number; is_counted: number };
/**
 * The result of storing an account copy. `setAt`: when its password was set, 0 if this is not known. `gone`: the copies that were deleted
 * for it.
 */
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
  const loginNetworks = createLoginNetworks({ store, sources, chores, clock });
  const { now } = clock;
  const countedOf = (copies: Gone[]) => copies.filter(({ is_counted }) => Number(is_counted));
  const giveBack = (copies: Gone[]) => {
    for (const { did, bytes } of countedOf(copies)) allowances.use(did, -bytes, true);
  };
  async function remove(which: string, ask: Query, ...values: Value[]): Promise<Gone[]> {
    const copies = await ask<Gone>(
      `DELETE FROM vault_copies WHERE ${which} RETURNING did, octet_length(encrypted_blob) + ${COPY_OVERHEAD_BYTES} AS bytes, is_counted`,
      ...values,
    );
    for (const { did, bytes } of countedOf(copies)) await allowances.note(ask, did, -bytes);
    return copies;
  }
  // The tokens that open account copies are made from passwords, which can be guessed. So the safety of the copies depends on these limits,
  // too.
  const wrongFrom = createAddressQuota(MAX_WRONG_PASSWORDS_PER_ADDRESS, WRONG_PASSWORDS_WINDOW_MS, now);
  const wrongFor = createQuota(MAX_WRONG_PASSWORDS_PER_HANDLE, WRONG_PASSWORDS_WINDOW_MS, now);
  /** Counts wrong passwords for one handle from one network. */
  const wrongThere = createQuota(MAX_WRONG_PASSWORDS_PER_ADDRESS, WRONG_PASSWORDS_WINDOW_MS, now);
  const placeOf = (handle: string, address: string) => `${handle} ${surroundingsOf(address)}`;
  const countWrong = (handle: string, address: string) => {
    wrongFrom.add(address);
    wrongFor.add(handle);
    wrongThere.add(placeOf(handle, address));
  };
  /**
   * Forgets wrong passwords after the owner has entered the right one. Without this, a class that signs in on new laptops would lock itself
   * out.
   */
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

  // Only a hash of the token is stored, because the token stands for the password.
  const hashOf = (token: string) => sha256(token).digest('hex');
  const matches = (copy: Copy, token: string) =>
    timingSafeEqual(Buffer.from(copy.token_hash, 'hex'), sha256(token).digest());

  /**
   * The account copies under a handle, newest first. Contains only the newest copy of each person, because older ones have a former
   * password.
   */
  async function copiesOf(handle: string, ask: Query): Promise<Copy[]> {
    const copies = await ask<Copy>(
      `SELECT did, nickname, token_hash, password_set_at, is_counted FROM vault_copies
      WHERE quor_id = ? AND (replaced_at IS NULL OR replaced_at > ?) ORDER BY replaced_at IS NOT NULL, replaced_at DESC`,
      handle,
      clock.earliest() - OLD_ACCOUNT_COPY_LIFETIME_MS,
    );
    return copies.filter(({ did }, i) => copies.findIndex((copy) => copy.did === did) === i);
  }

  async function hasTooManyPeople(handle: string, did: Did, ask: Query): Promise<boolean> {
    const claimants = await ask<{ did: Did }>('SELECT DISTINCT did FROM vault_copies WHERE quor_id = ?', handle);
    return claimants.length >= MAX_PEOPLE_PER_UNREGISTERED_HANDLE && !claimants.some((one) => one.did === did);
  }

  /**
   * Whether this person has too many account copies under unregistered handles. Copies that were stored without a login are counted apart,
   * so that strangers cannot use up the limit in somebody's name.
   */
  async function hasTooManyCopies({ did, handle }: VaultUpload, isProven: boolean, ask: Query): Promise<boolean> {
    const unclaimed = await ask(
      `SELECT DISTINCT quor_id FROM vault_copies WHERE did = ? AND quor_id <> ?
       AND quor_id NOT IN (SELECT quor_id FROM handles WHERE did = ?) AND is_counted = ?`,
      did,
      handle,
      did,
      Number(isProven),
    );
    return unclaimed.length >= MAX_COPIES_UNDER_UNREGISTERED_HANDLES;
  }

  /** Returns 0 for a date in the future, because a clock that was ahead has set it. */
  const ignoreFutureDate = (date = 0): number => (date <= now() ? date : 0);

  /**
   * Compares the password of an uploaded account copy with those of all copies of the same person: it can be newer than all of them, the
   * present one, or a former one.
   */
  async function comparePassword({ handle, did, authToken }: VaultUpload, setAt: number, ask: Query) {
    // Only reads account copies that were stored with a login, because anybody could have stored the others.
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
      ...[...filed.map((one) => one.password_set_at), ...ended.map((one) => one.set_at)].map(ignoreFutureDate),
    );
    if (setAt > newest) return 'newer';
    const there = filed.find((one) => one.quor_id === handle);
    if (there && matches(there, authToken)) return 'known';
    // An upload without a date counts as one with the present password, if the person never had an account copy under this handle.
    if (!setAt) return there || ended.some((one) => one.quor_id === handle) ? 'former' : 'known';
    return setAt === newest && ignoreFutureDate(there?.password_set_at) < setAt ? 'known' : 'former';
  }

  /**
   * Deletes account copies with a former password under all handles that their owner ever had, so that a person who has seen that password
   * cannot open anything. `setAt` is when the present password was set. Copies without a date may have the present password, too, unless it
   * is new.
   */
  async function deleteFormerCopies(did: Did, setAt: number, isNew: boolean, ask: Query): Promise<Gone[]> {
    // Corrects dates that were set by a clock that was ahead, because one day they would seem newer than the present password.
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
          SELECT quor_id FROM ended_passwords WHERE did = ? ORDER BY set_at DESC LIMIT ${MAX_ENDED_PASSWORDS})`,
        did,
        did,
      );
    sources.add(did, ended.length * ENDED_PASSWORD_BYTES);
    return remove(isFormer, ask, ...former);
  }

  /** Stores an account copy in the place of the newest one, if this person is allowed to. Without a login, the handle has to be free. */
  async function file(upload: VaultUpload, isProven: boolean, hasRoom: boolean, ask: Query): Promise<Taken | Refusal> {
    const { handle, did, nickname, authToken, blob, passwordSetAt } = upload;
    const copies = await copiesOf(handle, ask);
    const owner = (await findHandle(ask, handle))?.did;
    if (isProven) {
      if (owner && owner !== did) return 'taken';
      if (!owner && (await hasTooManyPeople(handle, did, ask))) return 'taken';
      // The password is not compared here, because anybody could use that for guessing.
    } else if (owner || copies.length) return 'unproven';
    // The date of a password cannot be later than the gateway's time.
    const setAt = Math.min(passwordSetAt, now());
    // A device that still has the former password must not bring it back.
    const password = isProven ? await comparePassword(upload, setAt, ask) : 'known';
    if (password === 'former') return 'another password';
    if (!hasRoom || (!owner && (await hasTooManyCopies(upload, isProven, ask)))) return 'no room left';
    const same = copies.find((copy) => copy.did === did && matches(copy, authToken));
    const heldSince = Math.max(setAt, ignoreFutureDate(same?.password_set_at));
    const gone = isProven ? await deleteFormerCopies(did, heldSince, password === 'newer', ask) : [];
    gone.push(...(await remove('quor_id = ? AND did = ?', ask, handle, did)));
    // Marks another person's copy under the same handle as replaced. It still opens for its owner.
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
    // A copy that was replaced by another person's still opens for its owner.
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
    // The account copy has just been replaced by one with another password.
    if (!content) return 'wrong token';
    // The right password makes the gateway forget earlier wrong ones, but only if there is one account copy under this handle. Otherwise,
    // an attacker could store a second copy under the same handle, and get new guesses at the first by opening their own.
    if (copies.length === 1) noteTry('right token', handle, address);
    return { ...content, nickname: found.nickname, password_set_at: ignoreFutureDate(found.password_set_at) };
  }

  async function isKnownNetwork(handle: string, address: string): Promise<boolean> {
    const owner = await findHandle(query, handle);
    return owner !== undefined && loginNetworks.knows(owner.did, address);
  }

  /**
   * Whether there were too many wrong passwords. Those that strangers enter elsewhere, or neighbours for other handles, do not lock out the
   * owner.
   */
  const hasTooManyWrongTries = async (handle: string, address: string) =>
    wrongThere.isSpent(placeOf(handle, address)) ||
    ((wrongFrom.isSpent(address) || wrongFor.isSpent(handle)) && !(await isKnownNetwork(handle, address)));

  const isOld = 'replaced_at <= ?';
  // Anybody can store a copy under a handle that is not registered, so these copies are deleted after a while.
  const isUnclaimed =
    'replaced_at IS NULL AND filed_at <= ? AND NOT EXISTS (SELECT 1 FROM handles WHERE handles.quor_id = vault_copies.quor_id)';
  // Deletes only a few at a time, because everybody waits meanwhile.
  chores.every(10_000, async () => {
    const before = clock.earliest() - OLD_ACCOUNT_COPY_LIFETIME_MS;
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
    /**
     * Stores an account copy. `bearer` is the account that has logged in. It may be missing, because a new account stores its first copy
     * before its first login.
     */
    async put(upload: VaultUpload, bearer: Did | undefined): Promise<Pick<Taken, 'setAt'> | Refusal> {
      const { did, handle, blob } = upload;
      const isProven = bearer === did;
      if (bearer !== undefined && !isProven) return 'unproven';
      // An upload without a login does not use up the space of the account that it names. Such uploads are limited for each address.
      const bytes = roomOf(blob);
      const hasRoom = !isProven || allowances.hasRoom(did, bytes);
      // Locks both the person and the handle, because all copies of this person may be deleted, and somebody else may take the handle at
      // the same moment.
      const names = [`vault copies of ${did}`, `vault copy ${handle}`];
      const filed = await alone(names, (ask) => file(upload, isProven, hasRoom, ask));
      if (typeof filed === 'string') return filed;
      if (isProven) allowances.use(did, bytes, true);
      giveBack(filed.gone);
      return filed;
    },

    /**
     * Of the account copies that this person stored with a login, the one with the newest password. If there are several, the one under
     * `handle`.
     */
    newest: (did: Did, handle = ''): Promise<Pick<Filed, 'quor_id' | 'password_set_at'> | undefined> =>
      one(
        query<Filed>(
          `SELECT quor_id, password_set_at FROM vault_copies WHERE did = ? AND is_counted = 1
          ORDER BY password_set_at DESC, quor_id = ? DESC, filed_at DESC LIMIT 1`,
          did,
          handle,
        ),
      ),

    noteLoginNetwork: loginNetworks.note,

    /**
     * Opens an account copy. Passwords are checked one after the other, because parallel ones would all be checked before the first wrong
     * one counts. Requests that are refused anyway do not wait here, so they do not delay the owner.
     */
    fetch: async (handle: string, authToken: string, address: string): Promise<Fetched> => {
      if (await hasTooManyWrongTries(handle, address)) return 'too many tries';
      return inTurnOf(address, () =>
        inTurnOf(handle, async () => {
          if (await hasTooManyWrongTries(handle, address)) return 'too many tries';
          const fetched = await open(handle, authToken, address);
          if (fetched === 'wrong token') noteTry(fetched, handle, address);
          return fetched;
        }),
      );
    },
  };
}
export type VaultCopies = ReturnType<typeof createVaultCopies>;
