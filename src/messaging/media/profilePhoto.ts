/**
 * The user's profile photo. The photo that was chosen last is stored until the gateway has it. If the upload of an earlier one ends later,
 * its result is ignored.
 */
import type { Kv } from '../../device/kv';
import { readBlob, storeBlob } from '../../device/storedBlob';
import type { Store } from '../../foundation/app';
import { randomHex } from '../../foundation/bytes';
import { errorMessageFor } from '../../foundation/errorMessageFor';
import { createQueue } from '../../foundation/queues';
import { readFields, readText } from '../../foundation/readers';
import type { MediaDescriptor } from '../../foundation/records';
import type { PeerSignals } from '../receiving/peerSignals';
import { isConnected, type Session } from '../session';
import type { ProfileStore } from '../stored/profileStore';
import { fetchBlob } from './fetchBlob';
import type { MediaCache } from './mediaCache';
import { isRefused } from './mediaOutbox';
import type { PreparedFile } from './prepareFile';
import { uploadAvatar } from './uploadPicture';

const PROFILE_PHOTO_TO_UPLOAD_INDEXED_DB_KEY = 'halvex_pending_profile_avatar_v1';

/** A chosen profile photo. `id` is different for each choice. */
type Choice = { id: string; mime: string; content: Blob };

function readChoice(stored: unknown): Choice | null {
  const fields = readFields(stored);
  const [id, mime, content] = [readText(fields?.id), readText(fields?.mime), readBlob(fields?.content)];
  return id && mime && content ? { id, mime, content } : null;
}

type Deps = {
  store: Store;
  kv: Kv;
  services: {
    session: { gateway: Pick<Session['gateway'], 'isReady' | 'putBlob'> } | null;
    mediaCache: Pick<MediaCache, 'put' | 'remove'>;
    profileStore: typeof ProfileStore;
    peerSignals: Pick<PeerSignals, 'broadcastProfile'>;
    toast(text: string): void;
  };
  prepare(file: File): Promise<PreparedFile>;
};

/** Describes a profile photo that is not uploaded yet, so it can only be loaded from this device's cache. */
const waitingPhoto = ({ id, mime, content }: Choice): MediaDescriptor => ({
  ...{ type: 'media_v1', cid: `waiting-${id}`, mime, size: content.size, name: '', key: id, iv: id },
});

export function createProfilePhoto({ store, kv, services, prepare }: Deps) {
  const next = createQueue();
  let choices = 0;

  async function upload(choice: Choice): Promise<MediaDescriptor> {
    const { session } = services;
    if (!session) throw new Error('Not connected');
    return uploadAvatar(session.gateway, choice);
  }

  /** Tells the user why the new profile photo was not accepted. The old one is shown again. */
  const showError = (error: unknown) => services.toast(errorMessageFor(error, 'profile.avatarFail'));

  /** Stores the uploaded photo in the profile, from where other tabs read it. Returns false if the device has no space for it. */
  function keep(avatarRef: MediaDescriptor): boolean {
    try {
      services.profileStore.choose({ avatarRef });
      return true;
    } catch (error) {
      showError(error);
      return false;
    }
  }

  /**
   * Stores the uploaded photo in the profile and removes the waiting one, in one step, so that neither is lost if the page is closed.
   * `photo` is null if the gateway has refused it. Returns false if the profile stays as it is, such as when the user has chosen another
   * photo since.
   */
  async function replaceWaiting({ id }: Choice, photo: MediaDescriptor | null): Promise<boolean> {
    let isKept = false;
    await kv.update(PROFILE_PHOTO_TO_UPLOAD_INDEXED_DB_KEY, (stored) => {
      if (readChoice(stored)?.id !== id) return undefined;
      isKept = photo !== null && keep(photo);
      return null;
    });
    return isKept;
  }

  async function flush(): Promise<void> {
    for (;;) {
      const choice = readChoice(await kv.get(PROFILE_PHOTO_TO_UPLOAD_INDEXED_DB_KEY));
      if (!choice) return store.set('myWaitingPhoto', null);
      if (store.get().myWaitingPhoto?.key !== choice.id) {
        await services.mediaCache.put(waitingPhoto(choice), choice.content);
        store.set('myWaitingPhoto', waitingPhoto(choice));
      }
      if (!isConnected(store.get(), services.session)) return;
      const photo = await upload(choice).catch((error) => {
        if (!isRefused(error)) throw error;
        showError(error);
        return null;
      });
      if (photo) await services.mediaCache.put(photo, choice.content);
      const isKept = await replaceWaiting(choice, photo);
      void services.mediaCache.remove(waitingPhoto(choice));
      if (!isKept) continue;
      store.set('myAvatarPhoto', photo);
      void services.peerSignals.broadcastProfile();
    }
  }

  /** Uploads the waiting profile photo. If it fails, the next call tries again. */
  const sendWaiting = () =>
    next(() => flush().catch((error) => console.warn('[ProfilePhoto] not uploaded yet', error)));

  return {
    /**
     * Uploads the waiting profile photo. Called regularly while a photo waits. Also called when another tab has uploaded a photo, because
     * that may be the one for which this tab waits.
     */
    sendWaiting,

    /**
     * Shows the new profile photo on this device at once and uploads it. Throws an error with a text for the user if the picture cannot be
     * used.
     */
    async choose(file: File): Promise<void> {
      choices += 1;
      const choice = choices;
      const { content, mime } = await prepare(file);
      // The user has chosen another photo while this one was being prepared.
      if (choice !== choices) return;
      const id = randomHex();
      await storeBlob(content, (stored) =>
        kv.put(PROFILE_PHOTO_TO_UPLOAD_INDEXED_DB_KEY, { id, mime, content: stored }),
      );
      void sendWaiting();
    },

    /** Uploads a waiting profile photo after each login. Resolves when it is uploaded or has failed. */
    async afterLogin(): Promise<void> {
      await sendWaiting();
      const { myAvatarPhoto, httpBase } = store.get();
      // Fetch the user's own profile photo, because gateways delete files that nobody fetches.
      if (myAvatarPhoto) void fetchBlob(httpBase, myAvatarPhoto.cid).catch(() => undefined);
    },
  };
}

export type ProfilePhoto = ReturnType<typeof createProfilePhoto>;

declare module '../../foundation/app' {
  interface Services {
    profilePhoto: ProfilePhoto;
  }
}
