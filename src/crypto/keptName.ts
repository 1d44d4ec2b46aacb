import { normalizeDid } from '../foundation/did';
import type { Did, GroupId } from '../foundation/records';

/**
 * Under which the worker keeps an opened text until its row is stored. Senders choose the ids, and everybody in a group sees those of the
 * others: two letters with one id are two letters.
 */
export const keptName = (id: string, sender: Did, group: GroupId | null = null): string =>
  [id, normalizeDid(sender), normalizeDid(group ?? '')].join(' ').trimEnd();
