/** Stores files that users upload: encrypted attachments, avatars and photos. The name of each file is the hash of its bytes. */
import { createQueues } from '../src/foundation/queues';
import { readText } from '../src/foundation/readers';
import type { Did } from '../src/foundation/records';
import { type GatewayEvent, UPLOAD_REFUSAL_TEXTS_IF_STORAGE_IS_FULL } from '../src/gateway/wire';
import type { Clock } from './clock';
import type { Connection, FrameHandlers } from './connection';
import { sha256 } from './credentials';
import type { Disk } from './disk';
import { memoryLimits } from './memoryLimits';
import type { Refusals } from './refusals';
import type { Settings } from './settings';
import type { Sockets } from './sockets';
import type { Sources } from './sources';
import type { Files, StoredFile } from './store/files';
import { one, type Store } from './store/store';
import { storedLimits } from './storedLimits';
import type { Switches } from './switches';

/**
 * How large an uploaded file may be. This is one encrypted chunk with its authentication tag. Apps divide larger files into such chunks.
 */
const MAX_UPLOADED_FILE_CHUNK_BYTES = 768_016;
/** A file that nobody has requested for this long can be deleted when its owner needs space for new files. */
const DELETE_FILES_UNUSED_FOR_DAYS_IF_QUOTA_FULL = 90;
const DAY_MS = 86_400_000;

type Deps = {
  store: Store;
  disk: Disk;
  sources: Sources;
  noteRefusal: Refusals;
  files: Files;
  settings: Settings;
  switches: Switches;
  sockets(): Pick<Sockets, 'named'>;
  clock: Clock;
  report(event: string, error: unknown): void;
};

const dayOf = (time: number) => Math.floor(time / DAY_MS);
const roomOf = (bytes: number) => Math.max(bytes, storedLimits.files.bytes);
/** How many old files may be deleted to make space for one upload. No upload needs more. */
const MAX_FILES_DELETED_PER_UPLOAD_IF_QUOTA_FULL = 200;

const tryAgainLater = async (): Promise<GatewayEvent> => ({ event: 'RATE_LIMITED' });

const pathOf = (cid: string) => `blobs/${cid.slice(0, 2)}/${cid}`;

