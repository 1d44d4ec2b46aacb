import { type Bytes, utf8 } from '../../foundation/bytes';

type Options = { hash?: 'SHA-256' | 'SHA-512'; bits?: number };

/** RFC 8018. The platform does it off the page's thread. */
export async function pbkdf2(text: string, salt: Bytes, iterations: number, options: Options = {}): Promise<Bytes> {
  const { hash = 'SHA-256', bits = 256 } = options;
  const key = await crypto.subtle.importKey('raw', utf8(text), 'PBKDF2', false, ['deriveBits']);
  return new Uint8Array(await crypto.subtle.deriveBits({ name: 'PBKDF2', salt, iterations, hash }, key, bits));
}
