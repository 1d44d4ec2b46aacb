import { hmac } from '@noble/hashes/hmac.js';
import { sha256 } from '@noble/hashes/sha2.js';
import { bytesOf, toHex } from './bytes';

/** HMAC-SHA-256, as hex digits. This function has a file of its own, because the first screen does not need it. */
export const hmacSha256Hex = (key: string | Uint8Array, message: string | Uint8Array): string =>
  toHex(hmac(sha256, bytesOf(key), bytesOf(message)));
