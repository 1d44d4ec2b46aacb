import { toBase64 } from '../../foundation/bytes';
import type { MediaDescriptor } from '../../foundation/records';
import type { Session } from '../session';
import type { PreparedFile } from './prepareFile';
import { describeMedia, newSealing, sealChunk } from './sealedChunks';

type Gateway = Pick<Session['gateway'], 'putBlob'>;

/** Uploads a picture that is small enough for one chunk. */
export async function uploadPicture(gateway: Gateway, { content, ...about }: PreparedFile): Promise<MediaDescriptor> {
  const sealing = newSealing(content.size);
  const cid = await gateway.putBlob(toBase64(await sealChunk(content, sealing, 0)));
  return describeMedia({ ...about, size: content.size }, sealing, [cid]);
}

/** Uploads the photo of a person or group. */
export const uploadAvatar = (gateway: Gateway, { mime, content }: Pick<PreparedFile, 'mime' | 'content'>) =>
  uploadPicture(gateway, { mime, content, name: 'avatar.jpg' });
