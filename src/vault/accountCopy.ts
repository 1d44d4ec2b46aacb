/**
 * Brings the gateway's copy of the account up to date, whether the vault is open or not: the people whom the user knows after every
 * change and every login, the phrase when there is something new. Several devices may do so, so each writes what it knows better
 * into the copy that is there.
 */
import { aloneOnDevice } from '../crypto/endAccountElsewhere';
import { readLocal, removeLocal } from '../device/localStore';
import { sharedNow } from '../foundation/clock';
import { authHeadersForDid } from '../foundation/daemonTokens';
import type { fetchWithTimeout } from '../foundation/fetchWithTimeout';
import { resolveHttpBase } from '../foundation/origin';
import { parseFields, readTime } from '../foundation/readers';
import type { Contact, Did, People } from '../foundation/records';
import { dispatchWindowEvent } from '../foundation/windowEvents';
import type { AccountPort } from './accountPort';
import { fetchPeopleText, type Gateway, type NoPlace, uploadPeopleText, uploadPhraseCopy } from './accountRequests';
import { openLongText, sealLongText } from './passwordBox';
import { PEOPLE_DUE_KEY } from './signIn';
import {
  type ChosenHandle,
  changeVault,
  chosenHandle,
  readChosenHandle,
  settlePasswordTime,
  waitingCopy,
} from './vaultRecord';

/** Others may upload at the same moment. */
const MOST_ROUNDS = 5;

/**
 * The gateway could hand out an older copy, in which somebody is a friend whom the user has blocked since. So each has a date, which
 * the device in use renews: an old one shows.
 */
const RENEWED_AFTER_MS = 7 * 86_400_000;
const OLD_AFTER_MS = 8 * 86_400_000;
/** The gateway's word for the time must make no copy younger, so the device's own counts as well. */
const sealingTime = () => Math.min(Date.now(), sharedNow());
const ageOf = (madeAt: number) => Math.max(Date.now(), sharedNow()) - madeAt;

/** The account that runs in this tab. */
export type RunningAccount = { did: Did; exportPrivateKey(): Promise<string> };

export type AccountCopyDeps = {
  port: Pick<
    AccountPort,
    'loadPeople' | 'restorePeople' | 'joinPeople' | 'areAlike' | 'settleRequests' | 'takeProfile' | 'readPeople'
  >;
  running(): RunningAccount | null;
  /** Has these people travel in the phrase's copy. False where the vault is locked: it takes the password to make one. */
  carryPeople(contacts: readonly Contact[]): Promise<boolean>;
  /** The copy does not open, be it damaged or another one. Whether the user gives up who is in it and not here. */
  mayGiveUpPeople(): Promise<boolean>;
  /** Friends and blocked people have come here as they were at that time, 0 when nobody knows it. */
  tellOldPeople(madeAt: number): void;
  /** The user has chosen another handle elsewhere. */
  takeHandle(handle: ChosenHandle): void;
  /** Whether the user has this device in hand. One that lies in a drawer knows nothing new. */
  isInUse(): boolean;
  fetch?: typeof fetchWithTimeout;
};

type Known = { rev: number; people: People | null; madeAt: number; handle?: ChosenHandle | null };

