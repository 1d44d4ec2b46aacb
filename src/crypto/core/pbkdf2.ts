import { type Bytes, utf8 } from '../../foundation/bytes';

/** RFC 8018 with SHA-256, 32 bytes. The platform does it off the page's thread. */
export async function pbkdf2(text: string, salt: Bytes, iterations: number): Promise<Bytes> {
  const key = await crypto.subtle.importKey('raw', utf8(text), 'PBKDF2', false, ['deriveBits']);
  return new Uint8Array(
    await crypto.subtle.deriveBits({ name: 'PBKDF2', hash: 'SHA-256', salt, iterations }, key, 256),
  );
}
