/** The files of messages, posts and profiles: from the cache if possible, otherwise from the gateway. */
import type { Store } from '../../foundation/app';
import { sameDid } from '../../foundation/did';
import type { ChatMessage, MediaDescriptor } from '../../foundation/records';
import { saveFile } from '../../foundation/saveFile';
import { type AnyMedia, MEDIA_CHUNK_BYTES, mediaKind, safeMimeType } from '../../protocol/media';
import { messageContent } from '../../protocol/messageContent';
import type { StateSaver } from '../stored/stateSaver';
import { fetchBlob, isBlobThere } from './fetchBlob';
import { type MayGo, type MediaCache, nameOf } from './mediaCache';
import type { MediaOutbox } from './mediaOutbox';
import { pictureType } from './pictureType';
import { chunksOf, openChunk } from './sealedChunks';

/**
 * How long a file stays in the cache although no message, post or profile shows it. A new file is cached a moment before the message with
 * it is stored.
 */
const UNREFERENCED_CACHED_FILES_MAY_BE_DELETED_AFTER_MS = 3_600_000;

type Deps = {
  store: Store;
  now(): number;
  services: {
    session: object | null;
    mediaCache: MediaCache;
    mediaOutbox: Pick<MediaOutbox, 'contentOf' | 'preparedOf'>;
    stateSaver: Pick<StateSaver, 'caughtUp'>;
  };
};

/**
 * Prepares a file from another person for a screen. A picture gets the type that its content really has, and a sound a type that is safe to
 * play. Anything else can only be saved as a file.
 */
async function showable(media: AnyMedia, content: Blob): Promise<Blob | 'file'> {
  const types = { picture: () => pictureType(content), sound: () => safeMimeType(media.mime), file: () => null };
  const type = await types[mediaKind(media)]();
  return type ? content.slice(0, content.size, type) : 'file';
}

const addressOf = ({ cid }: MediaDescriptor) => cid.trim().toLowerCase();

