/** Which messages were opened last, to tell a repeat, which is dropped in silence, from a message whose key is missing. */
import { type Bytes, toBase64Url } from '../../foundation/bytes';
import { CryptoError } from '../CryptoError';
import { text } from './codec';

/** The beginnings of their ids, each with a blank behind it: quick to search and to store. */
export const openedCodec = text(/^([\w-]{11} )*$/);

export function addOpened(opened: string, messageId: Bytes, max: number): string {
  const mark = `${toBase64Url(messageId).slice(0, 11)} `;
  if (opened.includes(mark)) throw new CryptoError('duplicate message rejected');
  return (opened + mark).slice(-max * mark.length);
}
