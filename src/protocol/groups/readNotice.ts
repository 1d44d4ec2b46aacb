import { normalizeDid } from '../../foundation/did';
import { MAX_TOLD_NAME_LENGTH } from '../../foundation/nickname';
import { readDid, readFields, readLine, readTime, readTrimmed } from '../../foundation/readers';
import type { GroupNotice, GroupRecord } from '../../foundation/records';
import { NOTICE_LENGTH } from './groupPayloads';

/** A notice may come as plain text: then the time and the owner of the group stand for its own. A blank one is none. */
export function readNotice(
  value: unknown,
  { createdAt, createdBy }: Pick<GroupRecord, 'createdAt' | 'createdBy'>,
): GroupNotice | undefined {
  const fields = typeof value === 'string' ? { text: value } : readFields(value);
  const text = readTrimmed(fields?.text, NOTICE_LENGTH);
  if (!fields || !text) return undefined;
  const updatedByName = readLine(fields.updatedByName, MAX_TOLD_NAME_LENGTH);
  return {
    text,
    updatedAt: readTime(fields.updatedAt) ?? createdAt,
    updatedBy: normalizeDid(readDid(fields.updatedBy) ?? createdBy),
    ...(updatedByName !== undefined && { updatedByName }),
  };
}
