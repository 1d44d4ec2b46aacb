import { hmac } from '@noble/hashes/hmac.js';
import { sha256 } from '@noble/hashes/sha2.js';
import { bytesOf, toHex } from './bytes';

/** Not among the other hashes, which the first screen needs. */
export const hmacSha256Hex = (key: string | Uint8Array, message: string | Uint8Array): string =>
  toHex(hmac(sha256, bytesOf(key), bytesOf(message)));
