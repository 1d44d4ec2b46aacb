/**
 * Limits how much can be stored from each network address in a day. Accounts cost nothing, so an attacker with many accounts could fill the
 * disk if there were only a limit for each account.
 */
import type { Did } from '../src/foundation/records';
import { type Network, networksOf, surroundingsOf } from './addresses';
import type { Chores } from './chores';
import { createTally } from './rates';
import { createRefusals, type Refusals } from './refusals';
import type { Settings } from './settings';
import type { Siblings } from './siblings';

const DAY_MS = 86_400_000;
/**
 * For this many people, the gateway remembers the address from which they last connected. What it stores for them counts towards the limit
 * of that address.
 */
const FORGET_IP_ADDRESSES_OF_OFFLINE_PEOPLE_ABOVE_NUMBER = 100_000;
/**
 * The limits of an address are multiplied by the number of people there, because a whole school may have one address. This is the highest
 * factor.
 */
const MAX_LIMIT_FACTOR_FOR_SHARED_IP_ADDRESS = 50;
/**
 * Each address may use a share of the disk. Files, backups and large envelopes may fill only this part of the share, or as much as one
 * person may upload if that is more. The rest is for short messages, keys and account copies.
 */
const MAX_PART_OF_IP_DISK_QUOTA_FOR_FILES = 4 / 5;
/**
 * A gateway tells the others how many bytes of files have come from an address, as soon as these are at least this part of the address's
 * share of the disk.
 */
const MIN_REPORTED_IP_DISK_USE_CHANGE_AS_QUOTA_SHARE = 1 / 200;
const REPORT_DISK_USE_TO_OTHER_GATEWAYS_INTERVAL_MS = 1_000;
const COUNT_RUNNING_GATEWAYS_INTERVAL_MS = 60_000;
/** To delete the address of one person who is offline, the gateway checks at most this many people. */
const MAX_PEOPLE_CHECKED_TO_FORGET_ONE_IP_ADDRESS = 10;
/** For this long after disconnecting, a person still counts as one of the people at their address. */
const DISCONNECTED_PERSON_COUNTS_AT_IP_ADDRESS_FOR_MS = 10 * 60_000;
/** Even if the disk has no space, a client can replace stored data, such as its key bundle, by data that is longer by up to this much. */
export const MAX_GROWTH_OF_REPLACED_DATA_ON_FULL_DISK_BYTES = 100;

type Deps = {
  settings: Settings;
  chores: Chores;
  sockets(): { isOnline(did: Did): boolean };
  freeBytes(): number | undefined;
  /** The other gateways. If `databaseDiskBytes` is set, they tell each other how much each address has stored. */
  siblings?: Pick<Siblings, 'tell' | 'hear' | 'builds'>;
  noteRefusal?: Refusals;
  now(): number;
  say(line: string): void;
};

