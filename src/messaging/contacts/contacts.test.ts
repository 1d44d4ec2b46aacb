import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { writeLocalJson } from '../../device/localStore';
import { stubPage } from '../../device/testing/stubPage';
import type { FriendRequest } from '../../foundation/records';
import { joinContacts } from '../stored/contactStore';
import { BEA, CAL, GROUP_DID, messagingStore, person, T } from '../testing/fixtures';
import { createAccountPort } from './accountPort';
import { BLOCKLIST_KEY, blockPeer, isBlocked, loadBlocklist, saveBlocklist, unblockPeer } from './blocklist';
import {
  buildFriendRequestEnvelope,
  FRIEND_REQUESTS_KEY,
  loadFriendRequests,
  parseFriendRequestEnvelope,
  removeFriendRequest,
  saveFriendRequests,
  storedRequests,
  upsertFriendRequest,
} from './friendRequests';
import { selectFriends } from './selectFriends';

beforeEach(() => stubPage());
afterEach(() => void vi.unstubAllGlobals());

describe('how the list of blocked people is stored', () => {
  test('the blocklist contains each person once and no groups, and an empty name does not replace a known one', () => {
    const blocked = blockPeer(blockPeer([], BEA.toUpperCase(), ' Bea '), BEA, ' ');
    expect(blocked).toEqual([{ did: BEA, name: 'Bea' }]);
    expect(blockPeer(blocked, BEA, 'Beatrix')).toEqual([{ did: BEA, name: 'Beatrix' }]);
    expect(blockPeer(blocked, GROUP_DID, 'Group')).toBe(blocked);
    expect([isBlocked(blocked, BEA.toUpperCase()), isBlocked(unblockPeer(blocked, BEA), BEA)]).toEqual([true, false]);
    saveBlocklist(blocked);
    expect(loadBlocklist()).toMatchObject(blocked);
  });

  test("tabs that change the blocklist at the same moment keep each other's changes", () => {
    const tabs: ((event: object) => void)[] = [];
    vi.stubGlobal('addEventListener', (_: string, hear: (event: object) => void) => tabs.push(hear));
    const before = blockPeer([], BEA, 'Bea');
    saveBlocklist(before);
    // Both tabs have changed the blocklist, and neither has seen the other's change yet.
    saveBlocklist(blockPeer(before, CAL, 'Cal'), before);
    saveBlocklist(unblockPeer(before, BEA), before);
    expect(loadBlocklist()).toMatchObject([{ did: CAL }]);

    const dee = { did: 'did:quor:dee', name: 'Dee', updatedAt: 1 };
    const writtenOver = (value: unknown) => {
      writeLocalJson(BLOCKLIST_KEY, value);
      for (const hear of tabs) hear({ key: BLOCKLIST_KEY, newValue: '' });
      return loadBlocklist().map(({ did }) => did);
    };
    expect(writtenOver([{ ...before[0], updatedAt: 1 }, dee])).toEqual([dee.did, CAL]);
    // If one tab has blocked a person and the other has unblocked them, the later decision counts.
    expect(writtenOver([{ did: CAL, name: '', isDeleted: true, updatedAt: Date.now() + 9_000 }, dee])).toEqual([
      dee.did,
    ]);
  });

  test('invalid entries of the stored blocklist are ignored', () => {
    writeLocalJson(BLOCKLIST_KEY, [
      null,
      { did: GROUP_DID, name: 'Group' },
      { did: 'did:quor:agent:x' },
      { did: 7 },
      { did: BEA.toUpperCase() },
      { did: BEA, name: 'later' },
    ]);
    expect(loadBlocklist()).toEqual([{ did: BEA, name: '' }]);
    writeLocalJson(BLOCKLIST_KEY, 'nonsense');
    expect(loadBlocklist()).toEqual([]);
  });
});

test('only people whom the user knows and has not blocked are friends', () => {
  const contacts = [
    person('DID:quor:a', 'Ann'),
    person('did:quor:blocked', 'Bob'),
    person('did:quor:stranger', 'Cal', { unconfirmed: true }),
    person('did:quor:helper', 'AI', { isAi: true }),
    person('did:quor:agent:guide', 'Guide'),
    person('did:quor:group:1', 'Group', { isGroup: true }),
    person('did:quor:channel:1_abc', 'News'),
    person('did:web:b', 'Web'),
  ];
  const blockedPeers = [{ did: 'did:quor:blocked', name: '' }];
  expect(selectFriends({ contacts, blockedPeers, myIdentity: null }).map(({ name }) => name)).toEqual(['Ann']);
});

test('if a timer for disappearing messages was set while the clock was ahead, its date is corrected in every tab', () => {
  const timer = (expireAfterSec: number, expireSetAt: number, more = {}) => [
    person(BEA, 'Bea', { expireAfterSec, expireSetAt, ...more }),
  ];
  const [wrong, right] = [timer(60, T + 1e9), timer(60, T)];
  expect(joinContacts(wrong, right, wrong)).toEqual(right);
  expect(joinContacts(wrong, timer(60, T + 1e9, { pinned: true }), right)).toEqual(timer(60, T, { pinned: true }));
  expect(joinContacts(timer(0, 1), right, timer(300, T + 1))).toEqual(timer(300, T + 1));
});

test('a person who is a friend in one tab and a stranger in another counts as a friend', () => {
  const [friend, stranger] = [person(BEA, 'Bea'), person(BEA, 'User bbbbbb', { unconfirmed: true })];
  for (const [theirs, mine] of [
    [friend, stranger],
    [stranger, friend],
  ] as const)
    expect(joinContacts([], [theirs], [mine])[0]?.unconfirmed).toBeUndefined();
});

