/**
 * Stores files in PostgreSQL. They are divided into pieces, so that none is in memory as a whole, and a file gets its name only when it is
 * complete.
 */
import { randomBytes } from 'node:crypto';
import { setImmediate as nextRound } from 'node:timers/promises';
import type { Clock } from '../../clock';
import { createFairQueue } from '../../fairQueue';
import type { Files } from '../files';
import { one, type Store } from '../store';
import { WITHOUT_DISK_WAIT_SQL } from './postgresStore';

/** The largest upload fits into one piece. */
export const FILE_PIECE_BYTES = 1024 * 1024;
/** How much of a piece is read at once. This much stays in memory while its reader is slow. */
const BYTES_PER_FILE_READ = 256 * 1024;
/** Each read of a file takes one of the few database connections, which messages need, too. */
const MAX_PARALLEL_FILE_READS = 2;
/**
 * So many rounds of the event loop pass between two reads of files. Each round accepts one new connection, and decoding what was read takes
 * long.
 */
const EVENT_LOOP_ROUNDS_BETWEEN_FILE_READS = 10;
/** A file that was begun longer ago than this will never be finished, because no request takes so long. */
const MAX_UPLOAD_MS = 3_600_000;

/** Divides the bytes of all chunks into pieces of equal size. */
export async function* inPieces(chunks: Iterable<Uint8Array> | AsyncIterable<Uint8Array>): AsyncGenerator<Buffer> {
  let waiting: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of chunks) {
    for (let at = 0; at < chunk.length; ) {
      const part = chunk.subarray(at, at + FILE_PIECE_BYTES - size);
      at += part.length;
      size += part.length;
      waiting.push(part);
      if (size < FILE_PIECE_BYTES) continue;
      yield Buffer.concat(waiting);
      waiting = [];
      size = 0;
    }
  }
  if (size) yield Buffer.concat(waiting);
}

type Deps = { store: Pick<Store, 'query' | 'alone'>; clock: Pick<Clock, 'now' | 'earliest'> };

export function createPostgresFiles({ store: { query, alone }, clock }: Deps): Files & { sweep(): Promise<unknown> } {
  const waiting = createFairQueue<() => void>();
  let reading = 0;
  async function readPart(id: string, at: number, reader: string) {
    if (reading < MAX_PARALLEL_FILE_READS) reading++;
    else await new Promise<void>((resolve) => waiting.add(reader, resolve));
    try {
      // Files are read as Base64, because the driver takes twice as long for binary data.
      return await one(
        query<{ text: string }>(
          `SELECT encode(substring(bytes FROM CAST(? AS INTEGER) FOR ${BYTES_PER_FILE_READ}), 'base64') AS text
           FROM pieces WHERE content = ? AND n = ?`,
          (at % FILE_PIECE_BYTES) + 1,
          id,
          Math.floor(at / FILE_PIECE_BYTES),
        ),
      );
    } finally {
      void goOn();
    }
  }

  async function goOn() {
    for (let i = 0; i < EVENT_LOOP_ROUNDS_BETWEEN_FILE_READS; i++) await nextRound();
    const next = waiting.take();
    if (next) next();
    else reading--;
  }

  async function* read(id: string, size: number, reader = '') {
    for (let at = 0; at < size; at += BYTES_PER_FILE_READ) {
      const part = await readPart(id, at, reader);
      if (!part) throw new Error('the file was removed while somebody read it');
      yield Buffer.from(part.text, 'base64');
    }
  }

  return {
    /** Deletes files that were not finished because their gateway ended. */
    sweep: () => query('DELETE FROM contents WHERE name IS NULL AND begun_at < ?', clock.earliest() - MAX_UPLOAD_MS),
    async write(chunks, place) {
      const id = randomBytes(12).toString('hex');
      let isKept = false;
      // These statements do not wait for the disk. The one that gives the file its name waits for all of them.
      await query(
        `INSERT INTO contents (id, begun_at) SELECT ?, CAST(? AS BIGINT) FROM ${WITHOUT_DISK_WAIT_SQL} ON CONFLICT DO NOTHING`,
        id,
        clock.now(),
      );
      try {
        let size = 0;
        let n = 0;
        for await (const piece of inPieces(chunks)) {
          await query(
            `INSERT INTO pieces (content, n, bytes) SELECT ?, CAST(? AS BIGINT), CAST(? AS BYTEA) FROM ${WITHOUT_DISK_WAIT_SQL}
            ON CONFLICT DO NOTHING`,
            id,
            n++,
            piece,
          );
          size += piece.length;
        }
        const target = place();
        if (!target) return false;
        await alone(`file ${target}`, async (query) => {
          await query('DELETE FROM contents WHERE name = ? AND id <> ?', target, id);
          const whole = await query(
            `UPDATE contents SET name = ?, size = ?
            WHERE id = ? AND (SELECT count(*) FROM pieces WHERE content = id) = ? RETURNING id`,
            target,
            size,
            id,
            n,
          );
          if (!whole.length) throw new Error('the database lost a part of the file in a crash');
        });
        isKept = true;
        return true;
      } finally {
        if (!isKept) await query('DELETE FROM contents WHERE id = ? AND name IS NULL', id);
      }
    },

    async find(name) {
      const found = await one(
        query<{ id: string; size: number }>('SELECT id, size FROM contents WHERE name = ?', name),
      );
      return found && { size: found.size, read: (reader) => read(found.id, found.size, reader) };
    },
    remove: (name) => query('DELETE FROM contents WHERE name = ?', name),
    async list(folder) {
      // "0" is the character after "/", so this finds all names in the folder.
      const found = await query<{ name: string }>(
        'SELECT name FROM contents WHERE name >= ? AND name < ? ORDER BY name',
        `${folder}/`,
        `${folder}0`,
      );
      return found.map(({ name }) => name.slice(folder.length + 1));
    },
  };
}
