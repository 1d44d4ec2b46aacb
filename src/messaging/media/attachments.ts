/** The way of chosen, dropped, pasted and recorded files into a conversation. */
import { Haptics } from '../../device/haptics';
import { mustBeReadable } from '../../device/mustBeReadable';
import type { Store } from '../../foundation/app';
import { errorMessageFor } from '../../foundation/errorMessageFor';
import type { Did } from '../../foundation/records';
import { withoutPlaces } from '../../foundation/withoutPlaces';
import { serializePendingMedia } from '../../protocol/media';
import type { MessageSender } from '../sending/messageSender';
import { whenLoaded } from '../whenLoaded';
import { checkFile, goesDirectly, isPicture } from './fileTypes';
import type { MediaOutbox } from './mediaOutbox';

type Deps = {
  store: Store;
  services: {
    messageSender: Pick<MessageSender, 'mayAttach' | 'whyNot' | 'begin' | 'refuse'>;
    mediaOutbox: Pick<MediaOutbox, 'add'>;
    toast(text: string): void;
  };
  /** Asks the user whether they shall go from device to device, since the gateway does not take them. */
  offerLarge(did: Did, files: readonly File[]): void;
};

/** Why not, where it cannot be read: that is said in its turn. */
const read = (file: File): Promise<File | Error> =>
  mustBeReadable(file).then(
    () => withoutPlaces(file).catch(() => file),
    (error) => error,
  );

export function createAttachments({ store, services, offerLarge }: Deps) {
  /** Its row is there at once, and what lies behind it follows. False, with a word to the user, where it could not be kept. */
  async function sendOne(did: Did, file: File | Error, whyNot?: string): Promise<boolean> {
    if (file instanceof Error) throw file;
    checkFile(file);
    const { size, type, name } = file;
    const about = { mime: type || 'application/octet-stream', name: name || 'attachment' };
    const isGivenUp = whyNot === undefined ? undefined : true;
    const state = isGivenUp ? 'failed' : 'queued';
    const row = services.messageSender.begin(
      did,
      (id) => serializePendingMedia({ type: 'pending_media_v1', id, size, ...about, state, error: whyNot }),
      isGivenUp,
    );
    const content = file.slice();
    if (!row) return false;
    const problem = await services.mediaOutbox.add(row, did, { ...about, content, isRaw: isPicture(file), isGivenUp });
    if (problem) services.toast(problem);
    return !problem;
  }

  /**
   * Sends files to the thread in which they were chosen, whichever is open when they are ready, and in their order.
   * One that cannot be sent is refused in plain words and holds up none of the others. `notice` is for what was not
   * picked from a list; it shows unless nothing may be sent there. True once all of them stand in the thread and are kept: those
   * that go from device to device wait for the user's word.
   */
  async function send(did: Did, files: readonly File[], notice?: string): Promise<boolean> {
    await whenLoaded(store);
    if (!files.length || !services.messageSender.mayAttach(did)) return false;
    const large = files.filter(goesDirectly);
    const others = await Promise.all(files.filter((file) => !goesDirectly(file)).map(read));
    if (large.length) offerLarge(did, large);
    if (others.length) Haptics.trigger('light');
    if (others.length && notice) services.toast(notice);
    const adding = others.map((file) =>
      sendOne(did, file).catch((error) => {
        services.messageSender.refuse(did, errorMessageFor(error, 'sendErr.attachFail'));
        return false;
      }),
    );
    return (await Promise.all(adding)).every(Boolean) && !large.length;
  }

  /** The page does not load itself anew meanwhile. */
  async function untilStored<T>(count: number, work: Promise<T>): Promise<T> {
    store.set('unstoredFiles', (all) => all + count);
    try {
      return await work;
    } finally {
      // The account may have left meanwhile, and its state with it.
      store.set('unstoredFiles', (all) => Math.max(0, all - count));
    }
  }

  return {
    send: (did: Did, files: readonly File[], notice?: string) => untilStored(files.length, send(did, files, notice)),

    /**
     * Nobody has it anywhere else. So where it was broken off, or nothing may be written any more, it stands in the thread with the
     * reason, until the user sends or deletes it.
     */
    async sendVoice(did: Did, file: File, interruption?: string): Promise<void> {
      const add = async () => {
        await whenLoaded(store);
        const whyNot = interruption ?? services.messageSender.whyNot(did);
        return whyNot === undefined ? send(did, [file]) : sendOne(did, file, whyNot);
      };
      await untilStored(1, add());
    },
  };
}

export type Attachments = ReturnType<typeof createAttachments>;

declare module '../../foundation/app' {
  interface Services {
    attachments: Attachments;
  }
}
