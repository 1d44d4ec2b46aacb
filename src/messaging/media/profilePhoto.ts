/**
 * The user's own photo. The newest choice waits in one place until the gateway has it; an older one that arrives later changes
 * nothing.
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

const SLOT_KEY = 'halvex_pending_profile_avatar_v1';

/** `id` tells one choice from the next. */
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

/** Only the cache of this device knows it. */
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

  /** True when it is still the newest choice, which no longer waits then. */
  async function settle({ id }: Choice): Promise<boolean> {
    const left = await kv.update(SLOT_KEY, (stored) => (readChoice(stored)?.id === id ? null : undefined));
    return left === null;
  }

  /** The photo from before comes back. */
  const sayWhy = (error: unknown) => services.toast(errorMessageFor(error, 'profile.avatarFail'));

  /** Other tabs hear of it by this. False where this device has no room for it. */
  function keep(avatarRef: MediaDescriptor): boolean {
    try {
      services.profileStore.choose({ avatarRef });
      return true;
    } catch (error) {
      sayWhy(error);
      return false;
    }
  }

  async function flush(): Promise<void> {
    for (;;) {
      const choice = readChoice(await kv.get(SLOT_KEY));
      if (!choice) return store.set('myWaitingPhoto', null);
      if (store.get().myWaitingPhoto?.key !== choice.id) {
        await services.mediaCache.put(waitingPhoto(choice), choice.content);
        store.set('myWaitingPhoto', waitingPhoto(choice));
      }
      if (!isConnected(store.get(), services.session)) return;
      const photo = await upload(choice).catch((error) => {
        if (!isRefused(error)) throw error;
        return sayWhy(error);
      });
      const isNewest = await settle(choice);
      void services.mediaCache.remove(waitingPhoto(choice));
      if (!photo || !isNewest) continue;
      await services.mediaCache.put(photo, choice.content);
      if (!keep(photo)) continue;
      store.set('myAvatarPhoto', photo);
      void services.peerSignals.broadcastProfile();
    }
  }

  /** What fails waits for the next call. */
  const sendWaiting = () =>
    next(() => flush().catch((error) => console.warn('[ProfilePhoto] not uploaded yet', error)));

  return {
    /** Called now and then while a photo waits, and when another tab has sent one: it may have been this tab's choice. */
    sendWaiting,

    /** Takes effect here at once. Fails only for what is no usable picture, with a text for the user. */
    async choose(file: File): Promise<void> {
      choices += 1;
      const choice = choices;
      const { content, mime } = await prepare(file);
      // A large picture may take longer than the one that was chosen after it.
      if (choice !== choices) return;
      const id = randomHex();
      await storeBlob(content, (stored) => kv.put(SLOT_KEY, { id, mime, content: stored }));
      void sendWaiting();
    },

    /** Resolves when a photo that waited is there, or could not be sent. */
    async afterLogin(): Promise<void> {
      await sendWaiting();
      const { myAvatarPhoto, httpBase } = store.get();
      // Gateways let go of what nobody asks for.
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
