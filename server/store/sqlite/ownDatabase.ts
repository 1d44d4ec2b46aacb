/** The database of a single gateway: SQLite and files in its data folder. */
import { join } from 'node:path';
import { createDisk } from '../../disk';
import { createAcceptedRows } from '../../mail/acceptedRows';
import { createMailbox } from '../../mail/mailbox';
import { noSiblings } from '../../siblings';
import type { Database, DatabaseDeps } from '../database';
import { createDiskFiles } from '../diskFiles';
import { refuseMoved } from './databaseFile';
import { openSqlite, storeIn } from './sqliteStore';

/** Delivered envelopes stay readable in the journal on the disk for at most this long. */
const CLEAR_JOURNAL_INTERVAL_MS = 600_000;

/** `onLost`: the last changes could not be written, so everything in memory may be wrong. */
type Deps = DatabaseDeps & { durable: boolean; onLost(): void };

export function openOwnDatabase({ durable, onLost, ...deps }: Deps): Database {
  const { settings, chores, sockets, say, report } = deps;
  const { dataDir } = settings;
  const path = join(dataDir, 'gateway.db');
  refuseMoved(path);
  let forgetMail = () => {};
  const sqlite = openSqlite({
    path,
    durable,
    say,
    onLost(error) {
      // The gateway is still starting. The error ends the start, and says why.
      if (!sockets()) throw error;
      report('changes could not be written', error);
      forgetMail();
      onLost();
    },
  });
  const store = storeIn(sqlite);

  return {
    store,
    siblings: noSiblings(store),
    files: createDiskFiles(dataDir, durable),
    addUpRoom: async () => {},
    openDisk(allowances) {
      const disk = createDisk({ ...deps, dataDir, sqlite, allowances });
      chores.every(CLEAR_JOURNAL_INTERVAL_MS, () => {
        // On a full disk, the journal is not cleared, because it could not grow again.
        if (disk.hasRoomFor('files')) sqlite.clearJournal();
      });
      return disk;
    },
    openMailbox(mailboxDeps) {
      const mailbox = createMailbox({
        ...mailboxDeps,
        sqlite,
        acceptedRows: createAcceptedRows({ ...mailboxDeps, query: store.query }),
      });
      forgetMail = mailbox.reload;
      // Writes the sums of used space in the same transaction as the envelopes, and after them, because envelopes change these sums.
      sqlite.holdBack(() => {
        mailboxDeps.allowances.save().catch((error) => report('nobody knows how much some have left here', error));
      });
      return mailbox;
    },
    whenWritten: sqlite.afterCommit,
    close: async () => sqlite.close(),
  };
}
