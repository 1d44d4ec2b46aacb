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

/** Where a gateway keeps everything: alone in its data folder, or together with others in one PostgreSQL. */
export type Database = {
  store: Store;
  siblings: Siblings;
  files: Files;
  /** How much its clock is ahead of this machine's: what several gateways date has to agree. */
  clockAheadMs?(): Promise<number>;
  /** What letters have changed of the room of each person, where that is noted letter by letter. */
  addUpRoom(): Promise<unknown>;
  openDisk(allowances: Allowances): Disk;
  openMailbox(deps: MailboxDeps): Mailbox | Promise<Mailbox>;
  /** Runs once everything written so far is on disk: at once when it is, and never if it could not be written. */
  whenWritten(run: () => void): void;
  close(): Promise<void>;
};
