import { type Bytes, utf8 } from '../../foundation/bytes';

/**
 * PBKDF2 (RFC 8018) with SHA-256 and 32 bytes of result. The browser computes it in another thread, so the page does
 * not freeze.
 */
export async function pbkdf2(text: string, salt: Bytes, iterations: number): Promise<Bytes> {
  const key = await crypto.subtle.importKey('raw', utf8(text), 'PBKDF2', false, ['deriveBits']);
  return new Uint8Array(
    await crypto.subtle.deriveBits({ name: 'PBKDF2', hash: 'SHA-256', salt, iterations }, key, 256),
  );
}
