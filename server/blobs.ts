/** Encrypted attachments, avatars and photos, named by the hash of their bytes. */
import { stat } from 'node:fs/promises';
import type { GatewayEvent } from '../src/gateway/wire';
import { sha256 } from './credentials';
import type { Disk } from './disk';
import type { DiskFiles } from './diskFiles';
import type { Settings } from './settings';
import type { Connection, FrameHandlers } from './sockets';
import type { Store } from './store';
import type { Switches } from './switches';

/** One chunk of a file with its authentication tag. */
const MOST_BYTES = 768_016;
const MOST_WAITING = 10;

type Deps = {
  store: Store;
  disk: Disk;
  files: DiskFiles;
  settings: Settings;
  switches: Switches;
  report(event: string, error: unknown): void;
};

const later = async (): Promise<GatewayEvent> => ({ event: 'RATE_LIMITED' });

const pathOf = (cid: string) => `blobs/${cid.slice(0, 2)}/${cid}`;

export function createBlobs({ store, disk, files, settings, switches, report }: Deps) {
  const usage = store.read<{ bytes: number }>('SELECT bytes FROM file_usage WHERE did = ?');
  const use = store.write(
    'INSERT INTO file_usage VALUES (?, ?) ON CONFLICT (did) DO UPDATE SET bytes = bytes + excluded.bytes',
  );
  /** Answers leave in the order of the uploads, since not every client reads the hash in them. */
  const queues = new WeakMap<Connection, { length: number; last: Promise<void> }>();

  const sizeOf = async (cid: string) =>
    /^[0-9a-f]{64}$/.test(cid)
      ? stat(files.path(pathOf(cid))).then(
          ({ size }) => size,
          () => undefined,
        )
      : undefined;

  async function save(connection: Connection, base64: unknown): Promise<GatewayEvent> {
    const bytes = Buffer.from(typeof base64 === 'string' ? base64 : '', 'base64');
    const cid = sha256(bytes).digest('hex');
    const reject = (reason: string): GatewayEvent => ({ event: 'BLOB_REJECTED', reason, sha256: cid });
    // Node skips whatever is not base64, so the text must come out again as it was.
    if (!bytes.length || bytes.toString('base64') !== base64) return reject('not base64');
    if (bytes.length > MOST_BYTES) return reject('too large');
    if ((await sizeOf(cid)) !== bytes.length) {
      const { did } = connection;
      const used = usage.one(did)?.bytes ?? 0;
      if (used + bytes.length > settings.blobQuotaBytes) return reject('your room for files is used up');
      if (!disk.hasRoomFor('files')) return reject('the gateway has no room left');
      await files.write([bytes], () => pathOf(cid));
      use(did, bytes.length);
      await store.committed();
    }
    return { event: 'BLOB_STORED', cid, sha256: cid };
  }

  async function answer(connection: Connection, work: () => Promise<GatewayEvent>) {
    const event = await work().catch((error) => {
      report('upload failed', error);
      return later();
    });
    const { delayMs = 0, repeat = 0, instead = event } = switches.blobAnswers.shift() ?? {};
    if (delayMs) await new Promise((resolve) => setTimeout(resolve, delayMs));
    for (let i = 0; i <= repeat; i++) connection.send(instead);
  }

  function enqueue(connection: Connection, work: () => Promise<GatewayEvent>) {
    const queue = queues.get(connection) ?? { length: 0, last: Promise.resolve() };
    queues.set(connection, queue);
    queue.length++;
    queue.last = queue.last.then(() => answer(connection, work)).finally(() => queue.length--);
  }

  const put: FrameHandlers['PutBlob'] = (connection, { data_b64 }) => {
    // Clients send the next one after the answer; more than a few would only fill the memory.
    const isFull = (queues.get(connection)?.length ?? 0) >= MOST_WAITING;
    enqueue(connection, isFull ? later : () => save(connection, data_b64));
  };

  return {
    put,
    /** Where the bytes lie; undefined for anything that is not here. */
    async find(cid: string): Promise<{ path: string; size: number } | undefined> {
      const size = await sizeOf(cid);
      return size === undefined ? undefined : { path: files.path(pathOf(cid)), size };
    },
  };
}
export type Blobs = ReturnType<typeof createBlobs>;
