import { type Bytes, utf8 } from '../../foundation/bytes';

/** RFC 8018, 32 bytes of output. The platform does it off the page's thread. */
export async function pbkdf2(text: string, salt: Bytes, iterations: number, hash = 'SHA-256'): Promise<Bytes> {
  const key = await crypto.subtle.importKey('raw', utf8(text), 'PBKDF2', false, ['deriveBits']);
  return new Uint8Array(await crypto.subtle.deriveBits({ name: 'PBKDF2', salt, iterations, hash }, key, 256));
}
