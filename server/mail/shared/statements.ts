/**
 * Helpers for the PostgreSQL queries of the shared mailbox. One query handles many envelopes, because a query for each envelope would be
 * slow.
 */

import type { Did } from '../../../src/foundation/records';

/** Writes a list as a PostgreSQL array. Its values have to be numbers, or texts without quotes, commas and spaces. */
export const listOf = (values: readonly (string | number)[]) => `{${values.join(',')}}`;

/**
 * What became free when envelopes of one sender were deleted: how many bytes the sender gets back, and the ids of envelopes to several
 * people that now have a reader less.
 */
export type Gone = { sender: Did; bytes: number; letters: number[] | null };
/**
 * How many bytes an envelope uses on the disk for each recipient, in addition to its own size: rows in several tables, and their entries in
 * indexes.
 */
export const EXTRA_DISK_BYTES_PER_ENVELOPE_RECIPIENT = 600;
/**
 * How many bytes a row of the table `mail` uses. If `letter` is set, the envelope is for several people, and its text is in the table
 * `letters` and not in this row.
 */
const DISK_BYTES_OF_ENVELOPE_ROW_SQL = `${EXTRA_DISK_BYTES_PER_ENVELOPE_RECIPIENT} + CASE WHEN letter IS NULL THEN size ELSE 0 END`;
/**
 * SQL that adds the bytes of new envelopes to what their senders have stored. It is a part of the statement that inserts the envelopes. So
 * both are written or neither, even in a crash.
 */
export const noteRoom = (filed: string, apart?: string) => `
  INSERT INTO text_changes SELECT sender, sum(bytes) FROM (
    SELECT sender, ${DISK_BYTES_OF_ENVELOPE_ROW_SQL} AS bytes FROM ${filed} ${apart ? `UNION ALL SELECT sender, size FROM ${apart}` : ''}
  ) AS new GROUP BY sender`;
/**
 * SQL that subtracts the bytes of deleted envelopes from what their senders have stored. It is the end of a statement that first deletes
 * rows of the table `mail` and calls them `gone`.
 */
export const SUBTRACT_DELETED_BYTES_FROM_SENDERS_SQL = `
  noted AS (INSERT INTO text_changes SELECT sender, -sum(${DISK_BYTES_OF_ENVELOPE_ROW_SQL}) FROM gone GROUP BY sender)
  SELECT sender, sum(${DISK_BYTES_OF_ENVELOPE_ROW_SQL}) AS bytes, json_agg(letter) FILTER (WHERE letter IS NOT NULL) AS letters
  FROM gone GROUP BY sender`;

export { COMMIT_WITHOUT_WAITING_FOR_DISK_SQL as WITHOUT_DISK_WAIT_SQL } from '../../store/postgres/postgresStore';

const FAILED_DATABASE_WORK_RETRY_DELAY_MS = 1_000;

/**
 * Returns a function that starts `work`, but never twice at the same time. If it is called while `work` is running, `work` runs once more
 * afterwards. If `work` fails, it runs again a second later.
 */
export function createLoop(work: () => Promise<void>, report: (error: unknown) => void) {
  let isRunning = false;
  let isAsked = false;
  return async () => {
    isAsked = true;
    if (isRunning) return;
    isRunning = true;
    // Waits until the end of this round of the event loop, so that everything that arrives in this round is handled by one run of `work`.
    await new Promise(setImmediate);
    while (isAsked) {
      isAsked = false;
      try {
        await work();
      } catch (error) {
        report(error);
        isAsked = true;
        await new Promise((resolve) => setTimeout(resolve, FAILED_DATABASE_WORK_RETRY_DELAY_MS));
      }
    }
    isRunning = false;
  };
}

/**
 * Joins many texts into one value for a query, from which SQL cuts the text for each row. If each text were a value of its own, quoting and
 * parsing them would take longer than the rest of the query.
 */
export function createPieces() {
  const texts: string[] = [];
  let end = 1;
  return {
    /** Appends a text to the value in which all texts are joined. Returns at which byte the text begins, and how many bytes it has. */
    add(text: string, length = Buffer.byteLength(text)): { from: number; length: number } {
      const from = end;
      texts.push(text);
      end += length;
      return { from, length };
    },
    all: () => Buffer.from(texts.join('')),
  };
}
/** The position of the text for rows that have none: 0 bytes at the beginning of the joined texts. PostgreSQL counts bytes from 1. */
export const EMPTY_TEXT_POSITION_IN_JOINED_TEXTS = { from: 1, length: 0 };
/**
 * SQL that cuts one text out of a value in which many texts are joined. `bytes` is the column with this value. `from` and `length` are the
 * columns that say where the text is.
 */
export const pieceOf = (bytes: string, from: string, length: string) =>
  `CASE WHEN ${length} > 0 THEN convert_from(substring(${bytes} FROM ${from} FOR ${length}), 'UTF8') END`;
