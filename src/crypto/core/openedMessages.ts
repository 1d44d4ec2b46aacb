/**
 * The ids of the messages that were decrypted last. With them, a duplicate, which is dropped silently, can be told from
 * a message whose key is missing.
 */
import { type Bytes, toBase64Url } from '../../foundation/bytes';
import { CryptoError } from '../CryptoError';
import { text } from './codec';

/**
 * The ids of messages that were already decrypted: the first 11 characters of each, followed by a space. Such a text is quick to search and
 * to store.
 */
export const openedCodec = text(/^([\w-]{11} )*$/);

export function addOpened(opened: string, messageId: Bytes, max: number): string {
  const mark = `${toBase64Url(messageId).slice(0, 11)} `;
  if (opened.includes(mark)) throw new CryptoError('duplicate message rejected');
  return (opened + mark).slice(-max * mark.length);
}