describe('how friend requests are sent, stored and synchronised', () => {
  const request = (did: string, more: Partial<FriendRequest> = {}): FriendRequest => ({
    did,
    name: 'Bea',
    avatarEmoji: '🙂',
    direction: 'in',
    status: 'pending',
    ts: 1,
    ...more,
  });

  test('a friend request can be read after it was sent, with long names shortened and empty ones replaced', () => {
    const built = buildFriendRequestEnvelope({
      action: 'req',
      senderDid: BEA.toUpperCase(),
      recipientDid: CAL,
      nickname: `  ${'n'.repeat(30)}`,
      avatarEmoji: ' ',
      quorId: '@@Bea_1 ',
      bundle: { identity_key: '00' },
    });
    expect(built).toMatchObject({ sender_did: BEA, nickname: 'n'.repeat(24), avatar: '🙂', quor_id: 'bea_1' });
    expect(parseFriendRequestEnvelope(JSON.parse(JSON.stringify(built)))).toEqual(built);
    expect(parseFriendRequestEnvelope({ ...built, nickname: ' ' })?.nickname).toBe('QuorUser');
    for (const wrong of [{ type: 'MESSAGE' }, { action: 'ask' }, { sender_did: ' ' }, { recipient_did: 7 }])
      expect(parseFriendRequestEnvelope({ ...built, ...wrong })).toBeNull();
  });

  test.each([
    ['a handle', { quor_id: 'x'.repeat(1_000_000) }],
    ['a key bundle', { bundle: { identity_key: '00', more: ['x'.repeat(1_000_000)] } }],
    ['a key name', { bundle: { identity_key: '00', ['x'.repeat(1_000_000)]: '' } }],
    [
      'deeply nested bundles',
      { bundle: { identity_key: '00', more: JSON.parse('['.repeat(50_000) + ']'.repeat(50_000)) } },
    ],
  ])('a friend request cannot fill the storage of the device by %s of enormous size', (_what, fields) => {
    const plain = { type: 'FRIEND_REQUEST', sender_did: BEA, recipient_did: CAL, action: 'req' };
    expect(JSON.stringify(parseFriendRequestEnvelope({ ...plain, ...fields })).length).toBeLessThan(1_000);
  });

  test('a second friend request to the same person replaces the first one, but the person’s handle is kept', () => {
    const unsent = upsertFriendRequest([], request(BEA, { direction: 'out', unsent: true, quorId: 'bea' }));
    expect(unsent).toMatchObject([{ unsent: true }]);
    const both = upsertFriendRequest(
      upsertFriendRequest(unsent, request(BEA)),
      request(BEA, { direction: 'out', ts: 2 }),
    );
    expect(both).toMatchObject([{ direction: 'out', quorId: 'bea', ts: 2, unsent: undefined }, { direction: 'in' }]);
    expect(removeFriendRequest(both, BEA.toUpperCase(), 'in')).toEqual([both[0]]);
    expect(removeFriendRequest(both, BEA)).toEqual([]);
  });

  test('the last thousand friend requests are stored, and only the newer of two from one person', () => {
    const did = (i: number) => `did:quor:${String(i).padStart(32, '0')}`;
    saveFriendRequests(Array.from({ length: 1_001 }, (_, i) => request(did(i))));
    expect(loadFriendRequests().map((entry) => entry.did)).toEqual(Array.from({ length: 1_000 }, (_, i) => did(i + 1)));
    writeLocalJson(FRIEND_REQUESTS_KEY, [
      request(BEA, { ts: 5, name: 'new' }),
      request(BEA, { ts: 4 }),
      { did: CAL },
      'x',
    ]);
    expect(loadFriendRequests()).toMatchObject([{ did: BEA, name: 'new' }]);
  });

  test('friend requests from many strangers displace neither the requests that the user has sent nor an answer that waits to be sent', () => {
    const did = (i: number) => `did:quor:${String(i).padStart(32, '0')}`;
    const own = [request(BEA, { direction: 'out' }), request(CAL, { unsent: true })];
    const strangers = Array.from({ length: 1_001 }, (_, i) => request(did(i)));
    saveFriendRequests([...own, strangers[0]!], []);
    saveFriendRequests([...own, ...strangers], [...own, strangers[0]!]);
    expect(loadFriendRequests().map((one) => one.did)).toEqual([BEA, CAL, ...strangers.slice(1).map((one) => one.did)]);
    expect(storedRequests.loadAll().filter((one) => one.isDeleted)).toEqual([]);
  });

  test.each([
    ['accepted it', 6, [person(BEA, 'Bea')], ['Bea'], 0],
    ['sent the request that this one answers', 5, [person(BEA, 'Bea', { updatedAt: 4 })], ['Bea'], 0],
    ['declined it', 6, [], [], 0],
    ['declined only an earlier request', 5, [], [], 1],
  ])(
    'a device shows a friend request only until the user has answered it on another device (there, they have %s)',
    (_answer, updatedAt, contacts, friends, waiting) => {
      const store = messagingStore({ storedStateLoaded: true, contacts: [], friendReqs: [request(BEA, { ts: 5 })] });
      const answered = { ...request(BEA), isDeleted: true, updatedAt };
      createAccountPort({ store, services: {} as never }).settleRequests({
        ...{ contacts, requests: [answered, request(CAL)], blocked: [], verified: {}, self: [], deletedMoments: [] },
      });
      expect(store.get().contacts.map(({ name }) => name)).toEqual(friends);
      expect(store.get().friendReqs).toHaveLength(waiting);
    },
  );
});
