/**
 * Stores encrypted copies of accounts. With such a copy, people sign in on a new device by only their handle and password. It may contain
 * the only record of their recovery phrase, so most of this file decides who may replace a copy.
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

/** An account copy without its encrypted content, which may have 1 MB. The content is read only when the password is right. */
type Copy = { did: Did; nickname: string; token_hash: string; password_set_at: number; is_counted: number };
type Filed = Copy & { quor_id: string };
export type VaultUpload = {
  handle: string;
  did: Did;
  nickname: unknown;
  authToken: string;
  blob: string;
  /** When the password of the account copy was set; 0 if the device that uploads the copy does not know it. */
  passwordSetAt: number;
};
type Refusal = 'unproven' | 'taken' | 'another password' | 'no room left';
export type Fetched =
  { encrypted_blob: string; nickname: string; password_set_at: number } | 'none' | 'wrong token' | 'too many tries';

const DELETE_COPIES_UNDER_LOST_OR_UNREGISTERED_HANDLES_AFTER_MS = 30 * 86_400_000;
/**
 * How many people can store an account copy under the same handle while nobody has registered this handle. The person who registers it can
 * always store a copy.
 */
const MAX_ACCOUNTS_STORED_UNDER_ONE_UNREGISTERED_HANDLE = 5;
/**
 * `bytes`: how many bytes an account copy uses besides its content. `most`: how many copies one person can store under handles that they
 * have not registered.
 */
const { bytes: COPY_OVERHEAD_BYTES, most: MAX_COPIES_UNDER_UNREGISTERED_HANDLES } = storedLimits.vault_copies;
/**
 * When a password is replaced, the gateway remembers this for each handle of the person, and refuses account copies with the former
 * password. It does so for up to 25 handles of a person.
 */
const { bytes: ENDED_PASSWORD_BYTES, most: MAX_ENDED_PASSWORDS } = storedLimits.ended_passwords;
const roomOf = (blob: string) => Buffer.byteLength(blob) + COPY_OVERHEAD_BYTES;
const MAX_WRONG_PASSWORDS_PER_IP_ADDRESS = 10;
/**
 * How many wrong passwords are accepted for one handle from all addresses together, before everybody is refused for a while. The owner can
 * still sign in from networks where they have logged in before.
 */
const MAX_WRONG_PASSWORDS_PER_HANDLE = 50;
const WRONG_PASSWORD_LIMIT_WINDOW_MS = 15 * 60_000;

