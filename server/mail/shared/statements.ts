/** How the shared mailbox speaks to PostgreSQL: a few statements for all that came together, and none for a single letter. */

import type { Did } from '../../../src/foundation/records';

/** One list for each column, as PostgreSQL writes them: for texts without quotes and blanks, and for numbers. */
export const listOf = (values: readonly (string | number)[]) => `{${values.join(',')}}`;

/** What each sender has back: the room that is free again, and the letters that have lost a reader. */
export type Gone = { sender: Did; bytes: number; letters: number[] | null };
/** What a letter takes for each reader besides itself, with its traces in other tables and in their indexes. */
export const ROOM_PER_READER = 600;
/** What a row of "mail" takes: an envelope for many lies apart. */
const ROOM = `${ROOM_PER_READER} + CASE WHEN letter IS NULL THEN size ELSE 0 END`;
/** Notes the room that new rows take, in the same statement: nothing else would be right after a crash. */
export const noteRoom = (filed: string, apart?: string) => `
  INSERT INTO text_changes SELECT sender, sum(bytes) FROM (
    SELECT sender, ${ROOM} AS bytes FROM ${filed} ${apart ? `UNION ALL SELECT sender, size FROM ${apart}` : ''}
  ) AS new GROUP BY sender`;
/** What follows `gone`, the deleted rows of "mail". */
export const GIVE_BACK = `
  noted AS (INSERT INTO text_changes SELECT sender, -sum(${ROOM}) FROM gone GROUP BY sender)
  SELECT sender, sum(${ROOM}) AS bytes, json_agg(letter) FILTER (WHERE letter IS NOT NULL) AS letters
  FROM gone GROUP BY sender`;

export { LAZILY } from '../../store/postgres/postgresStore';

const PAUSE_MS = 1_000;

/** Runs `work` whenever there is something to do, and once at a time. When it fails it runs again a little later. */
export function createLoop(work: () => Promise<void>, report: (error: unknown) => void) {
  let isRunning = false;
  let isAsked = false;
  return async () => {
    isAsked = true;
    if (isRunning) return;
    isRunning = true;
    // All that comes in this moment goes together.
    await new Promise(setImmediate);
    while (isAsked) {
      isAsked = false;
      try {
        await work();
      } catch (error) {
        report(error);
        isAsked = true;
        await new Promise((resolve) => setTimeout(resolve, PAUSE_MS));
      }
    }
    isRunning = false;
  };
}

/** Many texts as one value, of which each row takes its piece: to quote and to read them one by one costs more than all the rest. */
export function createPieces() {
  const texts: string[] = [];
  let end = 1;
  return {
    /** `length` in bytes. */
    add(text: string, length = Buffer.byteLength(text)): { from: number; length: number } {
      const from = end;
      texts.push(text);
      end += length;
      return { from, length };
    },
    all: () => Buffer.from(texts.join('')),
  };
}
export const NO_PIECE = { from: 1, length: 0 };
/** Cuts a text out of a column of bytes, where two columns of numbers say. */
export const pieceOf = (bytes: string, from: string, length: string) =>
  `CASE WHEN ${length} > 0 THEN convert_from(substring(${bytes} FROM ${from} FOR ${length}), 'UTF8') END`;
