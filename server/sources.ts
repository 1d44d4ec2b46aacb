/**
 * Accounts cost nothing, so a limit for each keeps nobody from filling the disk. What stays here is therefore also counted for the
 * address that it came from, a day long.
 */
import type { Did } from '../src/foundation/records';
import { type Network, networksOf, surroundingsOf } from './addresses';
import type { Chores } from './chores';
import { createTally } from './rates';
import { createRefusals, type Refusals } from './refusals';
import type { Settings } from './settings';
import type { Siblings } from './siblings';

const DAY_MS = 86_400_000;
const MOST_KNOWN = 100_000;
/** A school or a club has one address. */
const LARGEST_CROWD = 50;
/** Of a share, for files, backups and long letters: short texts, keys and account copies find room also where these have filled theirs. */
const PART_OF_FILES = 4 / 5;
/** What others on the same database keep for an address is heard in such parts of its share. */
const TOLD_PART = 1 / 200;
const TELL_MS = 1_000;
const COUNT_GATEWAYS_MS = 60_000;
const MOST_TRIES = 10;
const BACK_WITHIN_MS = 10 * 60_000;
/** What is written anew is always a little longer or shorter. */
export const LITTLE_BYTES = 100;

type Deps = {
  settings: Settings;
  chores: Chores;
  sockets(): { isOnline(did: Did): boolean };
  freeBytes(): number | undefined;
  /** Who keep what they are left on the same disk. */
  siblings?: Pick<Siblings, 'tell' | 'hear' | 'builds'>;
  noteRefusal?: Refusals;
  now(): number;
  say(line: string): void;
};

export function createSources(deps: Deps) {
  const { settings, chores, sockets, freeBytes, siblings, now } = deps;
  const noteRefusal = deps.noteRefusal ?? createRefusals(deps);
  /** Where people were last. Those who are not connected may be forgotten. */
  const addresses = new Map<Did, string>();
  /** Texts, keys and copies that came from each address to this gateway. */
  const kept = createTally();
  /** Files and backups, also those that came to the others. */
  const files = createTally();
  /** Files of which the others have not heard. */
  const untold = new Map<string, number>();
  let gateways = 1;
  /** People who are connected, or were a moment ago, and from where. */
  const present = new Map<Did, string>();
  const leftAt = new Map<Did, number>();
  const crowds = createTally();
  chores.every(DAY_MS, () => {
    kept.clear();
    files.clear();
    untold.clear();
  });

  const sourceOf = (did: Did) => addresses.get(did) ?? '';

  /** If honest people left more each day, the disk would be full within a week. One of them may use all of their room at once. */
  function share(): number {
    const ofOne = settings.blobQuotaBytes + settings.textQuotaBytes;
    const free = freeBytes();
    return free === undefined ? ofOne : Math.max(free / 10, Math.min(free / 2, ofOne));
  }

  // Where nobody knows how large their disk is, each has a share of its own for everybody.
  if (siblings && settings.databaseDiskBytes) {
    siblings.hear('files kept', (text) => {
      for (const [address, bytes] of JSON.parse(text) as [string, number][]) files.add(address, bytes);
    });
    chores.every(TELL_MS, () => {
      const least = TOLD_PART * share();
      const news = [...untold].filter(([, bytes]) => Math.abs(bytes) >= least);
      for (const [address] of news) untold.delete(address);
      if (news.length) siblings.tell('files kept', JSON.stringify(news));
    });
    const count = async () => {
      gateways = Math.max(1, (await siblings.builds()).length);
    };
    chores.every(COUNT_GATEWAYS_MS, count);
    void count().catch(() => {});
  }

  function addFiles(address: string, bytes: number) {
    files.add(address, bytes);
    if (siblings && settings.databaseDiskBytes) untold.set(address, (untold.get(address) ?? 0) + bytes);
  }

  /** People are spread over the gateways, so about as much came to each of the others. */
  const textsOf = (network: Network) => gateways * kept.sumOf(network);

  function isFull(did: Did, bytes: number, isFile: boolean, isTaken: boolean): boolean {
    const full = networksOf(sourceOf(did)).find((network) => {
      const most = share() * network.times * (isTaken ? 2 : 1);
      const mostFiles = Math.max(PART_OF_FILES * most, Math.min(most, settings.blobQuotaBytes));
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

  /** Who has not been seen for the longest time, unless they are still here. */
  function forgetOne() {
    let tries = 0;
    for (const [did, address] of addresses) {
      addresses.delete(did);
      if (!sockets().isOnline(did)) return;
      addresses.set(did, address);
      if (++tries === MOST_TRIES) return;
    }
  }

  /** By a login, or by a request that proves who asks: with several gateways that may come to one that has not seen their login. */
  function met(did: Did, address: string) {
    addresses.delete(did);
    addresses.set(did, address);
    if (addresses.size > MOST_KNOWN) forgetOne();
  }

  function forget(did: Did) {
    const address = present.get(did);
    if (address !== undefined) crowds.add(address, -1);
    present.delete(did);
    leftAt.delete(did);
  }
  chores.every(60_000, () => {
    for (const [did, at] of leftAt) if (Math.abs(now() - at) >= BACK_WITHIN_MS) forget(did);
  });

  return {
    met,
    joined(did: Did, address: string) {
      met(did, address);
      forget(did);
      present.set(did, address);
      crowds.add(address, 1);
    },
    /** Nowhere connected any more. They still count for a while: a school whose line was cut comes back all at once. */
    left: (did: Did): void => void leftAt.set(did, now()),
    /** Empty where nobody knows it. */
    addressOf: sourceOf,
    surroundingsOf: (did: Did) => surroundingsOf(sourceOf(did)),
    /** How much the limit of one person at one address has to grow for a network and those who share it. */
    breadthOf: (network: Network): number =>
      network.times * Math.min(LARGEST_CROWD, Math.max(1, crowds.sumOf(network))),
    /**
     * `isTaken`: by people who are there. Few of them leave it here, and the neighbours of somebody with a grudge go on writing. What grows
     * that is here already has as much.
     */
    hasRoom: (did: Did, bytes: number, isTaken = false): boolean => !isFull(did, bytes, false, isTaken),
    /** The same for files, backups and long letters. */
    hasRoomForFile: (did: Did, bytes: number, isTaken = false): boolean => !isFull(did, bytes, true, isTaken),
    /** Fewer than none when something of theirs is gone. */
    add: (did: Did, bytes: number): void => kept.add(sourceOf(did), bytes),
    /** What the answer gives back returns to that address, wherever they are by then. */
    addFile(did: Did, bytes: number): () => void {
      const source = sourceOf(did);
      addFiles(source, bytes);
      return () => addFiles(source, -bytes);
    },
  };
}
export type Sources = ReturnType<typeof createSources>;
