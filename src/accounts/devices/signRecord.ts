import { hmacSha256Hex } from '../../foundation/hmacSha256Hex';

/** How all records about devices are signed: their fields in a fixed order, as one text. Lower-case hex. */
export const signRecord = (fields: readonly (string | number)[], key: string): string =>
  hmacSha256Hex(key, fields.join(':'));
