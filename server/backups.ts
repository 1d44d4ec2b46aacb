/** Encrypted backups of whole chat histories, up to hundreds of megabytes each. They are stored and returned exactly as uploaded. */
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

/** How many backups of each person are kept, if all of them fit into the person's space for backups. */
const { most: MAX_BACKUPS_PER_PERSON, bytes: BACKUP_OVERHEAD_BYTES } = storedLimits['backups/'];
const TIMESTAMP_DIGITS_IN_FILE_NAME_OF_USER_BACKUP = 15;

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
      /**
       * Functions that free the space of each chunk again, if the upload fails. The space is counted as each chunk arrives, because
       * parallel uploads would otherwise all count on the same free space. Each function frees it for the address that used it, even if the
       * phone has changed networks since.
       */
      const giveBack: (() => void)[] = [];
      let problem: Exclude<UploadedBackup, object> | undefined;
      async function* pass() {
        for await (const chunk of body) {
          const room = chunk.length + (size ? 0 : BACKUP_OVERHEAD_BYTES);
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
      // The name of a backup begins with its time, so the newest backup comes last in the sorted list of names. To keep this true, the new
      // backup gets a later time than the one before it, even if the clock was set back since.
      const newest = Number(
        (await files.list(folderOf(did))).at(-1)?.slice(0, TIMESTAMP_DIGITS_IN_FILE_NAME_OF_USER_BACKUP) ?? 0,
      );
      let isKept = false;
      try {
        isKept = await files.write(pass(), () => {
          const record = outline.read();
          if (!problem && !record?.envelopeB64) problem = 'malformed';
          if (!problem && personDid(record?.did) !== did) problem = 'wrong DID';
          cid = hash.digest('hex');
          const time = String(clock.laterThan(newest)).padStart(TIMESTAMP_DIGITS_IN_FILE_NAME_OF_USER_BACKUP, '0');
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
        if (i < MAX_BACKUPS_PER_PERSON && total <= settings.backupBytes) continue;
        sources.addFile(did, -bytes - BACKUP_OVERHEAD_BYTES);
        await files.remove(path);
      }
      return { cid };
    },

    /**
     * Returns a person's newest backup as it was uploaded, a JSON object with the field `envelopeB64`. Also returns the beginning of the
     * backup's hash as `mark`.
     */
    async latest(did: Did): Promise<{ file: StoredFile; mark: string } | undefined> {
      const name = (await files.list(folderOf(did))).at(-1);
      const file = name && (await files.find(`${folderOf(did)}/${name}`));
      return file ? { file, mark: name.slice(16, 32) } : undefined;
    },
  };
}
export type Backups = ReturnType<typeof createBackups>;