type Gone = { did: Did; bytes: number; is_counted: number };
/**
 * What became of a stored account copy. `setAt`: when its password was set, 0 if this is not known. `gone`: the copies that were deleted
 * because of the new one.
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
  // The following limits protect account copies against guessing. A copy opens with a token that is made from the password, and an attacker
  // can try many passwords.
  const wrongFrom = createAddressQuota(MAX_WRONG_PASSWORDS_PER_IP_ADDRESS, WRONG_PASSWORD_LIMIT_WINDOW_MS, now);
  const wrongFor = createQuota(MAX_WRONG_PASSWORDS_PER_HANDLE, WRONG_PASSWORD_LIMIT_WINDOW_MS, now);
  /** Counts the wrong passwords for one handle from one network. */
  const wrongThere = createQuota(MAX_WRONG_PASSWORDS_PER_IP_ADDRESS, WRONG_PASSWORD_LIMIT_WINDOW_MS, now);
  const placeOf = (handle: string, address: string) => `${handle} ${surroundingsOf(address)}`;
  const countWrong = (handle: string, address: string) => {
    wrongFrom.add(address);
    wrongFor.add(handle);
    wrongThere.add(placeOf(handle, address));
  };
  /**
   * When the right password is entered, the earlier wrong ones for the same handle from the same network no longer count. Otherwise a class
   * that signs in on new laptops would reach the limit by its typos.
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

  // This token opens the account copy without the password, so the gateway stores only a hash of the token.
  const hashOf = (token: string) => sha256(token).digest('hex');
  const matches = (copy: Copy, token: string) =>
    timingSafeEqual(Buffer.from(copy.token_hash, 'hex'), sha256(token).digest());

  /**
   * Returns the account copies under a handle, the newest first. Several people may have one. Only the newest copy of each person is
   * returned, because the older ones have a former password.
   */
  async function copiesOf(handle: string, ask: Query): Promise<Copy[]> {
    const copies = await ask<Copy>(
      `SELECT did, nickname, token_hash, password_set_at, is_counted FROM vault_copies
      WHERE quor_id = ? AND (replaced_at IS NULL OR replaced_at > ?) ORDER BY replaced_at IS NOT NULL, replaced_at DESC`,
      handle,
      clock.earliest() - DELETE_COPIES_UNDER_LOST_OR_UNREGISTERED_HANDLES_AFTER_MS,
    );
    return copies.filter(({ did }, i) => copies.findIndex((copy) => copy.did === did) === i);
  }

  async function hasTooManyPeople(handle: string, did: Did, ask: Query): Promise<boolean> {
    const claimants = await ask<{ did: Did }>('SELECT DISTINCT did FROM vault_copies WHERE quor_id = ?', handle);
    return (
      claimants.length >= MAX_ACCOUNTS_STORED_UNDER_ONE_UNREGISTERED_HANDLE && !claimants.some((one) => one.did === did)
    );
  }

  /**
   * Whether this person has account copies under too many handles that they have not registered. Copies that were stored with and without a
   * login are counted separately. So strangers, who can store copies in the person's name without a login, cannot use up the limit of the
   * person.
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

  /** Returns the date of a password, or 0 if it is in the future, because then it comes from a clock that was ahead. */
  const ignoreFutureDate = (date = 0): number => (date <= now() ? date : 0);

  /**
   * Compares the password of an uploaded account copy with those of all copies that this person has. Returns whether it is newer than all
   * of them, the present one ("known"), or a former one.
   */
  async function comparePassword({ handle, did, authToken }: VaultUpload, setAt: number, ask: Query) {
    // Reads only account copies that were stored with a login. Anybody could have stored the others in this person's name.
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
    // If the app does not say when the password was set, and this person never had an account copy under this handle, the password counts
    // as the present one.
    if (!setAt) return there || ended.some((one) => one.quor_id === handle) ? 'former' : 'known';
    return setAt === newest && ignoreFutureDate(there?.password_set_at) < setAt ? 'known' : 'former';
  }

  /**
   * Deletes all account copies of this person that have a former password, under whichever handle. So somebody who knows that password can
   * open none of them. `setAt` is when the present password was set. `isNew`: the present password is new. If it is not, copies without a
   * date are kept, because they may have the present password.
   */
  async function deleteFormerCopies(did: Did, setAt: number, isNew: boolean, ask: Query): Promise<Gone[]> {
    // If a clock was ahead, the former password can have a later date than the new one. Correct that, because otherwise account copies with
    // the new password would be refused.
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

  /**
   * Stores an account copy, if this person may do so, and replaces the person's earlier copy under the same handle. Without a login
   * (`isProven` is false), this is refused if anybody has the handle or a copy under it, even this person.
   */
  async function file(upload: VaultUpload, isProven: boolean, hasRoom: boolean, ask: Query): Promise<Taken | Refusal> {
    const { handle, did, nickname, authToken, blob, passwordSetAt } = upload;
    const copies = await copiesOf(handle, ask);
    const owner = (await findHandle(ask, handle))?.did;
    if (isProven) {
      if (owner && owner !== did) return 'taken';
      if (!owner && (await hasTooManyPeople(handle, did, ask))) return 'taken';
      // Without a login, an account copy is refused if there is already one under this handle, even if the password is the same. Otherwise
      // anybody could find out a password by uploading copies.
    } else if (owner || copies.length) return 'unproven';
    // A password cannot have been set in the future, so a later date is replaced by the gateway's time.
    const setAt = Math.min(passwordSetAt, now());
    // Refuses an account copy from a device that still has the former password. Otherwise this password would open the account again.
    const password = isProven ? await comparePassword(upload, setAt, ask) : 'known';
    if (password === 'former') return 'another password';
    if (!hasRoom || (!owner && (await hasTooManyCopies(upload, isProven, ask)))) return 'no room left';
    const same = copies.find((copy) => copy.did === did && matches(copy, authToken));
    const heldSince = Math.max(setAt, ignoreFutureDate(same?.password_set_at));
    const gone = isProven ? await deleteFormerCopies(did, heldSince, password === 'newer', ask) : [];
    gone.push(...(await remove('quor_id = ? AND did = ?', ask, handle, did)));
    // If another person has an account copy under the same handle, it is marked as replaced. It still opens with that person's password for
    // a while.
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
    // Looks for an account copy under this handle that the password opens. This may be a former copy, which still opens for a while after
    // another person has stored one under the same handle.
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
    // While the content of this account copy was being read, the copy was replaced by one with another password.
    if (!content) return 'wrong token';
    // The earlier wrong passwords no longer count, but only if there is a single account copy under this handle. Otherwise an attacker
    // could store a copy of their own under the same handle, and open it after each few guesses at the other one, to get new guesses.
    if (copies.length === 1) noteTry('right token', handle, address);
    return { ...content, nickname: found.nickname, password_set_at: ignoreFutureDate(found.password_set_at) };
  }

  async function isKnownNetwork(handle: string, address: string): Promise<boolean> {
    const owner = await findHandle(query, handle);
    return owner !== undefined && loginNetworks.knows(owner.did, address);
  }

  /**
   * Whether further passwords are refused, because too many wrong ones were entered. If these came from other networks, or were for other
   * handles, the owner can still sign in from a network where they have logged in before.
   */
  const hasTooManyWrongTries = async (handle: string, address: string) =>
    wrongThere.isSpent(placeOf(handle, address)) ||
    ((wrongFrom.isSpent(address) || wrongFor.isSpent(handle)) && !(await isKnownNetwork(handle, address)));

  const isOld = 'replaced_at <= ?';
  // Account copies under a handle that nobody has registered. Anybody can store them, so they are deleted after thirty days.
  const isUnclaimed =
    'replaced_at IS NULL AND filed_at <= ? AND NOT EXISTS (SELECT 1 FROM handles WHERE handles.quor_id = vault_copies.quor_id)';
  // Deletes only a few account copies at a time, because all clients wait while the database deletes.
  chores.every(10_000, async () => {
    const before = clock.earliest() - DELETE_COPIES_UNDER_LOST_OR_UNREGISTERED_HANDLES_AFTER_MS;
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
     * Stores an account copy. `bearer` is the account that has logged in. It is undefined when a new account stores its first copy, which
     * happens before its first login.
     */
    async put(upload: VaultUpload, bearer: Did | undefined): Promise<Pick<Taken, 'setAt'> | Refusal> {
      const { did, handle, blob } = upload;
      const isProven = bearer === did;
      if (bearer !== undefined && !isProven) return 'unproven';
      // An upload without a login does not count for the storage space of the account that it names. Otherwise strangers could use up that
      // space. The number of such uploads is limited for each address.
      const bytes = roomOf(blob);
      const hasRoom = !isProven || allowances.hasRoom(did, bytes);
      // Take two locks: one for the person, because account copies under all of their handles may be deleted, and one for the handle,
      // because another person may store an account copy under it at the same moment.
      const names = [`vault copies of ${did}`, `vault copy ${handle}`];
      const filed = await alone(names, (ask) => file(upload, isProven, hasRoom, ask));
      if (typeof filed === 'string') return filed;
      if (isProven) allowances.use(did, bytes, true);
      giveBack(filed.gone);
      return filed;
    },

    /**
     * Returns under which handle this person's newest account copy is, and when its password was set. Only copies that were stored with a
     * login count. If several have the same password date, the one under `handle` is returned.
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
     * Returns an account copy if the password is right. Passwords for the same handle or from the same address are checked one after the
     * other. Otherwise many could be checked at the same time, before the first wrong one counts. If the limit is already reached, the
     * request is refused without waiting, so that it does not delay the owner.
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
