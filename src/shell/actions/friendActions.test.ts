/*
 * Runs the friend request actions against a store from `shellStore` and a fake gateway, directory
 * and dialog, then compares the envelopes, toasts and opened chats that the fakes recorded, and
 * what the store holds. Whether the gateway is ready is a variable inside `start`, so a test can
 * stay offline, connect during a call or log in between two calls. Several tests change the store
 * while an action is still running, and so depend on how far that action gets before its first
 * `await`.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { stubPage } from '../../device/testing/stubPage';
import type { AppState } from '../../foundation/app';
import type { FriendRequest } from '../../foundation/records';
import { setLocale, translate } from '../../foundation/translate';
import { saveBlocklist } from '../../messaging/contacts/blocklist';
import { type FriendRequestEnvelope, saveFriendRequests } from '../../messaging/contacts/friendRequests';
import { BEA, CAL, GROUP_DID, ME, person } from '../../messaging/testing/fixtures';
import { shellStore } from '../testing/shellStore';
import { createFriendActions, type FriendActions } from './friendActions';

const DEE = `did:quor:${'d'.repeat(32)}`;

beforeEach(() => {
  setLocale('en');
  stubPage('https://gateway.test');
});
afterEach(() => void vi.unstubAllGlobals());

const request = (did: string, direction: 'in' | 'out', more: Partial<FriendRequest> = {}): FriendRequest => ({
  did,
  name: 'Bea',
  avatarEmoji: '🐝',
  direction,
  status: 'pending',
  ts: 1,
  ...more,
});

/**
 * Builds the actions with fakes around them. `isReady` is the gateway's state at the beginning,
 * `connects` decides whether waiting for the login succeeds, and `agrees` answers the question
 * whether to unblock somebody. `saveOrFail` succeeds unless a test passes one that throws.
 */
function start(
  state: Partial<AppState> = {},
  { isReady = true, agrees = true, connects = false, saveOrFail = async () => {} } = {},
) {
  const store = shellStore(state);
  const sent: FriendRequestEnvelope[] = [];
  const toasts: string[] = [];
  const opened: string[] = [];
  const gateway = {
    isReady: () => isReady,
    waitForAuth: async () => {
      // `relay` waits here only if the gateway is not ready and `gatewayStatus` is 'wait'. The
      // flag then stays true, so `report` sees a connected gateway too.
      isReady ||= connects;
      return isReady;
    },
    requestOnlinePeers: () => {},
    sendEnvelope: (envelope: FriendRequestEnvelope) => void sent.push(envelope),
    sendEnvelopeAndWait: async (envelope: FriendRequestEnvelope) => {
      sent.push(envelope);
      return true;
    },
  };
  const services = {
    session: { gateway, crypto: { publicBundle: async () => ({ bundle: { identity_key: 'key' } }) } },
    quorIdService: {
      // Only 'cal' leads to a person. The answer for other handles gives no `reason`, so the user
      // reads `addFriend.notFound` and not `addFriend.unanswered`.
      findUserRemote: async (handle: string) => ({ did: handle === 'cal' ? CAL : '', nickname: 'Cal' }),
      lookupQuorIdByDid: () => null,
    },
    overlays: { confirm: async () => agrees },
    toast: (text: string) => void toasts.push(text),
    threads: { openThread: (did: string) => void opened.push(did) },
    stateSaver: { saveOrFail },
  };
  const actions = createFriendActions({ store, services } as never);
  const goOnline = () => {
    isReady = true;
  };
  return { store, actions, sent, toasts, opened, goOnline };
}

const sentTo = (sent: FriendRequestEnvelope[]) => sent.map(({ action, recipient_did }) => [action, recipient_did]);

test('a friend request by handle is sent once, and kept until it is answered', async () => {
  const { store, actions, sent, toasts } = start();
  await actions.sendFriendRequest('@cal');
  expect(sent).toMatchObject([{ action: 'req', sender_did: ME, recipient_did: CAL, quor_id: 'me' }]);
  // `keep` stores the request with `unsent: true` before anything is sent, and `send` clears the
  // flag once the gateway has confirmed, so this also checks the last step.
  expect(store.get().friendReqs).toMatchObject([{ did: CAL, name: 'Cal', direction: 'out', unsent: undefined }]);
  expect(store.get().openSheets).toMatchObject([{ name: 'friendRequests' }]);
  expect(toasts).toEqual([translate('toast.friendSent')]);
});

