import { hmac } from '@noble/hashes/hmac.js';
import { sha256 } from '@noble/hashes/sha2.js';
import { bytesOf, toHex } from './bytes';

/** In a file of its own, because the first screen loads the other hash functions but does not need this one. */
export const hmacSha256Hex = (key: string | Uint8Array, message: string | Uint8Array): string =>
  toHex(hmac(sha256, bytesOf(key), bytesOf(message)));
