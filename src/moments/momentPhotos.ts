/** Photos of posts and of the cover, on their way from the user's album to the gateway. */
import type { App } from '../foundation/app';
import { ErrorForUser } from '../foundation/ErrorForUser';
import type { MediaDescriptor } from '../foundation/records';
import { selectFriends } from '../messaging/contacts/selectFriends';
import type { PreparedFile } from '../messaging/media/prepareFile';
import { uploadPicture } from '../messaging/media/uploadPicture';
import { isConnected } from '../messaging/session';
import type { MomentPost } from '../protocol/moments';

/** Somebody who has just opened the app may be a moment too early. */
const CONNECTION_WAIT_MS = 2_000;

type Deps = App & { now(): number; prepare(file: File): Promise<PreparedFile> };

/** It lies in the cache of this device, and nowhere else. */
const isOnlyHere = ({ cid }: MediaDescriptor) => cid.startsWith('local_');
export const isShareable = ({ images }: MomentPost): boolean => !images.some(isOnlyHere);

const keptHere = ({ content, ...about }: PreparedFile, now: number): MediaDescriptor => ({
  type: 'media_v1',
  cid: `local_${now}_${Math.random().toString(36).slice(2, 8)}`,
  ...about,
  size: content.size,
  key: '0'.repeat(64),
  iv: '0'.repeat(24),
});

export function createMomentPhotos({ store, services, now, prepare }: Deps) {
  async function upload(photo: PreparedFile): Promise<MediaDescriptor> {
    const { session } = services;
    const isReady = isConnected(store.get(), session) || (await session?.gateway.waitForAuth(CONNECTION_WAIT_MS));
    if (session && isReady) return uploadPicture(session.gateway, photo);
    // Nobody else needs it yet.
    if (!selectFriends(store.get()).length) return keptHere(photo, now());
    throw new ErrorForUser('moments.photoNeedsNetwork');
  }

  async function uploadKept(post: MomentPost): Promise<void> {
    const { session, mediaCache, momentsStore } = services;
    for (const photo of post.images.filter(isOnlyHere)) {
      const content = await mediaCache.get(photo);
      if (!content || !session) continue;
      const { mime, name, w, h } = photo;
      const there = await uploadPicture(session.gateway, { content, mime, name, w, h });
      await mediaCache.put(there, content);
      momentsStore.replacePhoto(post, photo.cid, there);
      await mediaCache.remove(photo);
    }
  }

  return {
    /** Makes it small, uploads it, and has it here at once when it is shown. Fails with a text for the user. */
    async add(file: File): Promise<MediaDescriptor> {
      const photo = await prepare(file);
      const media = await upload(photo);
      const { mediaCache } = services;
      await mediaCache.put(media, photo.content);
      // The cache keeps what it has room for.
      if (isOnlyHere(media) && !(await mediaCache.get(media))) throw new ErrorForUser('moments.noRoom');
      return media;
    },

    /** Those that were kept here, before the first friend gets to see their posts. */
    async uploadAllKept(): Promise<void> {
      if (!isConnected(store.get(), services.session)) return;
      for (const post of store.get().moments.posts) if (!isShareable(post)) await uploadKept(post);
    },
  };
}
