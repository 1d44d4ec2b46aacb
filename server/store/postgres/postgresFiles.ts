/** Files in pieces: none is ever in memory as a whole, and one that was never finished is nobody's. */
import { randomBytes } from 'node:crypto';
import { setImmediate as nextRound } from 'node:timers/promises';
import type { Clock } from '../../clock';
import { createLanes } from '../../lanes';
import type { Files } from '../files';
import { one, type Store } from '../store';
import { LAZILY } from './postgresStore';

/** The largest upload is one. */
export const PIECE_BYTES = 1024 * 1024;
/** What somebody who takes nothing holds in memory. A piece has several of them. */
const READ_BYTES = 256 * 1024;
/** Each takes one of the few connections to the database, on which all mail travels, too. */
const MOST_READ_AT_ONCE = 2;
/**
 * The event loop has so many rounds before the next part is read: each accepts one new connection, and a part takes
 * long to unpack.
 */
const FREE_ROUNDS = 10;
/** No request lasts so long. */
const UNFINISHED_MS = 3_600_000;

/** The same bytes, cut anew. */
export async function* inPieces(chunks: Iterable<Uint8Array> | AsyncIterable<Uint8Array>): AsyncGenerator<Buffer> {
  let waiting: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of chunks) {
    for (let at = 0; at < chunk.length; ) {
      const part = chunk.subarray(at, at + PIECE_BYTES - size);
      at += part.length;
      size += part.length;
      waiting.push(part);
      if (size < PIECE_BYTES) continue;
      yield Buffer.concat(waiting);
      waiting = [];
      size = 0;
    }
  }
  if (size) yield Buffer.concat(waiting);
}

type Deps = { store: Pick<Store, 'query' | 'alone'>; clock: Pick<Clock, 'now' | 'earliest'> };

export function createPostgresFiles({ store: { query, alone }, clock }: Deps): Files & { sweep(): Promise<unknown> } {
  const waiting = createLanes<() => void>();
  let reading = 0;
  async function readPart(id: string, at: number, reader: string) {
    if (reading < MOST_READ_AT_ONCE) reading++;
    else await new Promise<void>((resolve) => waiting.add(reader, resolve));
    try {
      // In its own form bytes cost the driver twice the time.
      return await one(
        query<{ text: string }>(
          `SELECT encode(substring(bytes FROM CAST(? AS INTEGER) FOR ${READ_BYTES}), 'base64') AS text
           FROM pieces WHERE content = ? AND n = ?`,
          (at % PIECE_BYTES) + 1,
          id,
          Math.floor(at / PIECE_BYTES),
        ),
      );
    } finally {
      void goOn();
    }
  }

  async function goOn() {
    for (let i = 0; i < FREE_ROUNDS; i++) await nextRound();
    const next = waiting.take();
    if (next) next();
    else reading--;
  }

  async function* read(id: string, size: number, reader = '') {
    for (let at = 0; at < size; at += READ_BYTES) {
      const part = await readPart(id, at, reader);
      if (!part) throw new Error('the file was removed while somebody read it');
      yield Buffer.from(part.text, 'base64');
    }
  }

  return {
    /** What a process that ended left half written. */
    sweep: () => query('DELETE FROM contents WHERE name IS NULL AND begun_at < ?', clock.earliest() - UNFINISHED_MS),
    async write(chunks, place) {
      const id = randomBytes(12).toString('hex');
      let isKept = false;
      // All of it is on disk once it has its name.
      await query(
        `INSERT INTO contents (id, begun_at) SELECT ?, CAST(? AS BIGINT) FROM ${LAZILY} ON CONFLICT DO NOTHING`,
        id,
        clock.now(),
      );
      try {
        let size = 0;
        let n = 0;
        for await (const piece of inPieces(chunks)) {
          await query(
            `INSERT INTO pieces (content, n, bytes) SELECT ?, CAST(? AS BIGINT), CAST(? AS BYTEA) FROM ${LAZILY}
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
      // "0" comes next after "/".
      const found = await query<{ name: string }>(
        'SELECT name FROM contents WHERE name >= ? AND name < ? ORDER BY name',
        `${folder}/`,
        `${folder}0`,
      );
      return found.map(({ name }) => name.slice(folder.length + 1));
    },
  };
}
