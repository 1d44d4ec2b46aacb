import type { Did } from '../../src/foundation/records';
import type { Allowances } from '../allowances';
import type { Chores } from '../chores';
import type { Clock } from '../clock';
import type { Disk } from '../disk';
import type { Mailbox, Wake } from '../mail/mailbox';
import type { Refusals } from '../refusals';
import type { Settings } from '../settings';
import type { Siblings } from '../siblings';
import type { Sockets } from '../sockets';
import type { Sources } from '../sources';
import type { Files } from './files';
import type { Store } from './store';

export type DatabaseDeps = {
  settings: Settings;
  chores: Chores;
  clock: Clock;
  sockets(): Sockets;
  now(): number;
  report(event: string, error: unknown): void;
  say(line: string): void;
};
export type MailboxDeps = DatabaseDeps & {
  siblings: Siblings;
  disk: Disk;
  allowances: Allowances;
  sources: Pick<Sources, 'surroundingsOf'>;
  noteRefusal: Refusals;
  absent(recipient: Did, n: number, wake: Wake, woken: () => void): Promise<void>;
};

/**
 * What the gateway needs of its database. A single gateway stores everything in its own data folder. Several gateways share a PostgreSQL
 * database.
 */
export type Database = {
  store: Store;
  siblings: Siblings;
  files: Files;
  /**
   * Returns by how many milliseconds the clock of a shared database is ahead of this machine's. Gateways with a shared database use its
   * clock, so that their dates agree.
   */
  clockAheadMs?(): Promise<number>;
  /** Adds up how much space each person uses. Only PostgreSQL needs this, because it has a separate row for each change. */
  addUpRoom(): Promise<unknown>;
  openDisk(allowances: Allowances): Disk;
  openMailbox(deps: MailboxDeps): Mailbox | Promise<Mailbox>;
  /** Calls `run` when everything that was written so far is on the disk. If writing it fails, `run` is never called. */
  whenWritten(run: () => void): void;
  close(): Promise<void>;
};
