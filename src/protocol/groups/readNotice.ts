import { normalizeDid } from '../../foundation/did';
import { MAX_PERSON_NAME_LENGTH_IN_MESSAGES } from '../../foundation/nickname';
import { readDid, readFields, readLine, readTime, readTrimmed } from '../../foundation/readers';
import type { GroupNotice, GroupRecord } from '../../foundation/records';
import { MAX_GROUP_ANNOUNCEMENT_LENGTH } from './groupPayloads';

/**
 * Reads the announcement of a group. Undefined if it is blank. If it is only a text, it gets the group's owner and creation time as its
 * author and time.
 */
export function readNotice(
  value: unknown,
  { createdAt, createdBy }: Pick<GroupRecord, 'createdAt' | 'createdBy'>,
): GroupNotice | undefined {
  const fields = typeof value === 'string' ? { text: value } : readFields(value);
  const text = readTrimmed(fields?.text, MAX_GROUP_ANNOUNCEMENT_LENGTH);
  if (!fields || !text) return undefined;
  const updatedByName = readLine(fields.updatedByName, MAX_PERSON_NAME_LENGTH_IN_MESSAGES);
  return {
    text,
    updatedAt: readTime(fields.updatedAt) ?? createdAt,
    updatedBy: normalizeDid(readDid(fields.updatedBy) ?? createdBy),
    ...(updatedByName !== undefined && { updatedByName }),
  };
}
