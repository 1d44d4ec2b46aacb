import { normalizeDid } from '../foundation/did';
import type { Did, GroupId } from '../foundation/records';

/**
 * The name under which the worker keeps a decrypted message until the page has stored it. The id alone is not enough:
 * senders choose the ids, so a group member could use the id of another person's message.
 */
export const unsavedMessageName = (id: string, sender: Did, group: GroupId | null = null): string =>
  [id, normalizeDid(sender), normalizeDid(group ?? '')].join(' ').trimEnd();
