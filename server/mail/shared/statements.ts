/**
 * Helpers for the PostgreSQL queries of the shared mailbox. Each query handles many envelopes, because one for each envelope would be slow.
 */

import type { Did } from '../../../src/foundation/records';

/** Writes the values of one column as a PostgreSQL array: numbers, or texts without quotes, commas and spaces. */
export const listOf = (values: readonly (string | number)[]) => `{${values.join(',')}}`;

/**
 * What a sender gets back for removed envelopes: the bytes that became free, and the ids of those envelopes to several people that have
 * lost a reader.
 */
export type Gone = { sender: Did; bytes: number; letters: number[] | null };
/** What an envelope takes on the disk for each reader, in addition to its own size: rows in several tables, and their indexes. */
export const DISK_BYTES_PER_READER = 600;
/** The bytes of one row in the table `mail`. Envelopes to several people are stored in another table. */
const BYTES_OF_ROW_SQL = `${DISK_BYTES_PER_READER} + CASE WHEN letter IS NULL THEN size ELSE 0 END`;
/**
 * Counts the bytes of new rows for their senders. This is a part of the statement that inserts them, so that the sums are right after a
 * crash.
 */
export const noteRoom = (filed: string, apart?: string) => `
  INSERT INTO text_changes SELECT sender, sum(bytes) FROM (
    SELECT sender, ${BYTES_OF_ROW_SQL} AS bytes FROM ${filed} ${apart ? `UNION ALL SELECT sender, size FROM ${apart}` : ''}
  ) AS new GROUP BY sender`;
/** Counts the free bytes for the senders of deleted envelopes. Follows `gone`, which contains the deleted rows of the table `mail`. */
export const RETURN_BYTES_SQL = `
  noted AS (INSERT INTO text_changes SELECT sender, -sum(${BYTES_OF_ROW_SQL}) FROM gone GROUP BY sender)
  SELECT sender, sum(${BYTES_OF_ROW_SQL}) AS bytes, json_agg(letter) FILTER (WHERE letter IS NOT NULL) AS letters
  FROM gone GROUP BY sender`;

export { WITHOUT_DISK_WAIT_SQL } from '../../store/postgres/postgresStore';

const FAILED_WORK_RETRY_DELAY_MS = 1_000;

/**
 * Returns a function that starts `work`. `work` never runs twice at the same time. If the function is called while `work` runs, `work` runs
 * once more afterwards. If `work` fails, it is tried again a second later.
 */
export function createLoop(work: () => Promise<void>, report: (error: unknown) => void) {
  let isRunning = false;
  let isAsked = false;
  return async () => {
    isAsked = true;
    if (isRunning) return;
    isRunning = true;
    // Waits until everything that comes in this round of the event loop is there, to handle it together.
    await new Promise(setImmediate);
    while (isAsked) {
      isAsked = false;
      try {
        await work();
      } catch (error) {
        report(error);
        isAsked = true;
        await new Promise((resolve) => setTimeout(resolve, FAILED_WORK_RETRY_DELAY_MS));
      }
    }
    isRunning = false;
  };
}

/**
 * Joins many texts to one value, from which each row takes its part. Quoting and parsing them one by one would cost more than everything
 * else.
 */
export function createPieces() {
  const texts: string[] = [];
  let end = 1;
  return {
    /** Adds a text, and returns its place in the joined value. `length`: the length of the text in bytes. */
    add(text: string, length = Buffer.byteLength(text)): { from: number; length: number } {
      const from = end;
      texts.push(text);
      end += length;
      return { from, length };
    },
    all: () => Buffer.from(texts.join('')),
  };
}
/** The place of an empty text. PostgreSQL counts characters and bytes from 1. */
export const NO_PIECE = { from: 1, length: 0 };
/** SQL that cuts a text out of a column of bytes. `from` and `length` are names of columns. */
export const pieceOf = (bytes: string, from: string, length: string) =>
  `CASE WHEN ${length} > 0 THEN convert_from(substring(${bytes} FROM ${from} FOR ${length}), 'UTF8') END`;
