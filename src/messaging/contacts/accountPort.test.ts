/** Tests how the devices of one account synchronise contacts, friend requests and the user's profile. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { deviceSettings } from '../../device/deviceSettings';
import { createMemoryKv } from '../../device/testing/memoryKv';
import { stubPage } from '../../device/testing/stubPage';
import type { Services } from '../../foundation/app';
import type { Contact, People } from '../../foundation/records';
import { createContactStore } from '../stored/contactStore';
import { createHistoryStore } from '../stored/historyStore';
import { ProfileStore } from '../stored/profileStore';
import { createStateSaver } from '../stored/stateSaver';
import { BEA, CAL, GROUP_DID, message, messagingStore, person, T } from '../testing/fixtures';
import { createAccountPort } from './accountPort';
import { areAlike, joinPeople, readPeople } from './people';

beforeEach(() => stubPage());
afterEach(() => void vi.unstubAllGlobals());

const people = (more: Partial<People>): People => ({ ...readPeople(null), ...more });

async function openDevice(contacts: readonly Contact[], now = T) {
  const kv = createMemoryKv();
  const contactStore = createContactStore({ kv, now: () => now++ });
  const historyStore = createHistoryStore({ kv, contactStore, now: () => now });
  const store = messagingStore({ contacts: await historyStore.loadContacts(), storedStateLoaded: true });
  await historyStore.loadConversations();
  const stateSaver = createStateSaver({ store, historyStore });
  const port = createAccountPort({
    store,
    services: { contactStore, stateSaver, profileStore: ProfileStore } as unknown as Services,
  });
  store.set('contacts', contacts);
  await stateSaver.save();
  const change = (did: string, fields: Partial<Contact>) =>
    store.set('contacts', (all) => all.map((one) => (one.did === did ? { ...one, ...fields } : one)));
  return { port, store, stateSaver, change, load: async () => (await port.loadPeople())! };
}

type Change = (device: Awaited<ReturnType<typeof openDevice>>) => void;
const mute: Change = ({ change }) => change(BEA, { muted: true });
const remove: Change = ({ store }) => store.set('contacts', []);
const cases: [what: string, there: Change, here: Change, holds: object | null][] = [
  [
    'settings from both devices are kept',
    ({ change }) => change(BEA, { remark: 'B.' }),
    mute,
    { remark: 'B.', muted: true },
  ],
  ['a contact that was deleted on the other device is gone, although it was muted here afterwards', remove, mute, null],
  [
    'a timer for disappearing messages from the other device is kept, although the contact was pinned here afterwards',
    ({ change }) => change(BEA, { expireAfterSec: 60, expireSetAt: T }),
    ({ change }) => change(BEA, { pinned: true }),
    { expireAfterSec: 60, pinned: true },
  ],
  [
    'each device keeps the name and photo that it last received',
    ({ change }) => change(BEA, { name: 'Beatrix', muted: true }),
    () => {},
    { name: 'Bea', muted: true },
  ],
];

test.each(cases)(
  'changes that two devices have made to the same contact are joined: %s',
  async (_what, changeThere, changeHere, holds) => {
    const there = await openDevice([person(BEA, 'Bea')]);
    const copy = await there.load();
    const here = await openDevice([], T + 1_000);
    await here.port.restorePeople(copy);
    changeThere(there);
    const newer = await there.load();
    changeHere(here);
    await here.port.restorePeople(newer);
    if (holds) expect(here.store.get().contacts).toMatchObject([holds]);
    else expect(here.store.get().contacts).toEqual([]);

    // Once each device has read the other's contacts, both have the same ones.
    const joined = joinPeople(newer, await here.load());
    await there.port.restorePeople(joined);
    expect(areAlike(joined, await there.load())).toBe(true);
    expect(areAlike(joined, await here.load())).toBe(true);
  },
);

test('if the user hides their presence, a device that they add later hides it before any friend could see them online', async () => {
  const { presenceMode } = deviceSettings;
  ProfileStore.save({ avatarEmoji: '🙂', presence: 'hidden', presenceAt: T - 1 });
  const copy = await (await openDevice([person(BEA, 'Bea')])).load();
  const later = { presence: 'fuzzy', presenceAt: T } as const;
  for (const [chosenHere, holds] of [
    [{}, 'hidden'],
    [later, 'fuzzy'],
  ] as const) {
    ProfileStore.save({ avatarEmoji: '🙂', ...chosenHere });
    presenceMode.set('presence' in chosenHere ? chosenHere.presence : 'mutual');
    const { port, store } = await openDevice([]);
    const seen = new Set<string>();
    store.subscribe(() => store.get().contacts.length && seen.add(presenceMode.get()));
    await port.restorePeople(copy);
    expect([...seen]).toEqual([holds]);
  }
  expect(joinPeople(people({ self: [later] }), people({ self: [{ presence: 'hidden' }] })).self).toEqual([later]);
});

test('adding a blocked person as a friend ends the block, and muting them does not', () => {
  const muted = person(BEA, 'Bea', { updatedAt: 9, since: 1, muted: true, decidedAt: { muted: 9 } });
  const block = { did: BEA, name: 'Bea', updatedAt: 5 };
  for (const [contact, isBlocked] of [
    [muted, true],
    [person(BEA, 'Bea', { updatedAt: 6 }), false],
  ] as const) {
    const joined = joinPeople(people({ blocked: [block] }), people({ contacts: [contact] }));
    expect([!joined.blocked[0]?.isDeleted, joined.contacts[0]?.isDeleted === true]).toEqual([isBlocked, isBlocked]);
  }
});

test('a friend who was added by a link or backup gets name and photo from the synchronised copy of the account', () => {
  const [stub, known] = [person(BEA, 'Be'), person(BEA, 'Bea', { updatedAt: 3, avatarEmoji: '🦊' })].map((one) =>
    people({ contacts: [one] }),
  ) as [People, People];
  for (const joined of [joinPeople(known, stub), joinPeople(stub, known)])
    expect(joined.contacts).toMatchObject([{ name: 'Bea', avatarEmoji: '🦊' }]);
});

test('if two devices of the user disagree about a person, a friend request counts as sent, and a safety number whose verification was taken back later as not verified', () => {
  const request = { did: CAL, name: 'Cal', avatarEmoji: '🙂', direction: 'out', status: 'pending', ts: 3 } as const;
  const copy = people({
    contacts: [person(BEA, 'Bea', { updatedAt: 1 })],
    requests: [{ ...request, unsent: true, updatedAt: 3 }],
    verified: { [BEA]: { digits: '1', verifiedAt: 2 } },
  });
  const own = people({
    contacts: [person(BEA, 'Bea', { updatedAt: 1, unverifiedAt: 4 })],
    requests: [{ ...request, updatedAt: 3 }],
  });
  for (const joined of [joinPeople(copy, own), joinPeople(own, copy)])
    expect([joined.requests[0]?.unsent, joined.verified]).toEqual([undefined, {}]);
});

test('channels stay on their device and are not synchronised', async () => {
  const notes = person('did:quor:channel:1_notes', 'Notes');
  const here = await openDevice([person(BEA, 'Bea'), notes]);
  const copy = await here.load();
  expect(copy.contacts).toMatchObject([{ did: BEA }]);
  const there = await openDevice([]);
  await there.port.restorePeople(copy);
  expect(there.store.get().contacts).toMatchObject([{ did: BEA }]);
  await here.port.restorePeople(await there.load());
  expect(here.store.get().contacts).toMatchObject([{ did: BEA }, { did: notes.did }]);
});

test('a contact deleted on another device becomes a stranger if they have a chat here, and can be added again', async () => {
  const friends = [person(BEA, 'Bea'), person(CAL, 'Cal'), person(GROUP_DID, 'Trip', { isGroup: true })];
  const there = await openDevice([]);
  const here = await openDevice(friends);
  here.store.set('conversations', { [BEA]: [message(1)], [GROUP_DID]: [message(2, 'hi', { isUnread: true })] });
  await there.port.restorePeople(await here.load());
  there.store.set('contacts', []);
  const sync = async () => here.port.restorePeople(await there.load());
  for (let i = 0; i < 2; i++) {
    await sync();
    const { contacts, conversations } = here.store.get();
    expect(contacts).toMatchObject([{ did: BEA, name: 'Bea', unconfirmed: true }]);
    expect(conversations[GROUP_DID]).toMatchObject([{ text: 'hi', isUnread: undefined }]);
  }
  here.change(BEA, { unconfirmed: false });
  const joined = joinPeople(await there.load(), await here.load());
  expect(joined.contacts.filter((one) => !one.isDeleted)).toMatchObject([{ did: BEA }]);
});

test('ids of deleted posts are synchronised between devices, up to a limit', async () => {
  const names = (from: number, count: number) => Array.from({ length: count }, (_, i) => `mom_${T + from + i}_a`);
  // The number of remembered ids is limited separately for comments and posts. So this deleted comment does not displace the id of a
  // deleted post.
  const word = `mom_${T}_a ${BEA} cmt_1`;
  const [one, other] = [
    [...names(0, 500), `${BEA} mom_1_a`],
    [...names(400, 500), word],
  ].map((deletedMoments) => readPeople({ deletedMoments }));
  const joined = joinPeople(one!, other!);
  expect(joined.deletedMoments).toEqual([word, ...names(300, 600)]);
  expect(areAlike(joined, joinPeople(other!, joined))).toBe(true);
  expect(areAlike(joined, one!)).toBe(false);

  const { port, load } = await openDevice([person(BEA, 'Bea')]);
  await port.restorePeople(joined);
  expect((await load()).deletedMoments).toEqual(joined.deletedMoments);
});
