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

/** Everything that a gateway stores: in its own data folder or, for several gateways together, in one PostgreSQL database. */
export type Database = {
  store: Store;
  siblings: Siblings;
  files: Files;
  /**
   * By how many milliseconds the clock of the database is ahead of this machine's. Several gateways use the clock of the database, so that
   * their dates agree.
   */
  clockAheadMs?(): Promise<number>;
  /** Adds up how much space the envelopes of each person take. Only PostgreSQL needs this, because it notes each envelope separately. */
  addUpRoom(): Promise<unknown>;
  openDisk(allowances: Allowances): Disk;
  openMailbox(deps: MailboxDeps): Mailbox | Promise<Mailbox>;
  /** Runs the callback when everything written so far is on disk. If writing fails, the callback never runs. */
  whenWritten(run: () => void): void;
  close(): Promise<void>;
};