export function createSources(deps: Deps) {
  const { settings, chores, sockets, freeBytes, siblings, now } = deps;
  const noteRefusal = deps.noteRefusal ?? createRefusals(deps);
  /** For each person, the address from which they last connected. The oldest entries of people who are offline may be deleted. */
  const addresses = new Map<Did, string>();
  /** For each address, how many bytes of messages, keys and account copies this gateway has stored since the counts were last cleared. */
  const kept = createTally();
  /**
   * For each address, how many bytes of files and backups this gateway has stored, and others have reported, since the counts were last
   * cleared.
   */
  const files = createTally();
  /** For each address, how many bytes of files and backups this gateway has stored without telling the other gateways yet. */
  const untold = new Map<string, number>();
  let gateways = 1;
  /** For each person who is connected, or was so in the last minutes, their address. */
  const present = new Map<Did, string>();
  const leftAt = new Map<Did, number>();
  const crowds = createTally();
  chores.every(DAY_MS, () => {
    kept.clear();
    files.clear();
    untold.clear();
  });

  const sourceOf = (did: Did) => addresses.get(did) ?? '';

  /**
   * How many bytes one address can store in a day. This is a tenth of the free space on the disk, or the quota of one person if that is
   * more, but at most half of the free space.
   */
  function share(): number {
    const ofOne = settings.blobQuotaBytes + settings.textQuotaBytes;
    const free = freeBytes();
    return free === undefined ? ofOne : Math.max(free / 10, Math.min(free / 2, ofOne));
  }

  // The gateways only add up what each address has stored if the operator has set the size of the database's disk. Otherwise each gateway
  // counts only for itself.
  if (siblings && settings.databaseDiskBytes) {
    siblings.hear('files kept', (text) => {
      for (const [address, bytes] of JSON.parse(text) as [string, number][]) files.add(address, bytes);
    });
    chores.every(REPORT_DISK_USE_TO_OTHER_GATEWAYS_INTERVAL_MS, () => {
      const least = MIN_REPORTED_IP_DISK_USE_CHANGE_AS_QUOTA_SHARE * share();
      const news = [...untold].filter(([, bytes]) => Math.abs(bytes) >= least);
      for (const [address] of news) untold.delete(address);
      if (news.length) siblings.tell('files kept', JSON.stringify(news));
    });
    const count = async () => {
      gateways = Math.max(1, (await siblings.builds()).length);
    };
    chores.every(COUNT_RUNNING_GATEWAYS_INTERVAL_MS, count);
    void count().catch(() => {});
  }

  function addFiles(address: string, bytes: number) {
    files.add(address, bytes);
    if (siblings && settings.databaseDiskBytes) untold.set(address, (untold.get(address) ?? 0) + bytes);
  }

  /**
   * How many bytes of messages, keys and account copies all gateways have stored from this network. This is an estimate: people are spread
   * evenly over the gateways, so each gateway has stored about as much as this one.
   */
  const textsOf = (network: Network) => gateways * kept.sumOf(network);

  function isFull(did: Did, bytes: number, isFile: boolean, isTaken: boolean): boolean {
    const full = networksOf(sourceOf(did)).find((network) => {
      const most = share() * network.times * (isTaken ? 2 : 1);
      const mostFiles = Math.max(MAX_PART_OF_IP_DISK_QUOTA_FOR_FILES * most, Math.min(most, settings.blobQuotaBytes));
      return textsOf(network) + files.sumOf(network) + bytes > (isFile ? mostFiles : most);
    });
    if (full)
      noteRefusal(
        full.name || 'somebody whose address no proxy names',
        `has filled its share of the disk${isFile ? ' for files' : ''}: nothing more is kept from there for up to a day`,
        settings.databaseUrl ? 'HALVEX_DATABASE_DISK_MB' : 'HALVEX_FILES_MB',
      );
    return full !== undefined;
  }

  /** Deletes the address of the person who connected longest ago. People who are still connected are skipped. */
  function forgetOne() {
    let tries = 0;
    for (const [did, address] of addresses) {
      addresses.delete(did);
      if (!sockets().isOnline(did)) return;
      addresses.set(did, address);
      if (++tries === MAX_PEOPLE_CHECKED_TO_FORGET_ONE_IP_ADDRESS) return;
    }
  }

  /**
   * Notes from which address a person has connected. Called after a login, and for each request with a valid access token, because such a
   * request may come to a gateway that has not seen the login.
   */
  function met(did: Did, address: string) {
    addresses.delete(did);
    addresses.set(did, address);
    if (addresses.size > FORGET_IP_ADDRESSES_OF_OFFLINE_PEOPLE_ABOVE_NUMBER) forgetOne();
  }

  function forget(did: Did) {
    const address = present.get(did);
    if (address !== undefined) crowds.add(address, -1);
    present.delete(did);
    leftAt.delete(did);
  }
  chores.every(60_000, () => {
    for (const [did, at] of leftAt)
      if (Math.abs(now() - at) >= DISCONNECTED_PERSON_COUNTS_AT_IP_ADDRESS_FOR_MS) forget(did);
  });

  return {
    met,
    joined(did: Did, address: string) {
      met(did, address);
      forget(did);
      present.set(did, address);
      crowds.add(address, 1);
    },
    /**
     * Call this when a person has disconnected. The limits of their address still count this person for ten minutes. If the connection of a
     * whole school breaks, everybody reconnects at the same moment and needs the higher limits.
     */
    left: (did: Did): void => void leftAt.set(did, now()),
    /** Returns the address from which this person last connected, or an empty text if it is not known. */
    addressOf: sourceOf,
    surroundingsOf: (did: Did) => surroundingsOf(sourceOf(did)),
    /**
     * Returns how many times as high the limits of a network are as those of one person at one address. This grows with the number of
     * connected people there.
     */
    breadthOf: (network: Network): number =>
      network.times * Math.min(MAX_LIMIT_FACTOR_FOR_SHARED_IP_ADDRESS, Math.max(1, crowds.sumOf(network))),
    /**
     * Whether `bytes` more can be stored for this person's address. If `isTaken` is true, the data does not fill the disk, because the
     * recipients are online and fetch it immediately, or because it replaces older data. Then the limit is twice as high, so that people
     * can still write to each other when an attacker at the same address has used up the usual limit.
     */
    hasRoom: (did: Did, bytes: number, isTaken = false): boolean => !isFull(did, bytes, false, isTaken),
    /**
     * Whether a file, backup or large envelope of this size can be stored for this person's address. Such data may fill only a part of the
     * address's share of the disk.
     */
    hasRoomForFile: (did: Did, bytes: number, isTaken = false): boolean => !isFull(did, bytes, true, isTaken),
    /** Counts stored bytes for this person's address. `bytes` is negative when data was deleted. */
    add: (did: Did, bytes: number): void => kept.add(sourceOf(did), bytes),
    /**
     * Counts bytes of a file for this person's address. The returned function subtracts them again from the same address, even if the
     * person has another one by then.
     */
    addFile(did: Did, bytes: number): () => void {
      const source = sourceOf(did);
      addFiles(source, bytes);
      return () => addFiles(source, -bytes);
    },
  };
}
export type Sources = ReturnType<typeof createSources>;