export function createAccountCopy(deps: AccountCopyDeps) {
  const { port, running, carryPeople, takeHandle, isInUse, fetch } = deps;
  const { mayGiveUpPeople, tellOldPeople } = deps;
  /** The copy as this tab last saw it. */
  let seen: (Known & { did: Did; httpBase: string }) | null = null;
  /** Who went along with the phrase, at a gateway that has no other place for them. */
  let carried = '';
  let last: Promise<boolean> = Promise.resolve(true);
  /** Whether the latest attempt has brought the people up to date, whatever became of the phrase. */
  let hasPeople = false;

  /** What the copy says later than this device goes onto it, unless the account has left it meanwhile. */
  const takeIn = (did: Did, people: People) =>
    aloneOnDevice(async () => {
      if (running()?.did !== did) return false;
      await port.restorePeople(people);
      removeLocal(PEOPLE_DUE_KEY);
      dispatchWindowEvent('halvex:people:arrived');
      return true;
    });

  /** Null when it cannot be had now. */
  async function look(gateway: Gateway, did: Did, seedHex: string): Promise<Known | NoPlace | null> {
    // Another gateway may count otherwise.
    const known = seen?.did === did && seen.httpBase === gateway.httpBase ? seen : null;
    const found = await fetchPeopleText(gateway, known?.rev);
    if (!found || 'noPlace' in found) return found;
    if ('none' in found) return { rev: 0, people: null, madeAt: 0 };
    if (found.sealed === undefined) return known;
    // What the own key does not open is damaged. The next upload mends it, from a device that has its people already.
    const fields = parseFields((await openLongText(found.sealed, seedHex)) ?? '');
    const people = fields && port.readPeople(fields);
    const handle = readChosenHandle(fields?.handle);
    return { rev: found.rev, people, madeAt: readTime(fields?.madeAt) ?? 0, handle };
  }

  /** The gateway keeps the phrase alone. A few friends go with it. */
  async function sendAlong(did: Did): Promise<boolean> {
    // There is nothing to wait for.
    if (readLocal(PEOPLE_DUE_KEY) && !(await takeIn(did, port.readPeople(null)))) return false;
    const contacts = (await port.loadPeople())?.contacts.filter(({ isDeleted }) => !isDeleted);
    const next = JSON.stringify([did, contacts]);
    if (running()?.did !== did) return false;
    // One that was made since has nobody in it, and would take the place of theirs.
    const isNews = next !== carried || waitingCopy() !== null;
    if (contacts && isNews && (await carryPeople(contacts))) carried = next;
    return true;
  }

  async function syncPeople(gateway: Gateway, { did, exportPrivateKey }: RunningAccount): Promise<boolean> {
    const seedHex = await exportPrivateKey();
    let isGivenUp = false;
    for (let round = 0; round < MOST_ROUNDS; round++) {
      const copy = await look(gateway, did, seedHex);
      if (!copy) return false;
      if ('noPlace' in copy) return sendAlong(did);
      let own = readLocal(PEOPLE_DUE_KEY) ? null : await port.loadPeople();
      if (!own) {
        if (copy.rev && !copy.people && !isGivenUp) {
          isGivenUp = await mayGiveUpPeople();
          // Another device may have mended it meanwhile.
          if (isGivenUp) continue;
          // The phrase is worth having alone, too.
          await syncPhrase(gateway, did);
          return false;
        }
        const arriving = copy.people ?? port.readPeople(null);
        if (!(await takeIn(did, arriving))) return false;
        if (arriving.contacts.length && ageOf(copy.madeAt) > OLD_AFTER_MS) tellOldPeople(copy.madeAt);
        own = await port.loadPeople();
      } else if (copy.people && copy.people !== seen?.people) {
        if (running()?.did !== did) return false;
        // Whoever has hidden themselves elsewhere does so here before a friend comes who could see them.
        port.takeProfile(copy.people);
        // Of two names without a date this device's holds.
        if (!(await takeIn(did, { ...copy.people, self: [] }))) return false;
        own = await port.loadPeople();
      }
      // Signed out meanwhile: the copy keeps its people.
      if (!own || running()?.did !== did) return false;
      const people = copy.people ? port.joinPeople(copy.people, own, isInUse() ? 'own' : 'copy') : own;
      port.settleRequests(people);
      port.takeProfile(people);
      // The one that was chosen last is the account's, on all its devices.
      const isHandleNews = (chosenHandle()?.setAt ?? 0) > (copy.handle?.setAt ?? 0);
      if (copy.handle && !isHandleNews) takeHandle(copy.handle);
      const handle = chosenHandle();
      const isDue = isInUse() && Math.abs(ageOf(copy.madeAt)) > RENEWED_AFTER_MS;
      const isNews = !copy.people || isDue || isHandleNews || !port.areAlike(people, copy.people);
      const madeAt = isInUse() ? sealingTime() : copy.madeAt;
      const rev = isNews
        ? await uploadPeopleText(
            gateway,
            copy.rev,
            await sealLongText(JSON.stringify({ ...people, madeAt, handle }), seedHex),
          )
        : copy.rev;
      if (rev === 'older') continue;
      if (rev === 'refused') return false;
      // The phrase is worth having alone, too.
      if (rev === 'too large') console.warn('[AccountCopy] too many people for the gateway');
      else seen = { did, httpBase: gateway.httpBase, rev, people, madeAt: isNews ? madeAt : copy.madeAt, handle };
      return true;
    }
    return false;
  }

  async function syncPhrase(gateway: Gateway, did: Did): Promise<boolean> {
    const copy = waitingCopy();
    if (!copy || copy.did !== did) return true;
    const setAt = settlePasswordTime();
    const answer = await uploadPhraseCopy(gateway, { ...copy, password_set_at: setAt });
    // Another one may have been made meanwhile.
    const isNewest = waitingCopy()?.encrypted_blob === copy.encrypted_blob;
    if (answer === 'refused') return false;
    const isFiled = 'filedSince' in answer;
    // This device did not know when the password was set.
    if (isNewest) changeVault({ copy: undefined, ...(isFiled && !setAt && { passwordSetAt: answer.filedSince }) });
    if (!isFiled) dispatchWindowEvent('halvex:vault:password-changed', { quorId: answer.newerUnder });
    return isFiled;
  }

  async function run(): Promise<boolean> {
    hasPeople = false;
    const account = running();
    if (!account) return false;
    const headers = authHeadersForDid(account.did);
    // Only a login proves whose copy it is; the next one comes here again.
    if (!headers.Authorization) return false;
    const gateway = { httpBase: resolveHttpBase(), fetch, headers };
    // First the people: where the gateway has no place for them, they travel in the phrase's copy.
    hasPeople = await syncPeople(gateway, account);
    return hasPeople && syncPhrase(gateway, account.did);
  }

  /** Never fails. False when the gateway does not have everything: the next occasion tries again. */
  function sync(): Promise<boolean> {
    last = last.then(run).catch((error) => {
      console.warn('[AccountCopy] not up to date', error);
      return false;
    });
    return last;
  }

  return {
    sync,
    /** The latest attempt, whoever began it. */
    latest: (): Promise<boolean> => last,

    /** True once this device knows what the user has decided about people and groups on others. */
    followPeople: (): Promise<boolean> => sync().then(() => hasPeople),
  };
}

export type AccountCopy = ReturnType<typeof createAccountCopy>;
