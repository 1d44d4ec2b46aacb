/** How the shared mailbox speaks to PostgreSQL: a few statements for all that came together, and none for a single letter. */

/** One list for each column, as PostgreSQL writes them: for texts without quotes and blanks, and for numbers. */
export const listOf = (values: readonly (string | number)[]) => `{${values.join(',')}}`;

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
    add(text: string): { from: number; length: number } {
      const piece = { from: end, length: Buffer.byteLength(text) };
      texts.push(text);
      end += piece.length;
      return piece;
    },
    all: () => Buffer.from(texts.join('')),
  };
}
export const NO_PIECE = { from: 1, length: 0 };
/** For a column of bytes and two of numbers. */
export const pieceOf = (bytes: string, from: string, length: string) =>
  `CASE WHEN ${length} > 0 THEN convert_from(substring(${bytes} FROM ${from} FOR ${length}), 'UTF8') END`;
