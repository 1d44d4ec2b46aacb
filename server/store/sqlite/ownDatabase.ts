/** The database of a single gateway: an SQLite file and other files, all in the gateway's data folder. */
import { join } from 'node:path';
import { createDisk } from '../../disk';
import { createAcceptedRows } from '../../mail/acceptedRows';
import { createMailbox } from '../../mail/mailbox';
import { noSiblings } from '../../siblings';
import type { Database, DatabaseDeps } from '../database';
import { createDiskFiles } from '../diskFiles';
import { refuseMoved } from './databaseFile';
import { openSqlite, storeIn } from './sqliteStore';

/**
 * At this interval, deleted data is removed from the database's journal. Until then, delivered envelopes can still be read from the disk.
 */
const CLEAR_DATABASE_JOURNAL_INTERVAL_MS = 600_000;

/** `onLost` is called when the last changes could not be written. What the gateway has in memory may then differ from the database. */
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
      // While the gateway is still starting, `sockets` returns nothing, and an error of the database ends the start.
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
      chores.every(CLEAR_DATABASE_JOURNAL_INTERVAL_MS, () => {
        // Clearing the journal makes its file smaller. On a full disk this is not done, because the file could not grow again.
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
      // Writes how much space each person uses, in the same transaction as the envelopes. This has to come after the envelopes, because
      // writing them changes the used space.
      sqlite.holdBack(() => {
        mailboxDeps.allowances.save().catch((error) => report('nobody knows how much some have left here', error));
      });
      return mailbox;
    },
    whenWritten: sqlite.afterCommit,
    close: async () => sqlite.close(),
  };
}
