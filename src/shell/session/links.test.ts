/*
 * Checks the path from a link or a tapped notification to an open chat. A string is first parsed
 * into an `OpeningLink`, and following that link then either acts at once, asks the user, or does
 * nothing. The two halves are tested apart, with `chat` and `befriend` as the values they share.
 * The browser's address is replaced by a plain object, so a test can see whether the link was
 * removed from it. The last tests cover links that arrive by notification on a phone, and pushed
 * envelopes.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { createFakeNativeBridge } from '../../device/testing/fakeNativeBridge';
import type { AppState } from '../../foundation/app';
import { buildGroupInviteUrl, buildInviteUrl } from '../../foundation/contactInput';
import { BEA, CAL, GROUP_DID, ME, person } from '../../messaging/testing/fixtures';
import { listenForDeepLinks } from '../effects/listenForDeepLinks';
import { deliveryOf } from '../effects/listenToServiceWorker';
import { shellStore } from '../testing/shellStore';
import { followOpeningLink, type OpeningLink, withoutOpeningLink } from './openingLink';
import { parseDeepLink } from './parseDeepLink';

const web = 'https://halvex.example';
const chat = { kind: 'chat', did: BEA } as const;
const befriend = { kind: 'befriend', did: BEA } as const;
const code = 'b'.repeat(32);
const toGroup = buildGroupInviteUrl(web, { groupId: GROUP_DID, name: 'Lab 组', owner: BEA, token: 'c0ffee' });

// An invalid message id costs only the jump to the message: with `msgId=soon` the chat still
// opens. An invalid target makes the whole link null, such as a group DID that is too short, an
// unknown kind like `wallet`, or an empty code. `%E0%A4%A` is broken percent-encoding, on which
// `decodeURIComponent` throws, so the parser must answer null there instead of failing.
test.each<[string, OpeningLink | null]>([
  [`halvex://chat/${encodeURIComponent(BEA)}?msgId=5`, { ...chat, focusMsgId: 5 }],
  [`halvex://thread?targetDid=${BEA}&msgId=soon`, chat],
  [`halvex://group/${GROUP_DID}`, { kind: 'group', invitation: GROUP_DID }],
  [`halvex://invite/${code}`, befriend],
  ['halvex://chat/did:quor:group:1', null],
  ['halvex://wallet/1', null],
  [`${web}/chat/${encodeURIComponent(BEA)}`, chat],
  [`${web}/?source=pwa&chatWith=${BEA}&focusMsgId=7`, { ...chat, focusMsgId: 7 }],
  [`${web}/?chatWith=${GROUP_DID}&msgId=7`, { kind: 'chat', did: GROUP_DID, focusMsgId: 7 }],
  [`${web}/?source=pwa&chatWith=${GROUP_DID}`, { kind: 'chat', did: GROUP_DID }],
  [toGroup, { kind: 'group', invitation: toGroup }],
  [`${web}/?did=${BEA}`, chat],
  [buildInviteUrl(web, BEA, 'Bea', 'bea'), befriend],
  [`${web}/?code=`, null],
  [`${web}/chat/%E0%A4%A`, null],
  ['javascript:alert(1)', null],
  ['', null],
])('the link "%s" opens the right chat or invitation, or nothing if it is invalid', (link, expected) => {
  // `toEqual` treats a property that is undefined like one that is absent, so a result with
  // `focusMsgId: undefined` still equals `chat`.
  expect(parseDeepLink(link)).toEqual(expected);
});

test('after a link was followed, it is removed from the address, and the other parts of the address stay', () => {
  // The result is a path without the origin, in the form that `replaceState` gets in the tests
  // below. All parameters of the invitation go, while `tab=2` and `#top` stay.
  expect(withoutOpeningLink(`${buildInviteUrl(web, BEA, 'Bea', 'bea')}&tab=2#top`)).toBe('/?tab=2#top');
  expect(withoutOpeningLink(toGroup)).toBe('/');
});

/**
 * Follows a link. Returns what the app did without asking (`did`), what it asks the user (`asked`), and whether it removed the link from
 * the address (`isSettled`).
 */
function follow(link: OpeningLink, state: Partial<AppState> = {}) {
  // Both parameters belong to opening links, so once the link is settled no question mark may be
  // left. The address need not match the link passed in, because only the removal is checked.
  const address = { href: `${web}/?chatWith=${CAL}&code=1` };
  vi.stubGlobal('location', address);
  vi.stubGlobal('history', {
    // Puts the origin back in front of the path, so `address.href` stays a full URL that can be
    // parsed again.
    replaceState: (_state: unknown, _title: string, path: string) => (address.href = web + path),
  });
  onTestFinished(() => void vi.unstubAllGlobals());
  const store = shellStore(state);
  const did: unknown[] = [];
  // Records only the first argument of each call. Further options, such as those passed to
  // `openThread`, are not compared here.
  const note = (what: string) => (about: string) => void did.push([what, about]);
  const services = {
    threads: { openThread: note('open') },
    friendActions: { sendFriendRequest: note('ask') },
    groupActions: { joinGroupFromUrlOrInput: note('join') },
  };
  followOpeningLink({ store, services } as never, link);
  // Questions to the user show up as open sheets in the store, not as calls of a service.
  const asked = store.get().openSheets.map(({ name, about }) => [name, about]);
  return { did, asked, isSettled: !address.href.includes('?') };
}