test('adding a person from a chat sends a request and opens their chat, but they are no friend before they accept', async () => {
  const { store, actions, sent, opened } = start();
  await actions.sendFriendRequest(CAL, 'Cal', 'chat');
  expect([sentTo(sent), opened, store.get().openSheets]).toEqual([[['req', CAL]], [CAL], []]);
  expect(store.get().contacts).toMatchObject([{ did: CAL, name: 'Cal', unconfirmed: true }]);
});

test.each([
  ['their own DID', ME, 'addFriend.self'],
  ['the DID of a group', GROUP_DID, 'addFriend.notFound'],
  ['half a DID', BEA.slice(0, 20), 'addFriend.notFound'],
  ['an unknown handle', '@nobody', 'addFriend.notFound'],
  ['only a punctuation mark', '!', 'addFriend.notFound'],
] as const)(
  'no friend request is sent if the user enters neither the handle nor the DID of another person: %s',
  async (_who, input, toast) => {
    const { store, actions, sent, toasts } = start();
    await actions.sendFriendRequest(input);
    expect([sent, store.get().friendReqs, toasts]).toEqual([[], [], [translate(toast)]]);
  },
);

test('adding a person who is a friend already opens their chat, and adding a stranger who has written sends a friend request', async () => {
  const friend = start({ contacts: [person(BEA, 'Bea')] });
  await friend.actions.sendFriendRequest(BEA);
  expect([friend.opened, friend.sent]).toEqual([[BEA], []]);

  const stranger = start({ contacts: [person(BEA, 'Bea', { unconfirmed: true })] });
  await stranger.actions.sendFriendRequest(BEA);
  expect(sentTo(stranger.sent)).toEqual([['req', BEA]]);
});

test('a blocked person gets a friend request only if the user agrees to unblock them', async () => {
  for (const agrees of [false, true]) {
    const { store, actions, sent } = start({ blockedPeers: [{ did: BEA, name: 'Bea' }] }, { agrees });
    await actions.sendFriendRequest(BEA);
    // Refusing ends the call before the blocklist changes, which gives [0, 1]. Agreeing unblocks
    // first and then sends, which gives [1, 0].
    expect([sent.length, store.get().blockedPeers.length]).toEqual(agrees ? [1, 0] : [0, 1]);
  }
});

test('adding a person who has already sent a friend request accepts that request', async () => {
  // The person is either no contact yet or an unconfirmed one under a fallback name. Both must end
  // as the same friend, with the name and emoji from the request.
  for (const contacts of [[], [person(BEA, 'User bbbbbb', { unconfirmed: true })]]) {
    const { store, actions, sent, opened } = start({ contacts, friendReqs: [request(BEA, 'in')] });
    await actions.sendFriendRequest(BEA);
    expect([sentTo(sent), opened, store.get().friendReqs]).toEqual([[['accept', BEA]], [BEA], []]);
    expect(store.get().contacts).toMatchObject([{ did: BEA, name: 'Bea', avatarEmoji: '🐝', unconfirmed: undefined }]);
  }
});

test('friend requests and acceptances made offline are sent once after the next login', async () => {
  const { store, actions, sent, toasts, goOnline } = start({ friendReqs: [request(BEA, 'in')] }, { isReady: false });
  await actions.acceptFriend(BEA);
  await actions.sendFriendRequest(CAL, 'Cal');
  expect(toasts).toEqual([translate('toast.friendQueued'), translate('toast.friendQueued')]);
  expect(store.get().friendReqs.map(({ did, unsent }) => [did, unsent])).toEqual([
    [BEA, true],
    [CAL, true],
  ]);

  goOnline();
  // Both parallel calls find the same two waiting requests, but `sendOnce` hands the second call
  // the promises that the first one put in `underway`. By the third call nothing is marked unsent:
  // the accepted request has been removed, and the one to CAL has lost its flag.
  await Promise.all([actions.sendWaitingRequests(), actions.sendWaitingRequests()]);
  await actions.sendWaitingRequests();
  expect(sentTo(sent)).toEqual([
    ['accept', BEA],
    ['req', CAL],
  ]);
  expect(store.get().friendReqs.map(({ did, unsent }) => [did, unsent])).toEqual([[CAL, undefined]]);
});

test('a friend request made while the page is connecting is sent as soon as it is connected', async () => {
  const { actions, sent, toasts } = start({}, { isReady: false, connects: true });
  await actions.sendFriendRequest(BEA);
  expect([sentTo(sent), toasts]).toEqual([[['req', BEA]], [translate('toast.friendSent')]]);
});

