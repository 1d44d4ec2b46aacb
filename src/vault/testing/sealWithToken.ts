import { type Bytes, fromHex, utf8 } from '../../foundation/bytes';

/**
 * Encrypts a text as a hostile gateway could: with the login token as the key. That token is derived from the password like a real key,
 * only with another salt.
 */
export async function sealWithToken(token: string, quorId: string, text: string) {
  const key = await crypto.subtle.importKey('raw', fromHex(token) as Bytes, 'AES-GCM', false, ['encrypt']);
  const iv = new Uint8Array(12);
  const sealed = new Uint8Array(await crypto.subtle.encrypt({ name: 'AES-GCM', iv }, key, utf8(text)));
  return { salt: utf8(`halvex/cloud-authkey/1:${quorId}`), iv, sealed };
}