const friend = person(BEA, 'Bea');
const group = (standing?: 'asked') => ({ id: GROUP_DID, name: 'Lab', members: [], bannedDids: [], standing }) as never;
/**
 * While the user is being asked, nothing is done and the link stays in the address, so `isSettled`
 * is false.
 */
const asksFor = (about: object) => ({ did: [], asked: [['invitation', about]], isSettled: false });
// Being listed is not enough to skip the question: an unconfirmed contact and a group with the
// standing `asked` are treated like strangers. For groups, the question names the owner from the
// invitation, here BEA, along with the link itself.
test.each<[string, OpeningLink, Partial<AppState>, object]>([
  ['a stranger', befriend, {}, asksFor({ did: BEA })],
  ['a stranger who has written', befriend, { contacts: [{ ...friend, unconfirmed: true }] }, asksFor({ did: BEA })],
  ['a friend', befriend, { contacts: [friend] }, { did: [['open', BEA]], asked: [], isSettled: true }],
  ['the user themselves', { kind: 'befriend', did: ME }, {}, { did: [], asked: [], isSettled: true }],
  ['a group', { kind: 'group', invitation: toGroup }, {}, asksFor({ did: BEA, toGroup })],
  [
    'a group that has not accepted the user yet',
    { kind: 'group', invitation: toGroup },
    { groups: [group('asked')] },
    asksFor({ did: BEA, toGroup }),
  ],
  [
    'a group that the user is in',
    { kind: 'group', invitation: toGroup },
    { groups: [group()] },
    { did: [['join', toGroup]], asked: [], isSettled: true },
  ],
])(
  'a link to a person or group adds no friend and joins no group without asking the user: %s',
  (_whom, link, state, expected) => {
    expect(follow(link, state)).toEqual(expected);
  },
);

test('tapping a notification about a new group opens the group as soon as its invitation has been read', () => {
  vi.stubGlobal('location', { href: `${web}/` });
  vi.stubGlobal('history', { replaceState() {} });
  const store = shellStore();
  const openThread = vi.fn();
  followOpeningLink({ store, services: { threads: { openThread } } } as never, { kind: 'chat', did: GROUP_DID });
  // Another contact arriving must not open anything, because the group itself is still unknown.
  store.set('contacts', [person(BEA, 'Bea')]);
  expect(openThread).not.toHaveBeenCalled();
  store.set('contacts', (all) => [...all, person(GROUP_DID, 'Lab', { isGroup: true })]);
  // Changes the list once more with the same people. The wait must have ended with the first
  // match, otherwise the group would open a second time.
  store.set('contacts', (all) => [...all]);
  expect(openThread.mock.calls).toEqual([[GROUP_DID, { fromDeepLink: true }]]);
  vi.unstubAllGlobals();
});

test('tapping a notification on a phone opens its chat, as a link does', () => {
  const store = shellStore();
  const phone = createFakeNativeBridge();
  const stop = listenForDeepLinks({ store } as never, phone);
  phone.emit('LocalNotifications.localNotificationActionPerformed', { notification: { extra: { threadId: BEA } } });
  expect(store.get().openingLink).toEqual(chat);
  phone.emit('App.appUrlOpen', { url: `halvex://invite/${code}` });
  // A notification without a `threadId` must leave the earlier link in place, so the store still
  // holds `befriend` from the line before.
  phone.emit('LocalNotifications.localNotificationActionPerformed', { notification: {} });
  expect(store.get().openingLink).toEqual(befriend);
  stop();
});

test('a pushed envelope is ignored if it is for another account that used this browser before', () => {
  const envelope = { type: 'MESSAGE', sender_did: BEA, recipient_did: ME };
  // The envelope's own `relayed_at` of 5 is kept, not the 9 that is passed in.
  expect(deliveryOf({ envelope, relayed_at: 5 }, ME, 9)).toEqual({ envelope, relayed_at: 5 });
  expect(deliveryOf({ envelope: { ...envelope, recipient_did: CAL } }, ME, 9)).toBeNull();
  expect(deliveryOf({ w: 'only a wake' }, ME, 9)).toBeNull();
});
