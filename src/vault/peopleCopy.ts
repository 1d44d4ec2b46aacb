/**
 * The people whom the user knows, in a copy at the gateway under the account's own key. Several devices write it, so each reads the
 * copy, joins it with what this device knows better, and uploads the result.
 */
import { aloneOnDevice } from '../crypto/endAccountElsewhere';
import { readLocal, removeLocal } from '../device/localStore';
import { sharedNow } from '../foundation/clock';
import { type Fields, newerFields, parseFields, readTime } from '../foundation/readers';
import type { Contact, Did, People } from '../foundation/records';
import { dispatchWindowEvent } from '../foundation/windowEvents';
import type { AccountPort } from './accountPort';
import { fetchPeopleText, type Gateway, type NoPlace, uploadPeopleText } from './accountRequests';
import { openLongText, sealLongText } from './passwordBox';
import { PEOPLE_DUE_KEY } from './signIn';
import { type ChosenHandle, chosenHandle, readChosenHandle, waitingCopy } from './vaultRecord';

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

export type PeopleCopyDeps = {
  port: Pick<
    AccountPort,
    'loadPeople' | 'restorePeople' | 'joinPeople' | 'areAlike' | 'settleRequests' | 'takeProfile' | 'readPeople'
  >;
  running(): RunningAccount | null;
  /** Makes a new copy of the phrase, in which these people travel. False where that takes the password first. */
  makePhraseCopy(contacts?: readonly Contact[]): Promise<boolean>;
  /** The copy does not open, be it damaged or another one. Whether the user gives up who is in it and not here. */
  mayGiveUpPeople(): Promise<boolean>;
  /** Friends and blocked people have come here as they were at that time, 0 when nobody knows it. */
  tellOldPeople(madeAt: number): void;
  /** The gateway takes no copy of this size: it keeps the last one that was smaller. */
  tellTooManyPeople(): void;
  /** The user has chosen another handle elsewhere. */
  takeHandle(handle: ChosenHandle): void;
  /** Whether the user has this device in hand. One that lies in a drawer knows nothing new. */
  isInUse(): boolean;
};

/** `newer`: fields that a newer build on another device has added. This build keeps them. */
type Known = { rev: number; people: People | null; madeAt: number; handle?: ChosenHandle | null; newer?: Fields };
type Joined = { people: People; madeAt: number; handle: ChosenHandle | null };

/** "carried": the gateway has no place for people, and they go with the phrase. "closed": the copy does not open. */
export type PeopleSync = 'up to date' | 'carried' | 'closed' | 'failed';

/** Who is in a group stands in its log, and 90 groups of 200 would leave no room for friends. */
const withoutMembers = ({ contacts, ...others }: People) => ({
  ...others,
  contacts: contacts.map(({ memberDids: _, ...contact }) => contact),
});

