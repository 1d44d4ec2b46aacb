/**
 * Keeps a copy of the user's contact list at the gateway, encrypted with the account's key. Several devices write it, so each one fetches
 * the copy, merges it with its own list and uploads the result.
 */
import { withAccountLock } from '../crypto/endAccountElsewhere';
import { readLocal, removeLocal } from '../device/localStore';
import { sharedNow } from '../foundation/clock';
import { type Fields, newerFields, parseFields, readTime } from '../foundation/readers';
import type { Contact, Did, People } from '../foundation/records';
import { dispatchWindowEvent } from '../foundation/windowEvents';
import type { AccountPort } from './accountPort';
import { fetchPeopleText, type Gateway, type NotSupported, uploadPeopleText } from './accountRequests';
import { openLongText, sealLongText } from './passwordBox';
import { CONTACT_LIST_DUE_KEY } from './signIn';
import { type ChosenHandle, chosenHandle, readChosenHandle, waitingCopy } from './vaultRecord';

/** How many times this device merges and uploads the contact list, if other devices upload theirs at the same moment. */
const MAX_CONTACT_LIST_UPLOAD_ATTEMPTS_IF_DEVICES_CONFLICT = 5;

/**
 * A dishonest gateway could return an old copy of the contact list, in which somebody is still a friend whom the user has blocked since. So
 * each copy has a date. The device that the user is using renews the date every week, and if a restored copy is older than eight days, the user
 * is warned.
 */
const RENEW_CONTACT_LIST_BACKUP_AFTER_MS = 7 * 86_400_000;
const WARN_IF_RESTORED_CONTACT_LIST_OLDER_THAN_MS = 8 * 86_400_000;
/**
 * A gateway with a wrong clock must not make an old copy of the contact list look new. So when a device makes a copy, it dates it with the
 * earlier one of its own time and the gateway's time. When a device reads a copy, it calculates the age with the later one.
 */
const sealingTime = () => Math.min(Date.now(), sharedNow());
const ageOf = (madeAt: number) => Math.max(Date.now(), sharedNow()) - madeAt;

/** The account that is signed in in this tab. */
export type RunningAccount = { did: Did; exportPrivateKey(): Promise<string> };

export type PeopleCopyDeps = {
  port: Pick<
    AccountPort,
    'loadPeople' | 'restorePeople' | 'joinPeople' | 'areAlike' | 'settleRequests' | 'takeProfile' | 'readPeople'
  >;
  running(): RunningAccount | null;
  /** Makes a new encrypted copy of the recovery phrase that also contains these contacts. False if the user must enter the password first. */
  makePhraseCopy(contacts?: readonly Contact[]): Promise<boolean>;
  /**
   * Called if the gateway's copy of the contact list cannot be decrypted. Asks whether the user gives up the contacts that are only in that
   * copy.
   */
  mayGiveUpPeople(): Promise<boolean>;
  /** Tells the user that friends and blocked people were restored from an old copy. `madeAt` is its date, 0 if unknown. */
  tellOldPeople(madeAt: number): void;
  /** Tells the user that the contact list is too large for the gateway, which keeps the last smaller copy. */
  tellTooManyPeople(): void;
  /** Called with the handle in the gateway's copy if no later one was chosen here. This device may have that handle already. */
  takeHandle(handle: ChosenHandle): void;
  /**
   * Whether the user is using this device. If not, the names and photos of contacts in the gateway's copy count as newer than those on this
   * device.
   */
  isInUse(): boolean;
};

/** The gateway's copy of the contact list. `newer` has fields that a newer version of the app added; this version keeps them unchanged. */
type Known = { rev: number; people: People | null; madeAt: number; handle?: ChosenHandle | null; newer?: Fields };
type Joined = { people: People; madeAt: number; handle: ChosenHandle | null };

/**
 * The result of syncing the contact list with the gateway. "carried": the gateway does not store contact lists, so the contacts are encrypted
 * together with the recovery phrase. "closed": the gateway's copy of the contact list cannot be decrypted.
 */
