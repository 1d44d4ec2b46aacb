import { createMemoryKv } from '../../device/testing/memoryKv';
import { createMessageClock } from '../../messaging/messageClock';
import { knownClock } from '../../messaging/testing/fixtures';
import type { TestUser } from '../../messaging/testing/testUser';
import type { MomentPost } from '../../protocol/moments';
import { createMomentsActions, type MomentDraft } from '../momentsActions';
import { emptyMoments } from '../momentsState';
import { createMomentsStore } from '../momentsStore';
import type { LocalRecords } from '../storedFeed';
import { createSharedRecords } from './sharedRecords';

export type MomentsDisk = ReturnType<typeof createMomentsDisk>;
/** The stored posts of the Moments feed on a simulated device. They stay when the app is closed. */
export const createMomentsDisk = () => ({ kv: createMemoryKv(), records: createSharedRecords() });

/** Opens the simulated storage for a simulated page, which can write nothing more after it was closed. */
function openDisk({ kv, records }: MomentsDisk, page: { isClosed: boolean }) {
  const guarded = Object.entries(kv).map(([name, operation]) => [
    name,
    (...args: never[]) =>
      page.isClosed ? new Promise(() => {}) : (operation as (...args: never[]) => unknown)(...args),
  ]);
  const tab = records.openTab();
  const write: LocalRecords['write'] = (key, value) => !page.isClosed && tab.write(key, value);
  return { kv: Object.fromEntries(guarded) as typeof kv, records: { ...tab, write } };
}

/**
 * Starts the Moments feed in a simulated user's app. The returned function simulates that the page closes suddenly: from then on, nothing
 * is stored.
 */
export function addMoments({ store, services }: TestUser, disk = createMomentsDisk()): () => void {
  const page = { isClosed: false };
  const { kv, records } = openDisk(disk, page);
  const deps = { store, services, kv, now: Date.now, nextMessageId: createMessageClock(Date.now) };
  store.set('moments', emptyMoments);
  services.momentsStore = createMomentsStore({ ...deps, records });
  const prepare = async ({ name, type }: File) => ({ content: new Blob([name]), mime: type, name });
  services.momentsActions = createMomentsActions({ ...deps, clock: knownClock(Date.now), prepare });
  services.features = {
    ...services.features,
    controls: { moments: services.momentsActions.takeEvent },
    outbound: { ...services.features.outbound, moments: services.momentsActions },
  };
  services.mediaFiles = { ...services.mediaFiles, drop: async () => 0 };
  services.mediaCache = { ...services.mediaCache, put: async () => {}, remove: async () => {} };
  const leave = services.momentsActions.start();
  return () => {
    page.isClosed = true;
    leave();
    disk.records.settle();
  };
}

export const draft = (text: string, more: Partial<MomentDraft> = {}): MomentDraft => ({
  ...{ text, images: [], visibility: 'all', selectedDids: [], reminderDids: [] },
  ...more,
});

export const postOf = ({ store }: TestUser, text: string): MomentPost =>
  store.get().moments.posts.find((post) => post.text === text)!;
