/** The files that messages speak of: from this device when they are here, else from the gateway. */
import type { Store } from '../../foundation/app';
import type { Bytes } from '../../foundation/bytes';
import { saveFile } from '../../foundation/saveFile';
import { type AnyMedia, MEDIA_CHUNK_BYTES, mediaKind, safeMimeType } from '../../protocol/media';
import { fetchBlob } from './fetchBlob';
import type { MediaCache } from './mediaCache';
import type { MediaOutbox } from './mediaOutbox';
import { pictureType } from './pictureType';
import { chunksOf, openChunk } from './sealedChunks';

type Deps = {
  store: Store;
  services: { mediaCache: MediaCache; mediaOutbox: Pick<MediaOutbox, 'bytesOf'> };
};

/** What others sent may only be shown as what it is. */
function showable(media: AnyMedia, bytes: Bytes): Blob | 'file' {
  const types = { picture: () => pictureType(bytes), sound: () => safeMimeType(media.mime), file: () => null };
  const type = types[mediaKind(media)]();
  return type ? new Blob([bytes], { type }) : 'file';
}

export function createMediaFiles({ store, services }: Deps) {
  const onDevice = (media: AnyMedia): Promise<Bytes | null> =>
    media.type === 'media_v1' ? services.mediaCache.get(media) : services.mediaOutbox.bytesOf(media.id);

  async function download(media: AnyMedia): Promise<Bytes> {
    // An own file whose bytes went missing.
    if (media.type !== 'media_v1') throw new Error('The bytes are gone');
    const { cids, ivs } = await chunksOf(media);
    const chunks: Bytes[] = [];
    for (const [i, cid] of cids.entries())
      chunks.push(await openChunk(await fetchBlob(store.get().httpBase, cid), media.key, ivs[i]!));
    const bytes = new Uint8Array(await new Blob(chunks).arrayBuffer());
    await services.mediaCache.put(media, bytes);
    return bytes;
  }

  /** Photos and voice notes fit one chunk. Whatever else people send is fetched when they want it. */
  const comesByItself = async (media: AnyMedia) =>
    media.type === 'media_v1' &&
    (media.cids?.length ?? 1) === 1 &&
    media.size <= MEDIA_CHUNK_BYTES &&
    (await services.mediaCache.hasRoom());

  const bytesOf = async (media: AnyMedia): Promise<Bytes> => (await onDevice(media)) ?? (await download(media));

  return {
    /** Fails when it cannot be fetched. */
    bytesOf,

    /** For `shownMedia`. */
    async load(media: AnyMedia, isWanted: boolean): Promise<Blob | 'onRequest' | 'file'> {
      const here = await onDevice(media);
      if (here) return showable(media, here);
      if (!isWanted && !(await comesByItself(media))) return 'onRequest';
      return showable(media, await download(media));
    },

    /** Gives it to the user. False when they thought better of it; fails when it cannot be fetched. */
    save: async (media: AnyMedia): Promise<boolean> =>
      saveFile(media.name, safeMimeType(media.mime), await bytesOf(media)),
  };
}

export type MediaFiles = ReturnType<typeof createMediaFiles>;

declare module '../../foundation/app' {
  interface Services {
    mediaCache: MediaCache;
    mediaFiles: MediaFiles;
  }
}