test('if a friend request is accepted before the gateway confirms it, no toast says that it was sent', async () => {
  const { store, actions, toasts } = start();
  const asking = actions.sendFriendRequest(BEA);
  // A DID needs no directory lookup, so the request is already stored and on its way when the call
  // returns its promise. Emptying the list now acts like an answer that overtakes the gateway's
  // confirmation: `requestTo` finds nothing, and `report` is skipped.
  store.set('friendReqs', []);
  await asking;
  expect(toasts).toEqual([]);
});

test('declining a friend request reveals neither handle nor keys, and a request that the user withdraws while it is being sent does not come back', async () => {
  const { store, actions, sent } = start({ friendReqs: [request(BEA, 'in'), request(CAL, 'out', { unsent: true })] });
  actions.declineFriend(BEA);
  // No `await` is needed before this check. A decline skips the fetching of the user's keys, so
  // with a ready gateway the envelope is handed over before `declineFriend` returns.
  expect(sent).toMatchObject([{ action: 'decline', bundle: undefined, quor_id: undefined }]);

  const sending = actions.sendWaitingRequests();
  // The request to CAL is still waiting for the user's key bundle at this point. When `send`
  // resumes, it must not put the removed entry back.
  actions.declineFriend(CAL);
  await sending;
  expect(store.get().friendReqs).toEqual([]);
});

test('if the user declines or withdraws a friend request offline, the other person is told after the next login, unless the user has accepted that request since', async () => {
  const requests = [request(BEA, 'in'), request(CAL, 'out')];
  const { actions } = start({ friendReqs: requests }, { isReady: false });
  for (const { did } of requests) actions.declineFriend(did);
  // Accepting clears the note that BEA was declined, which `keep` does even while offline. The new
  // store below holds no requests, so the decline to CAL can only come from the notes kept outside
  // the store.
  void actions.acceptFriend(BEA);
  // The page is reloaded before the answers to these friend requests could be sent.
  const later = start();
  await later.actions.sendWaitingRequests();
  await later.actions.sendWaitingRequests();
  expect(sentTo(later.sent)).toEqual([['decline', CAL]]);
});

/**
 * Throws what browsers throw when `localStorage` is full. It replaces `setItem` in one test and
 * `saveOrFail` in another, and both must lead to the same toast.
 */
const refuse = () => {
  throw new DOMException('', 'QuotaExceededError');
};

test.each([
  ['sending a friend request', (actions) => actions.sendFriendRequest(CAL, 'Cal')],
  ['unblocking a person', (actions) => actions.sendFriendRequest(DEE, 'Dee')],
  ['declining a friend request', async (actions) => actions.declineFriend(BEA)],
  ['accepting a friend request', (actions) => actions.acceptFriend(BEA)],
] as const satisfies [string, (actions: FriendActions) => Promise<void>][])(
  'if the storage is full, %s changes nothing, and the user is told why',
  async (_, act) => {
    const state = { friendReqs: [request(BEA, 'in')], blockedPeers: [{ did: DEE, name: 'Dee' }] };
    const { store, actions, sent, toasts } = start(state);
    saveFriendRequests(state.friendReqs);
    saveBlocklist(state.blockedPeers);
    vi.spyOn(localStorage, 'setItem').mockImplementation(refuse);
    await act(actions);
    expect([sent, toasts]).toEqual([[], [translate('common.storageFull')]]);
    // Compares only the two lists in `state`. Accepting also leaves BEA in the contacts, but
    // marked as unconfirmed, so she does not count as a friend.
    expect(store.get()).toMatchObject(state);
  },
);

test('a person learns that their request was accepted only after this device has stored the new friend', async () => {
  const { store, actions, sent, toasts } = start(
    { friendReqs: [request(BEA, 'in')] },
    { saveOrFail: async () => refuse() },
  );
  // The failed save leads to `sayWhy`, which shows the toast and returns nothing. `keep` and
  // `sendOnce` are therefore never reached, and the contact is set back to unconfirmed.
  await actions.acceptFriend(BEA);
  expect([sent, toasts]).toEqual([[], [translate('common.storageFull')]]);
  // The friend request is still there, so the user can accept it once the storage has space again.
  expect(store.get()).toMatchObject({ friendReqs: [request(BEA, 'in')], contacts: [{ unconfirmed: true }] });
});
