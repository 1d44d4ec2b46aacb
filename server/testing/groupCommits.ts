/** Signs changes of groups and sends them to the gateway, as apps do. */
import { sign } from 'node:crypto';
import type { Did } from '../../src/foundation/records';
import type { GroupChange } from '../../src/protocol/groups/groupChange';
import { encodeCommit } from '../../src/protocol/groups/groupCommit';
import type { TestClient } from './testClient';

export const link = { hash: 'a'.repeat(64), expiresAt: 0 };
const numbers = new Map<Did, number>();

/**
 * Sends a change of a group from the client `by`, signed by the person `as`. These can be two people, because members may hand in each
 * other's commits.
 */
export async function commit(by: TestClient, groupId: string, change: GroupChange, { as = by, number = 0 } = {}) {
  const next = number || (numbers.get(by.did) ?? 0) + 1;
  numbers.set(by.did, next);
  const proof = { id: String(Math.random()), number: next, identityKey: as.identity.identityKey };
  const payload_hex = await encodeCommit({ groupId, change, proof }, async (text) => {
    const fields = ['halvex/group-commit/1', text].flatMap((field) => {
      const length = Buffer.alloc(4);
      length.writeUInt32BE(Buffer.byteLength(field));
      return [length, Buffer.from(field)];
    });
    return sign(null, Buffer.concat(fields), as.identity.privateKey).toString('hex');
  });
  by.send({ action: 'GroupCommit', data: { group_id: groupId, epoch: 1, payload_hex } });
  return payload_hex;
}
export const founding = (dids: Did[]): GroupChange => ({ kind: 'create', random: 'r', name: 'Ferns', dids, link });
