/**
 * Stores files in PostgreSQL. Each file is divided into pieces, so that it is never in memory as a whole. It gets its name only when all
 * pieces are stored, so nobody finds an incomplete file.
 */
import { randomBytes } from 'node:crypto';
import { setImmediate as nextRound } from 'node:timers/promises';
import type { Clock } from '../../clock';
import { createFairQueue } from '../../fairQueue';
import type { Files } from '../files';
import { one, type Store } from '../store';
import { COMMIT_WITHOUT_WAITING_FOR_DISK_SQL } from './postgresStore';

/** The size of the pieces in which a file is stored. All uploads except backups fit into one piece. */
export const POSTGRES_FILE_PIECE_BYTES = 1024 * 1024;
/** How many bytes of a file one query reads. They stay in memory until the client has received them, which may take long. */
const FILE_BYTES_READ_PER_DATABASE_QUERY = 256 * 1024;
/** How many queries may read files at the same time. Each occupies one of the few connections to the database, which messages need, too. */
const MAX_PARALLEL_QUERIES_READING_FILE_PARTS = 2;
/**
 * How many rounds of the event loop pass before the next part of a file is read. Decoding a part takes long, and each round accepts only
 * one new connection.
 */
const EVENT_LOOP_ROUNDS_BETWEEN_READING_FILE_PARTS = 10;
/** No upload takes longer than this. If a file is still incomplete after this time, its upload has failed, and its pieces are deleted. */
const DELETE_UNFINISHED_UPLOAD_AFTER_MS = 3_600_000;

/** Joins and divides chunks of any size, so that all pieces except the last one have the same size. */
export async function* inPieces(chunks: Iterable<Uint8Array> | AsyncIterable<Uint8Array>): AsyncGenerator<Buffer> {
  let waiting: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of chunks) {
    for (let at = 0; at < chunk.length; ) {
      const part = chunk.subarray(at, at + POSTGRES_FILE_PIECE_BYTES - size);
      at += part.length;
      size += part.length;
      waiting.push(part);
      if (size < POSTGRES_FILE_PIECE_BYTES) continue;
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
    if (reading < MAX_PARALLEL_QUERIES_READING_FILE_PARTS) reading++;
    else await new Promise<void>((resolve) => waiting.add(reader, resolve));
    try {
      // The bytes are transferred as Base64, because the database driver takes twice as long for binary data.
      return await one(
        query<{ text: string }>(
          `SELECT encode(substring(bytes FROM CAST(? AS INTEGER) FOR ${FILE_BYTES_READ_PER_DATABASE_QUERY}), 'base64') AS text
           FROM pieces WHERE content = ? AND n = ?`,
          (at % POSTGRES_FILE_PIECE_BYTES) + 1,
          id,
          Math.floor(at / POSTGRES_FILE_PIECE_BYTES),
        ),
      );
    } finally {
      void goOn();
    }
  }

  async function goOn() {
    for (let i = 0; i < EVENT_LOOP_ROUNDS_BETWEEN_READING_FILE_PARTS; i++) await nextRound();
    const next = waiting.take();
    if (next) next();
    else reading--;
  }

  async function* read(id: string, size: number, reader = '') {
    for (let at = 0; at < size; at += FILE_BYTES_READ_PER_DATABASE_QUERY) {
      const part = await readPart(id, at, reader);
      if (!part) throw new Error('the file was removed while somebody read it');
      yield Buffer.from(part.text, 'base64');
    }
  }

  return {
    /** Deletes the pieces of incomplete files. They are left behind when a gateway ends during an upload. */
    sweep: () =>
      query(
        'DELETE FROM contents WHERE name IS NULL AND begun_at < ?',
        clock.earliest() - DELETE_UNFINISHED_UPLOAD_AFTER_MS,
      ),
    async write(chunks, place) {
      const id = randomBytes(12).toString('hex');
      let isKept = false;
      // The statements that store the pieces do not wait for the disk. The last one, which gives the file its name, waits until everything
      // is on the disk.
      await query(
        `INSERT INTO contents (id, begun_at) SELECT ?, CAST(? AS BIGINT) FROM ${COMMIT_WITHOUT_WAITING_FOR_DISK_SQL} ON CONFLICT DO NOTHING`,
        id,
        clock.now(),
      );
      try {
        let size = 0;
        let n = 0;
        for await (const piece of inPieces(chunks)) {
          await query(
            `INSERT INTO pieces (content, n, bytes) SELECT ?, CAST(? AS BIGINT), CAST(? AS BYTEA) FROM ${COMMIT_WITHOUT_WAITING_FOR_DISK_SQL}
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
      // Finds all names that begin with the folder and "/". They come before the folder followed by "0", because "0" is the character after
      // "/".
      const found = await query<{ name: string }>(
        'SELECT name FROM contents WHERE name >= ? AND name < ? ORDER BY name',
        `${folder}/`,
        `${folder}0`,
      );
      return found.map(({ name }) => name.slice(folder.length + 1));
    },
  };
}
