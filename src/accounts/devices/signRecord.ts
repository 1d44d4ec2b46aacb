import { hmacSha256Hex } from '../../foundation/hmacSha256Hex';

/** Signs a record about devices by HMAC-SHA256. The order of `fields` matters. Returns lower-case hex. */
export const signRecord = (fields: readonly (string | number)[], key: string): string =>
  hmacSha256Hex(key, fields.join(':'));
