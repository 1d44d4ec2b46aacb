import { normalizeDid } from '../../foundation/did';
import { MAX_SENT_NAME_LENGTH } from '../../foundation/nickname';
import { readDid, readFields, readLine, readTime, readTrimmed } from '../../foundation/readers';
import type { GroupNotice, GroupRecord } from '../../foundation/records';
import { NOTICE_LENGTH } from './groupPayloads';

/**
 * Reads the notice of a group. Undefined if it is blank. A notice that is only a text gets the group's owner and
 * creation time as its author and time.
 */
export function readNotice(
  value: unknown,
  { createdAt, createdBy }: Pick<GroupRecord, 'createdAt' | 'createdBy'>,
): GroupNotice | undefined {
  const fields = typeof value === 'string' ? { text: value } : readFields(value);
  const text = readTrimmed(fields?.text, NOTICE_LENGTH);
  if (!fields || !text) return undefined;
  const updatedByName = readLine(fields.updatedByName, MAX_SENT_NAME_LENGTH);
  return {
    text,
    updatedAt: readTime(fields.updatedAt) ?? createdAt,
    updatedBy: normalizeDid(readDid(fields.updatedBy) ?? createdBy),
    ...(updatedByName !== undefined && { updatedByName }),
  };
}
