/**
 * Limits how much can be stored from each network address. Accounts cost nothing, so a limit for each account cannot keep an attacker from
 * filling the disk. What people store therefore also counts for their address, for one day.
 */
import type { Did } from '../src/foundation/records';
import { type Network, networksOf, surroundingsOf } from './addresses';
import type { Chores } from './chores';
import { createTally } from './rates';
import { createRefusals, type Refusals } from './refusals';
import type { Settings } from './settings';
import type { Siblings } from './siblings';

const DAY_MS = 86_400_000;
const MAX_REMEMBERED_ADDRESSES = 100_000;
/** A school or a club has one address, so the limits of an address grow with the people there, but to no more than 50 times. */
const MAX_ADDRESS_LIMIT_FACTOR = 50;
/**
 * Each address has a share of the disk. Files, backups and large envelopes may fill only this part of it, so that there is always space for
 * short messages, keys and account copies.
 */
const MAX_DISK_SHARE_FOR_FILES = 4 / 5;
/**
 * A gateway tells the others how many bytes of files came from an address, when these are at least this part of the address's share of the
 * disk.
 */
const MIN_DISK_SHARE_TO_REPORT = 1 / 200;
const ADDRESS_USAGE_REPORT_INTERVAL_MS = 1_000;
const GATEWAY_COUNT_INTERVAL_MS = 60_000;
const MAX_TRIES_TO_FORGET_ADDRESS = 10;
const PEOPLE_COUNTED_AFTER_DISCONNECT_MS = 10 * 60_000;
/** When a client replaces stored data, the new data may always be a little longer, even if there is no space. */
export const ALWAYS_ALLOWED_GROWTH_BYTES = 100;

type Deps = {
  settings: Settings;
  chores: Chores;
  sockets(): { isOnline(did: Did): boolean };
  freeBytes(): number | undefined;
  /** The other gateways, if they store their data on the same disk. */
  siblings?: Pick<Siblings, 'tell' | 'hear' | 'builds'>;
  noteRefusal?: Refusals;
  now(): number;
  say(line: string): void;
};

export function createSources(deps: Deps) {
  const { settings, chores, sockets, freeBytes, siblings, now } = deps;
  const noteRefusal = deps.noteRefusal ?? createRefusals(deps);
  /** The last address of each person. Those of people who are offline may be forgotten. */
  const addresses = new Map<Did, string>();
  /** Bytes of messages, keys and account copies that came to this gateway from each address. */
  const kept = createTally();
  /** Bytes of files and backups from each address, including those that came to the other gateways. */
  const files = createTally();
  /** For each address, the bytes of files of which the other gateways have not been told yet. */
  const untold = new Map<string, number>();
  let gateways = 1;
  /** The addresses of people who are connected, or were a moment ago. */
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
   * How many bytes one address can store in a day: a tenth of the free disk or, if that is more, the quota of one person. If ordinary
   * people stored more each day, the disk would be full within a week.
   */
  function share(): number {
    const ofOne = settings.blobQuotaBytes + settings.textQuotaBytes;
    const free = freeBytes();
    return free === undefined ? ofOne : Math.max(free / 10, Math.min(free / 2, ofOne));
  }

  // If the size of the database's disk is not known, each gateway counts for itself.
  if (siblings && settings.databaseDiskBytes) {
    siblings.hear('files kept', (text) => {
      for (const [address, bytes] of JSON.parse(text) as [string, number][]) files.add(address, bytes);
    });
    chores.every(ADDRESS_USAGE_REPORT_INTERVAL_MS, () => {
      const least = MIN_DISK_SHARE_TO_REPORT * share();
      const news = [...untold].filter(([, bytes]) => Math.abs(bytes) >= least);
      for (const [address] of news) untold.delete(address);
      if (news.length) siblings.tell('files kept', JSON.stringify(news));
    });
    const count = async () => {
      gateways = Math.max(1, (await siblings.builds()).length);
    };
    chores.every(GATEWAY_COUNT_INTERVAL_MS, count);
    void count().catch(() => {});
  }

  function addFiles(address: string, bytes: number) {
    files.add(address, bytes);
    if (siblings && settings.databaseDiskBytes) untold.set(address, (untold.get(address) ?? 0) + bytes);
  }

  /** People are spread evenly over the gateways, so each of the others has stored about as much from this address. */
  const textsOf = (network: Network) => gateways * kept.sumOf(network);

  function isFull(did: Did, bytes: number, isFile: boolean, isTaken: boolean): boolean {
    const full = networksOf(sourceOf(did)).find((network) => {
      const most = share() * network.times * (isTaken ? 2 : 1);
      const mostFiles = Math.max(MAX_DISK_SHARE_FOR_FILES * most, Math.min(most, settings.blobQuotaBytes));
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

  /** Forgets the person who has not been seen for the longest time, unless they are still connected. */
  function forgetOne() {
    let tries = 0;
    for (const [did, address] of addresses) {
      addresses.delete(did);
      if (!sockets().isOnline(did)) return;
      addresses.set(did, address);
      if (++tries === MAX_TRIES_TO_FORGET_ADDRESS) return;
    }
  }

  /**
   * Notes a person's address after a login or a request with a valid token. With several gateways, such a request may come to one that has
   * not seen the login.
   */
  function met(did: Did, address: string) {
    addresses.delete(did);
    addresses.set(did, address);
    if (addresses.size > MAX_REMEMBERED_ADDRESSES) forgetOne();
  }

  function forget(did: Did) {
    const address = present.get(did);
    if (address !== undefined) crowds.add(address, -1);
    present.delete(did);
    leftAt.delete(did);
  }
  chores.every(60_000, () => {
    for (const [did, at] of leftAt) if (Math.abs(now() - at) >= PEOPLE_COUNTED_AFTER_DISCONNECT_MS) forget(did);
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
     * The person is not connected any more. They still count for a while, because a whole school comes back at once after its connection
     * broke.
     */
    left: (did: Did): void => void leftAt.set(did, now()),
    /** The last address of a person; empty if it is not known. */
    addressOf: sourceOf,
    surroundingsOf: (did: Did) => surroundingsOf(sourceOf(did)),
    /** The limit of a network, as a multiple of the limit of one person at one address. It grows with the number of people there. */
    breadthOf: (network: Network): number =>
      network.times * Math.min(MAX_ADDRESS_LIMIT_FACTOR, Math.max(1, crowds.sumOf(network))),
    /**
     * `isTaken`: the recipients are online, so only little of it is stored for long. The limit is then twice as high, so that people can go
     * on writing next to an attacker. The same limit is used for data that replaces older data.
     */
    hasRoom: (did: Did, bytes: number, isTaken = false): boolean => !isFull(did, bytes, false, isTaken),
    /** Like `hasRoom`, but for files, backups and large envelopes. */
    hasRoomForFile: (did: Did, bytes: number, isTaken = false): boolean => !isFull(did, bytes, true, isTaken),
    /** `bytes` is negative when data was deleted. */
    add: (did: Did, bytes: number): void => kept.add(sourceOf(did), bytes),
    /** Counts bytes of a file. The returned function takes them back from the same address, even if the person has moved to another one. */
    addFile(did: Did, bytes: number): () => void {
      const source = sourceOf(did);
      addFiles(source, bytes);
      return () => addFiles(source, -bytes);
    },
  };
}
export type Sources = ReturnType<typeof createSources>;