export function createBlobs(deps: Deps) {
  const { store, disk, sources, noteRefusal, files, settings, switches, sockets, clock, report } = deps;
  const { query } = store;
  const today = () => dayOf(clock.now());
  /** The queue of uploads on each connection. Its uploads are answered in the order in which they came. */
  const queues = new WeakMap<Connection, { length: number; last: Promise<void> }>();
  /** Stores the files of one person one after the other, because parallel uploads would all count on the same free space. */
  const inTurnOf = createQueues();

  const find = async (cid: string) => (/^[0-9a-f]{64}$/.test(cid) ? files.find(pathOf(cid)) : undefined);

  const usedBy = async (did: Did) =>
    (await one(query<{ bytes: number }>('SELECT bytes FROM file_room WHERE did = ?', did)))?.bytes ?? 0;

  /** If this person has no space left, deletes their old files, beginning with the one that was last requested longest ago. */
  async function hasRoomFor(did: Did, bytes: number): Promise<boolean> {
    let excess = (await usedBy(did)) + roomOf(bytes) - settings.blobQuotaBytes;
    if (excess <= 0) return true;
    const unwanted = await query<{ cid: string; bytes: number }>(
      `SELECT cid, bytes FROM files WHERE did = ? AND asked_on < ? ORDER BY asked_on LIMIT ${MAX_FILES_DELETED_PER_UPLOAD_IF_QUOTA_FULL}`,
      did,
      dayOf(clock.earliest()) - DELETE_FILES_UNUSED_FOR_DAYS_IF_QUOTA_FULL,
    );
    for (const file of unwanted) {
      if (excess <= 0) break;
      excess -= roomOf(file.bytes);
      await files.remove(pathOf(file.cid));
      await query('DELETE FROM files WHERE cid = ?', file.cid);
    }
    return excess <= 0;
  }

  async function save(connection: Connection, base64: unknown): Promise<GatewayEvent> {
    const bytes = Buffer.from(typeof base64 === 'string' ? base64 : '', 'base64');
    const cid = sha256(bytes).digest('hex');
    const reject = (reason: string): GatewayEvent => ({ event: 'BLOB_REJECTED', reason, sha256: cid });
    // When Node decodes base64, it ignores invalid characters. So the text is only valid if encoding the bytes again gives the same text.
    if (!bytes.length || bytes.toString('base64') !== base64) return reject('not base64');
    if (bytes.length > MAX_UPLOADED_FILE_CHUNK_BYTES) return reject('too large');
    if ((await find(cid))?.size !== bytes.length) {
      const { did } = connection;
      if (!(await hasRoomFor(did, bytes.length))) {
        noteRefusal(did, 'has filled the room that one person has for files', 'HALVEX_FILES_MB');
        return reject(UPLOAD_REFUSAL_TEXTS_IF_STORAGE_IS_FULL.ofSender);
      }
      if (!disk.hasRoomFor('files') || !sources.hasRoomForFile(did, roomOf(bytes.length)))
        return reject(UPLOAD_REFUSAL_TEXTS_IF_STORAGE_IS_FULL.ofGateway);
      await files.write([bytes], () => pathOf(cid));
      await query(
        `INSERT INTO files (cid, did, bytes, asked_on) VALUES (?, ?, ?, ?)
        ON CONFLICT (cid) DO UPDATE SET did = excluded.did, bytes = excluded.bytes, asked_on = excluded.asked_on`,
        cid,
        did,
        bytes.length,
        today(),
      );
      sources.addFile(did, roomOf(bytes.length));
      await store.committed();
    }
    return { event: 'BLOB_STORED', cid, sha256: cid };
  }

  async function answer(connection: Connection, work: () => Promise<GatewayEvent>) {
    const event = await work().catch((error) => {
      report('upload failed', error);
      return tryAgainLater();
    });
    const { after, delayMs = 0, repeat = 0, instead = event } = switches.blobAnswers.shift() ?? {};
    await after;
    if (delayMs) await new Promise((resolve) => setTimeout(resolve, delayMs));
    for (let i = 0; i <= repeat; i++) connection.send(instead);
  }

  function enqueue(connection: Connection, work: () => Promise<GatewayEvent>, bytes: number) {
    const queue = queues.get(connection) ?? { length: 0, last: Promise.resolve() };
    queues.set(connection, queue);
    queue.length++;
    const letGo = connection.keep(bytes);
    queue.last = queue.last
      .then(() => answer(connection, work))
      .finally(() => {
        queue.length--;
        letGo();
      });
  }

  const put: FrameHandlers['PutBlob'] = (connection, { data_b64 }) => {
    // Apps send a chunk of a file only after the answer to the chunk before. A client that does not wait for answers could fill the memory,
    // so it is told to try again later.
    const isFull = (queues.get(connection)?.length ?? 0) >= memoryLimits.uploads.most;
    if (isFull) return enqueue(connection, tryAgainLater, 0);
    const bytes = readText(data_b64)?.length ?? 0;
    // If the client has disconnected meanwhile, its upload is discarded. The app sends it again on the next connection. Without this, a
    // client that reconnects again and again would fill the memory.
    const work = async () => (sockets().named(connection.name) ? save(connection, data_b64) : tryAgainLater());
    enqueue(connection, () => inTurnOf(connection.did, work), bytes);
  };

  return {
    put,
    /** Finds a file that a client requests, and notes the date of the request. Undefined if the gateway does not have the file. */
    async find(cid: string): Promise<StoredFile | undefined> {
      const file = await find(cid);
      if (!file) return undefined;
      const known = await one(query<{ asked_on: number }>('SELECT asked_on FROM files WHERE cid = ?', cid));
      // The date of the last request is written at most once a day. That is exact enough for deleting unused files, and reveals less about
      // when people look at files.
      if (known && known.asked_on < today()) await query('UPDATE files SET asked_on = ? WHERE cid = ?', today(), cid);
      return file;
    },
  };
}
export type Blobs = ReturnType<typeof createBlobs>;
