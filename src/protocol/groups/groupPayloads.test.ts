/*
 * Sends what the payload builders write through `parsePayload` and compares the fields that come
 * back. Builders cut or normalise some values and the parser cleans what arrives, so a round trip
 * tests both sides. `readGroupChange` gets its objects directly, without JSON. `toMatchObject`
 * checks just the named fields, `toEqual` the whole result.
 */
import { expect, test } from 'vitest';
import type { GroupRecord } from '../../foundation/records';
import * as payloads from './groupPayloads';
import { parsePayload } from './parseGroupPayload';
import { readGroupChange } from './readGroupChange';

const ANN = `did:quor:${'a'.repeat(32)}`;
const BOB = `did:quor:${'b'.repeat(32)}`;
const TEST_GROUP_ID = 'did:quor:group:0123456789abcdef';
const json = (fields: object) => JSON.stringify(fields);

test('invitations to groups, sender keys and notices about changes are read as they were written, and long names are cut', () => {
  const link = { token: 'ab', createdAt: 1, expiresAt: 0, createdBy: ANN };
  // The extra field `more` has to come back as well, since only the crypto core reads what is in a
  // key.
  const key = { group_id: TEST_GROUP_ID, sender_did: ANN, chain_id: 'c'.repeat(22), more: 1 };
  const group: GroupRecord = {
    id: TEST_GROUP_ID,
    name: 'Lab',
    members: [ANN],
    createdBy: ANN,
    createdAt: 5,
    bannedDids: [],
    protocolVersion: 1,
    epoch: 3,
    muteAll: true,
  };
  // A count of 0.4 is floored to 0 and then raised to 1. NaN is written as 0, because JSON would
  // turn it into null. `addPayload` passes its DIDs on as they are, so dropping the group's id and
  // lowering the capitals is left to the parser.
  const cases: [string, object][] = [
    [
      payloads.renamePayload(TEST_GROUP_ID, 'n'.repeat(40), ANN, 'Ann'),
      { kind: 'group_rename', name: 'n'.repeat(32), byDid: ANN },
    ],
    [payloads.leavePayload(TEST_GROUP_ID, ANN, 'n'.repeat(100)), { leaverName: 'n'.repeat(64) }],
    [payloads.muteMemberPayload(TEST_GROUP_ID, ANN, '', Number.NaN, ANN, ''), { expiresAt: 0 }],
    [payloads.createdPayload('Lab', 0.4), { n: 1 }],
    [payloads.addPayload(TEST_GROUP_ID, [TEST_GROUP_ID, ANN.toUpperCase()], ['Ann'], ANN, ''), { added: [ANN] }],
    [
      payloads.invitePayload(group, { seq: 4, inviteLink: link }),
      { groupName: 'Lab', epoch: 3, muteAll: true, seq: 4, inviteLink: link },
    ],
    [payloads.senderKeyPayload(key, { seq: 2 }), { distribution: key, seq: 2 }],
    [payloads.keySyncPayload('Lab', 3, 'onchain'), { term: 'onchain', seq: 3 }],
  ];
  for (const [text, fields] of cases) expect(parsePayload(text)).toMatchObject(fields);
  // The invitation leaves out the removed people, because an admin could make that list arbitrarily long.
  expect(payloads.invitePayload({ ...group, bannedDids: [BOB] })).not.toContain(BOB);
});

test('names from other people lose line breaks and characters that reverse text', () => {
  // The reversing character vanishes and the line break becomes one space. The builders only cut
  // names, so this cleaning happens on reading.
  const [bad, good] = ['Ann\u202e\n(owner)', 'Ann (owner)'];
  const rows: [string, object][] = [
    [payloads.renamePayload(TEST_GROUP_ID, bad, ANN, bad), { name: good, byName: good }],
    [payloads.addPayload(TEST_GROUP_ID, [ANN], [bad], ANN, bad), { addedNames: [good], byName: good }],
    [payloads.kickPayload(TEST_GROUP_ID, ANN, bad, ANN, bad), { kickedName: good }],
    [json({ kind: 'group_invite', groupId: TEST_GROUP_ID, groupName: bad }), { groupName: good }],
    // A name without any readable character becomes empty. The notice about the new name is still recognised as a notice, and not shown as
    // a message.
    [payloads.renamePayload(TEST_GROUP_ID, '\u202e', ANN, ''), { kind: 'group_rename', name: '' }],
  ];
  for (const [text, fields] of rows) expect(parsePayload(text)).toMatchObject(fields);
  // The unreadable name stays as an empty string, or the second name would move to the first DID.
  expect(readGroupChange({ kind: 'add', dids: [ANN, ANN], names: ['\u202e', bad] })).toMatchObject({
    names: ['', good],
  });
  expect(readGroupChange({ kind: 'transfer', did: ANN, name: bad })).toMatchObject({ name: good });

  // The group's name in a commit stays as it was signed, because the members' devices compare it.
  expect(readGroupChange({ kind: 'rename', name: bad })).toMatchObject({ name: bad });
});

test('an invalid group signal counts as plain text, and a signal of a newer protocol is marked as unsupported', () => {
  // Each text fails for its own reason: broken JSON, a name of spaces, a count that is no number,
  // and a kind that plain objects inherit, which a lookup without a check for own keys would find.
  const plain = [
    '{ not json group_',
    json({ kind: 'group_rename', groupId: TEST_GROUP_ID, name: '  ' }),
    json({ kind: 'group_created', groupName: 'Lab', n: 'many' }),
    json({ kind: 'constructor', groupId: TEST_GROUP_ID }),
  ];
  for (const text of plain) expect(parsePayload(text)).toEqual({ kind: 'plain', text });
  // No version is given, so the 2 has to follow from the suite `mls_v1`.
  expect(parsePayload(json({ kind: 'group_invite', groupId: TEST_GROUP_ID, crypto: 'mls_v1' }))).toEqual({
    kind: 'group_unsupported',
    protocolVersion: 2,
    rawKind: 'group_invite',
  });
  // A version in a string counts like the number, and an epoch of 0.5 must not become 0.
  expect(
    parsePayload(json({ kind: 'group_invite', groupId: TEST_GROUP_ID, protocolVersion: '1', epoch: 0.5 })),
  ).toMatchObject({
    epoch: 1,
  });
});
