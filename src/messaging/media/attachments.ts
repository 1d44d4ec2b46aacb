/** Sends files that the user has chosen, dragged into the chat, pasted or recorded. */
import { Haptics } from '../../device/haptics';
import { mustBeReadable } from '../../device/mustBeReadable';
import type { Store } from '../../foundation/app';
import { errorMessageFor } from '../../foundation/errorMessageFor';
import type { Did } from '../../foundation/records';
import { withoutLocation } from '../../foundation/withoutLocation';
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
  /** Asks the user whether to send these files from device to device, because they are too large for the gateway. */
  offerLarge(did: Did, files: readonly File[]): void;
};

/** If a file cannot be read, returns the error instead of throwing it, so that the other files are still sent. */
const read = (file: File): Promise<File | Error> =>
  mustBeReadable(file).then(
    () => withoutLocation(file).catch(() => file),
    (error) => error,
  );

export function createAttachments({ store, services, offerLarge }: Deps) {
  /**
   * Shows a file as a message at once and stores it for upload. If it cannot be stored, tells the user and returns false. `whyNot`: why the
   * file cannot be sent now. The message shows this reason, and the file is uploaded only when the user sends it again.
   */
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
   * Sends files to the conversation in which they were chosen, in their order. A file that cannot be sent is refused with a reason and does
   * not hold up others. `notice` is a short text that confirms that files were pasted or dragged into the chat. Returns true if all were
   * stored for sending. Returns false if one could not be stored, or is too large for the gateway, because the user is then asked whether
   * to send it from device to device.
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

  /** Counts files that are not stored yet, so that the page does not reload meanwhile. */
  async function untilStored<T>(count: number, work: Promise<T>): Promise<T> {
    store.set('unstoredFiles', (all) => all + count);
    try {
      return await work;
    } finally {
      // Signing out resets the counter of unstored files to 0. So do not count below 0 afterwards.
      store.set('unstoredFiles', (all) => Math.max(0, all - count));
    }
  }

  return {
    send: (did: Did, files: readonly File[], notice?: string) => untilStored(files.length, send(did, files, notice)),

    /**
     * Sends a voice note. The recording exists nowhere else. So if it was interrupted, or the user may not write any more, the chat shows
     * it with the reason until the user sends or deletes it.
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
