import { toBase64 } from '../../foundation/bytes';
import type { MediaDescriptor } from '../../foundation/records';
import type { Session } from '../session';
import { describeMedia, newSealing, sealChunk } from './sealedChunks';

/** A photo of a person or a group: small enough for one piece. */
export async function uploadAvatar(
  gateway: Pick<Session['gateway'], 'putBlob'>,
  { mime, content }: { mime: string; content: Blob },
): Promise<MediaDescriptor> {
  const sealing = newSealing(content.size);
  const cid = await gateway.putBlob(toBase64(await sealChunk(content, sealing, 0)));
  return describeMedia({ mime, size: content.size, name: 'avatar.jpg' }, sealing, [cid]);
}