export type PeopleSync = 'up to date' | 'carried' | 'closed' | 'failed';

/**
 * Removes the list of members from each group in the contact list before it is uploaded, because the group's log has it anyway. In an
 * account with many large groups, these lists would take the space that friends need.
 */
const withoutMembers = ({ contacts, ...others }: People) => ({
  ...others,
  contacts: contacts.map(({ memberDids: _, ...contact }) => contact),
});

export function createPeopleCopy(deps: PeopleCopyDeps) {
  const { port, running, makePhraseCopy, takeHandle, isInUse } = deps;
  const { mayGiveUpPeople, tellOldPeople, tellTooManyPeople } = deps;
  /** The gateway's copy of the contact list, as this tab last saw it. */
  let seen: (Known & { did: Did; httpBase: string }) | null = null;
  /**
   * If the gateway does not store contact lists, the contacts are encrypted together with the recovery phrase. This remembers which ones,
   * so that it is only done again after a change.
   */
  let carried = '';

  const isRunning = (did: Did) => running()?.did === did;

  /** Fetches and decrypts the gateway's copy of the contact list. Null if the gateway does not answer now. */
  async function read(gateway: Gateway, did: Did, seedHex: string): Promise<Known | NotSupported | null> {
    // Version numbers of the contact list are only valid at the same gateway.
    const known = seen?.did === did && seen.httpBase === gateway.httpBase ? seen : null;
    const found = await fetchPeopleText(gateway, known?.rev);
    if (!found || 'noPlace' in found) return found;
    if ('none' in found) return { rev: 0, people: null, madeAt: 0 };
    if (found.sealed === undefined) return known;
    // If the account's key does not decrypt the gateway's copy of the contact list, the copy is damaged. Any device that has the contact
    // list replaces the copy with its next upload.
    const fields = parseFields((await openLongText(found.sealed, seedHex)) ?? '');
    const people = fields && port.readPeople(fields);
    const handle = readChosenHandle(fields?.handle);
    const newer = fields && people ? newerFields(fields, { ...people, madeAt: 0, handle }) : undefined;
    return { rev: found.rev, people, madeAt: readTime(fields?.madeAt) ?? 0, handle, newer };
  }

  /** Merges the gateway's copy of the contact list into this device's. Null if the account was signed out meanwhile. */
  const mergeIntoDevice = (did: Did, people: People): Promise<People | null> =>
    withAccountLock(async () => {
      if (!isRunning(did)) return null;
      await port.restorePeople(people);
      removeLocal(CONTACT_LIST_DUE_KEY);
      dispatchWindowEvent('halvex:people:arrived');
      return port.loadPeople();
    });

  /** Fills the empty contact list of a device on which the account has just been installed, from the gateway's copy. */
  async function fillEmptyList(did: Did, { people, madeAt }: Known): Promise<People | null> {
    const arriving = people ?? port.readPeople(null);
    const own = await mergeIntoDevice(did, arriving);
    if (own && arriving.contacts.length && ageOf(madeAt) > WARN_IF_RESTORED_CONTACT_LIST_OLDER_THAN_MS)
      tellOldPeople(madeAt);
    return own;
  }

  /** Takes over changes of the contact list that the user has made on another device. */
  async function takeChanges(did: Did, people: People): Promise<People | null> {
    if (!isRunning(did)) return null;
    // If the user hides their presence on another device, hide it here before a new friend is added who could see it.
    port.takeProfile(people);
    // Leave out the user's own profile, which `takeProfile` has just merged. Merging it here could replace the user's name on this device by an
    // older one.
    return mergeIntoDevice(did, { ...people, self: [] });
  }

  function join({ people: theirs, madeAt, handle }: Known, own: People): Joined {
    const people = theirs ? port.joinPeople(theirs, own, isInUse() ? 'own' : 'copy') : own;
    port.settleRequests(people);
    port.takeProfile(people);
    // The handle that was chosen last is used on all devices.
    if (handle && handle.setAt >= (chosenHandle()?.setAt ?? 0)) takeHandle(handle);
    return { people, madeAt: isInUse() ? sealingTime() : madeAt, handle: chosenHandle() };
  }

  function hasNews(copy: Known, { people, handle }: Joined): boolean {
    const isDue = isInUse() && Math.abs(ageOf(copy.madeAt)) > RENEW_CONTACT_LIST_BACKUP_AFTER_MS;
    const isHandleNews = (handle?.setAt ?? 0) > (copy.handle?.setAt ?? 0);
    return !copy.people || isDue || isHandleNews || !port.areAlike(people, copy.people);
  }

  /** Uploads the merged contact list if it has changed. Null if another device uploaded its list first. */
  async function upload(
    gateway: Gateway,
    did: Did,
    seedHex: string,
    copy: Known,
    next: Joined,
  ): Promise<PeopleSync | null> {
    const { httpBase } = gateway;
    if (!hasNews(copy, next)) {
      seen = { ...next, did, httpBase, rev: copy.rev, madeAt: copy.madeAt, newer: copy.newer };
      return 'up to date';
    }
    const { people, ...dates } = next;
    const sealed = await sealLongText(JSON.stringify({ ...copy.newer, ...withoutMembers(people), ...dates }), seedHex);
    const rev = await uploadPeopleText(gateway, copy.rev, sealed);
    if (rev === 'older') return null;
    if (rev === 'refused') return 'failed';
    // If the contact list is too large for the gateway, warn the user, but do not report a failure: the list on this device is complete.
    if (rev === 'too large') tellTooManyPeople();
    else seen = { ...next, did, httpBase, rev, newer: copy.newer };
    return 'up to date';
  }

  /**
   * For a gateway that does not store contact lists: encrypts some contacts together with the recovery phrase. The caller uploads the result.
   */
  async function storeWithPhrase(did: Did): Promise<PeopleSync> {
    // This device may still be waiting for a contact list from the gateway. But this gateway stores none, so stop waiting.
    if (readLocal(CONTACT_LIST_DUE_KEY) && !(await mergeIntoDevice(did, port.readPeople(null)))) return 'failed';
    const contacts = (await port.loadPeople())?.contacts.filter(({ isDeleted }) => !isDeleted);
    const next = JSON.stringify([did, contacts]);
    if (!isRunning(did)) return 'failed';
    // The encrypted recovery phrase that waits to be uploaded may not include the contacts. So encrypt it again, together with them.
    const isNews = next !== carried || waitingCopy() !== null;
    if (contacts && isNews && (await makePhraseCopy(contacts))) carried = next;
    return 'carried';
  }

  return async (gateway: Gateway, { did, exportPrivateKey }: RunningAccount): Promise<PeopleSync> => {
    const seedHex = await exportPrivateKey();
    let isGivenUp = false;
    for (let round = 0; round < MAX_CONTACT_LIST_UPLOAD_ATTEMPTS_IF_DEVICES_CONFLICT; round++) {
      const copy = await read(gateway, did, seedHex);
      if (!copy) return 'failed';
      if ('noPlace' in copy) return storeWithPhrase(did);
      let own = readLocal(CONTACT_LIST_DUE_KEY) ? null : await port.loadPeople();
      if (!own && copy.rev && !copy.people && !isGivenUp) {
        isGivenUp = await mayGiveUpPeople();
        if (!isGivenUp) return 'closed';
        // Fetch the contact list from the gateway again, because another device may have replaced the damaged copy there meanwhile.
        continue;
      }
      if (!own) own = await fillEmptyList(did, copy);
      else if (copy.people && copy.people !== seen?.people) own = await takeChanges(did, copy.people);
      // If the user signed out meanwhile, the contact list at the gateway must not change.
      if (!own || !isRunning(did)) return 'failed';
      const result = await upload(gateway, did, seedHex, copy, join(copy, own));
      if (result) return result;
    }
    return 'failed';
  };
}