export function createPeopleCopy(deps: PeopleCopyDeps) {
  const { port, running, makePhraseCopy, takeHandle, isInUse } = deps;
  const { mayGiveUpPeople, tellOldPeople, tellTooManyPeople } = deps;
  /** The copy as this tab last saw it. */
  let seen: (Known & { did: Did; httpBase: string }) | null = null;
  /** Who went along with the phrase, at a gateway that has no other place for them. */
  let carried = '';

  const isRunning = (did: Did) => running()?.did === did;

  /** Null when it cannot be had now. */
  async function read(gateway: Gateway, did: Did, seedHex: string): Promise<Known | NoPlace | null> {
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
    const newer = fields && people ? newerFields(fields, { ...people, madeAt: 0, handle }) : undefined;
    return { rev: found.rev, people, madeAt: readTime(fields?.madeAt) ?? 0, handle, newer };
  }

  /** What the copy says later than this device goes onto it. Null when the account has left it meanwhile. */
  const takeIn = (did: Did, people: People): Promise<People | null> =>
    aloneOnDevice(async () => {
      if (!isRunning(did)) return null;
      await port.restorePeople(people);
      removeLocal(PEOPLE_DUE_KEY);
      dispatchWindowEvent('halvex:people:arrived');
      return port.loadPeople();
    });

  /** This device has nobody of the account yet. */
  async function arrive(did: Did, { people, madeAt }: Known): Promise<People | null> {
    const arriving = people ?? port.readPeople(null);
    const own = await takeIn(did, arriving);
    if (own && arriving.contacts.length && ageOf(madeAt) > OLD_AFTER_MS) tellOldPeople(madeAt);
    return own;
  }

  /** Another device has changed the copy. */
  async function follow(did: Did, people: People): Promise<People | null> {
    if (!isRunning(did)) return null;
    // If the user hides on another device, this one hides them, too, before it adds a friend who could see them.
    port.takeProfile(people);
    // Of two names without a date this device's holds.
    return takeIn(did, { ...people, self: [] });
  }

  function join({ people: theirs, madeAt, handle }: Known, own: People): Joined {
    const people = theirs ? port.joinPeople(theirs, own, isInUse() ? 'own' : 'copy') : own;
    port.settleRequests(people);
    port.takeProfile(people);
    // The one that was chosen last is the account's, on all its devices.
    if (handle && handle.setAt >= (chosenHandle()?.setAt ?? 0)) takeHandle(handle);
    return { people, madeAt: isInUse() ? sealingTime() : madeAt, handle: chosenHandle() };
  }

  function hasNews(copy: Known, { people, handle }: Joined): boolean {
    const isDue = isInUse() && Math.abs(ageOf(copy.madeAt)) > RENEWED_AFTER_MS;
    const isHandleNews = (handle?.setAt ?? 0) > (copy.handle?.setAt ?? 0);
    return !copy.people || isDue || isHandleNews || !port.areAlike(people, copy.people);
  }

  /** Null when another device was quicker. */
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
    // This device knows everybody all the same.
    if (rev === 'too large') tellTooManyPeople();
    else seen = { ...next, did, httpBase, rev, newer: copy.newer };
    return 'up to date';
  }

  /** The gateway keeps the phrase alone. A few friends go with it. */
  async function carry(did: Did): Promise<PeopleSync> {
    // There is nothing to wait for.
    if (readLocal(PEOPLE_DUE_KEY) && !(await takeIn(did, port.readPeople(null)))) return 'failed';
    const contacts = (await port.loadPeople())?.contacts.filter(({ isDeleted }) => !isDeleted);
    const next = JSON.stringify([did, contacts]);
    if (!isRunning(did)) return 'failed';
    // One that was made since has nobody in it, and would take the place of theirs.
    const isNews = next !== carried || waitingCopy() !== null;
    if (contacts && isNews && (await makePhraseCopy(contacts))) carried = next;
    return 'carried';
  }

  return async (gateway: Gateway, { did, exportPrivateKey }: RunningAccount): Promise<PeopleSync> => {
    const seedHex = await exportPrivateKey();
    let isGivenUp = false;
    for (let round = 0; round < MOST_ROUNDS; round++) {
      const copy = await read(gateway, did, seedHex);
      if (!copy) return 'failed';
      if ('noPlace' in copy) return carry(did);
      let own = readLocal(PEOPLE_DUE_KEY) ? null : await port.loadPeople();
      if (!own && copy.rev && !copy.people && !isGivenUp) {
        isGivenUp = await mayGiveUpPeople();
        if (!isGivenUp) return 'closed';
        // Another device may have mended it meanwhile.
        continue;
      }
      if (!own) own = await arrive(did, copy);
      else if (copy.people && copy.people !== seen?.people) own = await follow(did, copy.people);
      // Signed out meanwhile: the copy keeps its people.
      if (!own || !isRunning(did)) return 'failed';
      const result = await upload(gateway, did, seedHex, copy, join(copy, own));
      if (result) return result;
    }
    return 'failed';
  };
}
