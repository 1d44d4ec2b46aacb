/** The way of chosen, dropped, pasted and recorded files into a conversation. */
import { Haptics } from '../../device/haptics';
import { errorMessageFor } from '../../foundation/errorMessageFor';
import type { Did } from '../../foundation/records';
import { serializePendingMedia } from '../../protocol/media';
import type { MessageSender } from '../sending/messageSender';
import { goesDirectly } from './fileTypes';
import type { MediaOutbox } from './mediaOutbox';
import type { PreparedFile } from './prepareFile';

type Deps = {
  services: {
    messageSender: Pick<MessageSender, 'mayAttach' | 'begin' | 'refuse'>;
    mediaOutbox: Pick<MediaOutbox, 'add'>;
    toast(text: string): void;
  };
  prepare(file: File): Promise<PreparedFile>;
  /** Asks the user whether they shall go from device to device, since the gateway does not take them. */
  offerLarge(did: Did, files: readonly File[]): void;
};

export function createAttachments({ services, prepare, offerLarge }: Deps) {
  async function sendOne(did: Did, file: File): Promise<boolean> {
    const prepared = await prepare(file);
    const { content, mime, name, w, h } = prepared;
    const row = services.messageSender.begin(did, (id) =>
      serializePendingMedia({ type: 'pending_media_v1', id, mime, size: content.size, name, w, h, state: 'queued' }),
    );
    if (row) await services.mediaOutbox.add(row, did, prepared);
    return row !== null;
  }

  return {
    /**
     * To the thread in which they were chosen, whichever is open when they are ready, and in their order. One that cannot be sent
     * is refused in plain words and holds up none of the others. `notice` is for what was not picked from a list; it shows unless
     * nothing may be sent there. True once all of them stand in the thread: those that go from device to device wait for the user's word.
     */
    async send(did: Did, files: readonly File[], notice?: string): Promise<boolean> {
      if (!files.length || !services.messageSender.mayAttach(did)) return false;
      const large = files.filter(goesDirectly);
      const others = files.filter((file) => !goesDirectly(file));
      if (large.length) offerLarge(did, large);
      if (others.length) Haptics.trigger('light');
      if (others.length && notice) services.toast(notice);
      let areThere = !large.length;
      for (const file of others) {
        const isThere = await sendOne(did, file).catch((error) => {
          services.messageSender.refuse(did, errorMessageFor(error, 'sendErr.attachFail'));
          return false;
        });
        areThere &&= isThere;
      }
      return areThere;
    },
  };
}

export type Attachments = ReturnType<typeof createAttachments>;

declare module '../../foundation/app' {
  interface Services {
    attachments: Attachments;
  }
}
