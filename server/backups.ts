/** Encrypted backups of whole histories, up to hundreds of megabytes each: they are kept as they arrive and come back as they are. */
import type { Did } from '../src/foundation/records';
import type { Clock } from './clock';
import { personDid, sha256 } from './credentials';
import type { Disk } from './disk';
import { createOutline } from './outline';
import type { Refusals } from './refusals';
import type { Settings } from './settings';
import type { Sources } from './sources';
import type { Files, StoredFile } from './store/files';
import { storedLimits } from './storedLimits';

/** Each person has so many backups, as far as they fit into the room for them. */
const { most: MOST_KEPT, bytes: ROW_BYTES } = storedLimits['backups/'];
const TIME_DIGITS = 15;

type Deps = {
  disk: Disk;
  sources: Sources;
  noteRefusal?: Refusals;
  files: Files;
  settings: Settings;
  clock: Pick<Clock, 'laterThan'>;
};
export type UploadedBackup = { cid: string } | 'no room left' | 'too large' | 'malformed' | 'wrong DID';

const folderOf = (did: Did) => `backups/${did.split(':').at(-1)}`;

export function createBackups({ disk, sources, noteRefusal, files, settings, clock }: Deps) {
  return {
    async save(did: Did, body: AsyncIterable<Buffer>): Promise<UploadedBackup> {
      const outline = createOutline();
      const hash = sha256('');
      let size = 0;
      /** Its room is counted as it comes: many at once would each find the same. A phone may be elsewhere when its line ends. */
      const giveBack: (() => void)[] = [];
      let problem: Exclude<UploadedBackup, object> | undefined;
      async function* pass() {
        for await (const chunk of body) {
          const room = chunk.length + (size ? 0 : ROW_BYTES);
          size += chunk.length;
          if (size > settings.backupBytes) problem = 'too large';
          else if (!disk.hasRoomFor('files') || !sources.hasRoomForFile(did, room)) problem = 'no room left';
          if (problem) return;
          giveBack.push(sources.addFile(did, room));
          hash.update(chunk);
          outline.add(chunk);
          yield chunk;
        }
      }
      let cid = '';
      // Names sort by time: also after a clock was set back, this one is the newest.
      const newest = Number((await files.list(folderOf(did))).at(-1)?.slice(0, TIME_DIGITS) ?? 0);
      let isKept = false;
      try {
        isKept = await files.write(pass(), () => {
          const record = outline.read();
          if (!problem && !record?.envelopeB64) problem = 'malformed';
          if (!problem && personDid(record?.did) !== did) problem = 'wrong DID';
          cid = hash.digest('hex');
          const time = String(clock.laterThan(newest)).padStart(TIME_DIGITS, '0');
          return problem ? undefined : `${folderOf(did)}/${time}-${cid.slice(0, 16)}.json`;
        });
      } finally {
        if (!isKept) for (const run of giveBack) run();
      }
      if (problem === 'too large')
        noteRefusal?.(did, 'has a longer history than one backup may hold', 'HALVEX_BACKUP_MB');
      if (problem) return problem;
      let total = 0;
      for (const [i, name] of (await files.list(folderOf(did))).reverse().entries()) {
        const path = `${folderOf(did)}/${name}`;
        const bytes = (await files.find(path))?.size ?? 0;
        total += bytes;
        if (i < MOST_KEPT && total <= settings.backupBytes) continue;
        sources.addFile(did, -bytes - ROW_BYTES);
        await files.remove(path);
      }
      return { cid };
    },

    /** The newest upload as it was sent: a JSON object with `envelopeB64`. `mark` is how its `cid` begins. */
    async latest(did: Did): Promise<{ file: StoredFile; mark: string } | undefined> {
      const name = (await files.list(folderOf(did))).at(-1);
      const file = name && (await files.find(`${folderOf(did)}/${name}`));
      return file ? { file, mark: name.slice(16, 32) } : undefined;
    },
  };
}
export type Backups = ReturnType<typeof createBackups>;