export function createMediaFiles({ store, services, now }: Deps) {
  const downloads = new Map<string, Promise<Blob>>();
  /** Files that were deleted while they were being downloaded, so the cache must not store them afterwards. */
  const forgotten = new Set<string>();

  const onDevice = (media: AnyMedia): Promise<Blob | null> =>
    media.type === 'media_v1' ? services.mediaCache.get(media) : services.mediaOutbox.contentOf(media.id);

  async function fetchWhole(media: AnyMedia): Promise<Blob> {
    // A file of the user that was never uploaded cannot be downloaded if its content is missing here.
    if (media.type !== 'media_v1') throw new Error('The content is gone');
    const { session } = services;
    forgotten.delete(media.cid);
    const { cids, ivs } = await chunksOf(media);
    const chunks: Blob[] = [];
    for (const [i, cid] of cids.entries())
      chunks.push(new Blob([await openChunk(await fetchBlob(store.get().httpBase, cid), media.key, ivs[i]!)]));
    const content = new Blob(chunks);
    // A downloaded file is not cached if the account was closed or the message deleted meanwhile.
    if (services.session === session && !forgotten.has(media.cid)) await services.mediaCache.put(media, content);
    return content;
  }

  /** Downloads a file only once if several callers want it at the same time. */
  function download(media: AnyMedia): Promise<Blob> {
    const name = media.type === 'media_v1' ? `${media.cid} ${media.key}` : String(media.id);
    const running = downloads.get(name) ?? fetchWhole(media).finally(() => downloads.delete(name));
    downloads.set(name, running);
    return running;
  }

  /** Photos and voice notes consist of one chunk and are loaded automatically. Larger files are loaded when the user wants them. */
  const comesByItself = async (media: AnyMedia) =>
    media.type === 'media_v1' &&
    (media.cids?.length ?? 1) === 1 &&
    media.size <= MEDIA_CHUNK_BYTES &&
    (await services.mediaCache.hasRoom());

  const inMessages = (isWanted: (message: ChatMessage) => boolean = () => true): MediaDescriptor[] => {
    const { conversations, overdue } = store.get();
    return [conversations, overdue]
      .flatMap((all) => Object.values(all).flat())
      .filter((message) => message.text.includes('media_v1') && isWanted(message))
      .flatMap((message) => messageContent(message).media ?? []);
  };

  const inMoments = (): MediaDescriptor[] => {
    const { posts, profile } = store.get().moments;
    return [...posts.flatMap(({ images, authorAvatar }) => [...images, authorAvatar]), profile.coverMedia].filter(
      (media) => media !== undefined,
    );
  };

  /** The names under which the cache stores the files that the user has sent or posted, and their profile photo and cover photo. */
  function ownNames(): ReadonlySet<string> {
    const { moments, myAvatarPhoto, myIdentity } = store.get();
    const posts = moments.posts.filter(({ authorDid }) => sameDid(authorDid, myIdentity?.did));
    const own = [
      ...inMessages(({ isSelf }) => isSelf),
      ...posts.flatMap(({ images }) => images),
      moments.profile.coverMedia,
      myAvatarPhoto,
    ];
    return new Set(own.flatMap((media) => (media ? [nameOf(media)] : [])));
  }

  /** Lists the profile photos of the user, their friends and groups, so that their files are not deleted. */
  const avatars = (): MediaDescriptor[] => {
    const { contacts, groups, myAvatarPhoto } = store.get();
    return [
      ...contacts.map(({ avatarRef }) => avatarRef),
      ...groups.map(({ avatarRef }) => avatarRef),
      myAvatarPhoto,
    ].filter((media) => media != null);
  };

  const shown = () => [...inMessages(), ...inMoments(), ...avatars()];

  /**
   * Deletes files from the cache, and does not cache those that are being downloaded, except for files that a message, post or profile
   * photo still shows. Without this exception, somebody could send a known photo again and unsend it, and this device would lose its copy.
   * Returns how many were deleted.
   */
  async function drop(media: readonly MediaDescriptor[]): Promise<number> {
    if (!media.length) return 0;
    if (!(await services.stateSaver.caughtUp())) return 0;
    const needed = new Set(shown().map(addressOf));
    const unneeded = media.filter((file) => !needed.has(addressOf(file)));
    for (const { cid } of unneeded) forgotten.add(cid);
    await services.mediaCache.remove(...unneeded);
    return unneeded.length;
  }

  const contentOf = async (media: AnyMedia): Promise<Blob> => (await onDevice(media)) ?? (await download(media));

  return {
    /** The content of a file, from the cache or the gateway. Throws if it cannot be fetched. */
    contentOf,

    /** Loads a file for a screen. Large files are not loaded automatically; then the result says that the user has to request the file. */
    async load(media: AnyMedia, isWanted: boolean): Promise<Blob | 'onRequest' | 'file'> {
      const here = await onDevice(media);
      if (here) {
        const shown = await showable(media, here);
        if (shown !== 'file' || media.type === 'media_v1') return shown;
        // The original photo may be too large, or have a format that only this browser reads, so show the smaller version that will be
        // sent.
        const own = await services.mediaOutbox.preparedOf(media.id);
        if (!own) throw new Error('It has left meanwhile');
        return showable(media, own);
      }
      if (!isWanted && !(await comesByItself(media))) return 'onRequest';
      return showable(media, await download(media));
    },

    /** Saves a file for the user. Returns false if they cancelled; throws if it cannot be fetched. */
    save: async (media: AnyMedia): Promise<boolean> =>
      saveFile(media.name, safeMimeType(media.mime), await contentOf(media)),

    drop,

    ownNames,

    /**
     * Returns a function that says whether the cache may delete a file. Files that the user has sent must stay. Others may go if nothing
     * shows them any more, or if the gateway still has them.
     */
    async mayGo(): Promise<MayGo> {
      // Before all messages have loaded, it is unknown which files are needed, so none may be deleted.
      if (!store.get().storedStateLoaded || !services.session) return async () => false;
      if (!(await services.stateSaver.caughtUp()) || !services.session) return async () => false;
      const { httpBase } = store.get();
      const byName = new Map(shown().map((media) => [nameOf(media), media]));
      const own = ownNames();
      return async (name, lastAccess) => {
        if (own.has(name)) return false;
        const media = byName.get(name);
        if (!media) return Math.abs(now() - lastAccess) > UNREFERENCED_CACHED_FILES_MAY_BE_DELETED_AFTER_MS;
        const chunks = await chunksOf(media).catch(() => null);
        for (const cid of chunks?.cids ?? []) if (!(await isBlobThere(httpBase, cid))) return false;
        return chunks !== null;
      };
    },

    /** Deletes the files of messages that were deleted, unsent or have expired. Never rejects. */
    async forget(gone: readonly Pick<ChatMessage, 'text'>[]): Promise<number> {
      try {
        return await drop(gone.flatMap((message) => messageContent(message).media ?? []));
      } catch (error) {
        console.warn('[MediaFiles] not removed', error);
        return 0;
      }
    },
  };
}

export type MediaFiles = ReturnType<typeof createMediaFiles>;

declare module '../../foundation/app' {
  interface Services {
    mediaCache: MediaCache;
    mediaFiles: MediaFiles;
  }
}
