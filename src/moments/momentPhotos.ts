/** Uploads the photos of posts and of the cover picture. */
import type { App } from '../foundation/app';
import { ErrorForUser } from '../foundation/ErrorForUser';
import type { MediaDescriptor } from '../foundation/records';
import { selectFriends } from '../messaging/contacts/selectFriends';
import type { PreparedFile } from '../messaging/media/prepareFile';
import { uploadPicture } from '../messaging/media/uploadPicture';
import { isConnected } from '../messaging/session';
import type { MomentPost } from '../protocol/moments';

/** An upload waits this long for the connection to the gateway, because the user may have just opened the app. */
const MAX_WAIT_FOR_GATEWAY_BEFORE_PHOTO_UPLOAD_MS = 2_000;

type Deps = App & { now(): number; prepare(file: File): Promise<PreparedFile> };

/** True for a photo that was not uploaded yet, so that only this device has it. */
const isOnlyHere = ({ cid }: MediaDescriptor) => cid.startsWith('local_');
export const isShareable = ({ images }: MomentPost): boolean => !images.some(isOnlyHere);

const describeLocalPhoto = ({ content, ...about }: PreparedFile, now: number): MediaDescriptor => ({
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
    const isReady =
      isConnected(store.get(), session) ||
      (await session?.gateway.waitForAuth(MAX_WAIT_FOR_GATEWAY_BEFORE_PHOTO_UPLOAD_MS));
    if (session && isReady) return uploadPicture(session.gateway, photo);
    // Without friends, nobody can see the photo yet, so it is only stored on this device.
    if (!selectFriends(store.get()).length) return describeLocalPhoto(photo, now());
    throw new ErrorForUser('moments.photoNeedsNetwork');
  }

  async function uploadLocalPhotos(post: MomentPost): Promise<void> {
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
    /** Shrinks and uploads a photo, and stores it on this device as well. Rejects with a text for the user. */
    async add(file: File): Promise<MediaDescriptor> {
      const photo = await prepare(file);
      const media = await upload(photo);
      const { mediaCache } = services;
      await mediaCache.put(media, photo.content);
      // If the photo could not be uploaded, the app keeps it only in its media cache. If the disk is full, it is not there either.
      if (isOnlyHere(media) && !(await mediaCache.get(media))) throw new ErrorForUser('moments.noRoom');
      return media;
    },

    /** Uploads the photos that were only stored on this device, so that a new friend can see them. */
    async uploadAllLocalPhotos(): Promise<void> {
      if (!isConnected(store.get(), services.session)) return;
      for (const post of store.get().moments.posts) if (!isShareable(post)) await uploadLocalPhotos(post);
    },
  };
}
