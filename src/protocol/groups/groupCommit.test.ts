import { expect, test } from 'vitest';
import { toHex, utf8 } from '../../foundation/bytes';
import { applyCommit, emptyLog } from './applyCommit';
import { parseCommit } from './groupCommit';
import { groupIdOf } from './groupId';

const ANN = `did:quor:${'a'.repeat(32)}`;
const TEST_GROUP_ID = groupIdOf(ANN, 'r');
const CHANGE_THAT_CREATES_TEST_GROUP = {
  kind: 'create',
  random: 'r',
  name: 'Lab',
  dids: [],
  link: { hash: 'a'.repeat(64), expiresAt: 0 },
};

/**
 * Returns the group's name after its owner has made these commits. Each entry has the number of a commit and its
 * change.
 */
function read(...commits: readonly (readonly [number: number, change: object])[]) {
  let log = emptyLog;
  for (const [number, change] of [[1, CHANGE_THAT_CREATES_TEST_GROUP] as const, ...commits]) {
    const proof = { id: 'x', number, identityKey: 'a'.repeat(64), signature: 'b'.repeat(128) };
    const payload = toHex(
      utf8(JSON.stringify({ kind: 'sk_dist_v1', protocolVersion: 1, needs: 1, groupId: TEST_GROUP_ID, change, proof })),
    );
    const claim = parseCommit(TEST_GROUP_ID, payload);
    const said = claim && { change: claim.change, number: claim.proof.number };
    log = applyCommit(TEST_GROUP_ID, log, { seq: log.seq + 1, by: { did: ANN }, at: 0, ...said }).log;
  }
  return log.record?.name;
}
const rename = (name: string) => ({ kind: 'rename', name });

test('a commit about a member called "constructor" or "__proto__" has no effect', () => {
  for (const did of ['constructor', '__proto__'])
    for (const kind of ['kick', 'transfer', 'mute'])
      expect(read([9, { kind, did, name: '', expiresAt: 0 }], [5, rename('Den')]), `${kind} ${did}`).toBe('Den');
});
