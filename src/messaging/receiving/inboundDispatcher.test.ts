import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { stubPage } from '../../device/testing/stubPage';
import type { AppState } from '../../foundation/app';
import { didFallbackName } from '../../foundation/displayNames';
import type { ChatMessage } from '../../foundation/records';
import { keepQuiet } from '../../gateway/testing/quiet';
import type { RelayEnvelope } from '../../gateway/wire';
import {
  encodeCallControl,
  encodeDeliveredControl,
  encodeEditControl,
  encodeExpireControl,
  encodeMomentsControl,
  encodeP2pDirectControl,
  encodeProfileControl,
  encodeReactionControl,
  encodeRecallControl,
  encodeReceiptControl,
  encodeSessionNoticeControl,
  encodeTypingControl,
} from '../../protocol/controlMessage';
import { encodeRichMessage, type SendingDetails, withSendingDetails } from '../../protocol/messageEnvelope';
import { markFriendGrace } from '../contacts/friendRequests';
import { shownAt } from '../messageOrder';
import { BEA, CAL, GROUP_DID, ME, message, person, T } from '../testing/fixtures';
import { createInboundHarness, type InboundHarness, keyOf, ownerOf } from '../testing/inboundHarness';

keepQuiet();
let tabs: InboundHarness;

/** Bea is a friend, and Cal a stranger. */
function open(state: Partial<AppState> = {}) {
  tabs = createInboundHarness({ contacts: [person(BEA, 'Bea')], ...state });
  return tabs;
}

beforeEach(() => {
  stubPage();
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'], now: T });
});
afterEach(() => {
  tabs.stop();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const text = (id: number, body: string) => encodeRichMessage({ id, body });
/** The messages of a conversation as the user sees them. The number before each text is the message's id, counted from the time `T`. */
const rows = (messages: readonly ChatMessage[] = []) => messages.map((row) => `${row.id - T} ${row.text}`);

describe('arriving envelopes', () => {
  type Effects = {
    /** The messages that this delivery adds to its sender's conversation. */
    rows?: string[];
    unread?: 1;
    /** The signals, such as receipts, that this device sends back to the envelope's sender. */
    sent?: string[];
    /** The name of the feature that processes this delivery. */
    took?: string;
    told?: string[];
    friendReqs?: object[];
    contacts?: object[];
  };
  const stranger = expect.objectContaining({ did: CAL, unconfirmed: true });
  const friend = expect.objectContaining({ did: BEA, name: 'Bea' });
  const shown = (body: string): Effects => ({ rows: [`5 ${text(T + 5, body)}`], unread: 1 });
  const call = encodeCallControl({ action: 'invite', callId: 'c' });
  const moment = encodeMomentsControl({ action: 'sync_req', since: 0, at: T });
  const link = encodeP2pDirectControl({ action: 'ping', sessionId: 's' });
  const ask = (action: string, sender: string): Partial<RelayEnvelope> => ({
    type: 'FRIEND_REQUEST',
    sender_did: sender,
    recipient_did: ME,
    action,
    nickname: 'Nick',
  });

  const requested = {
    told: ['Nick 想加你为好友'],
    friendReqs: [expect.objectContaining({ did: CAL, name: 'Nick', direction: 'in', status: 'pending' })],
  };
  const cases: [what: string, from: string, content: string | Partial<RelayEnvelope>, effects: Effects][] = [
    ['a friend’s message', BEA, text(T + 5, 'hi'), { ...shown('hi'), sent: [encodeDeliveredControl(T + 5)] }],
    [
      'a stranger’s message',
      CAL,
      text(T + 5, 'hi'),
      { ...shown('hi'), sent: [encodeDeliveredControl(T + 5)], contacts: [friend, stranger] },
    ],
    ['a message that expired on its way', BEA, encodeRichMessage({ id: T, body: 'hi', expireAt: T - 1 }), {}],
    ['a stranger’s profile', CAL, encodeProfileControl('Mum'), {}],
    ['a stranger’s Moments request', CAL, moment, {}],
    ['a friend’s Moments request', BEA, moment, { took: 'moments' }],
    ['a stranger’s offer of a direct connection', CAL, link, {}],
    ['a call', BEA, call, { took: 'call' }],
    ['a notice that only the user’s own app may write', BEA, encodeSessionNoticeControl('manual'), {}],
    ['a receipt for a group that does not exist', BEA, encodeReceiptControl(T, GROUP_DID), {}],
    ['group keys', BEA, JSON.stringify({ kind: 'group_sk_dist' }), { took: 'groupPayload' }],
    [
      'a message to a group',
      BEA,
      { type: 'GROUP_FANOUT', group_id: GROUP_DID, sk: { group_id: GROUP_DID } },
      { took: 'groupFanout' },
    ],
    [
      'a message to a group whose ciphertext names another group',
      BEA,
      { type: 'GROUP_FANOUT', group_id: GROUP_DID, sk: { group_id: BEA } },
      {},
    ],
    ['data that another person sends as if they were a device of the user', BEA, '__hv:self_sync:v1:{}', {}],
    [
      'a message that looks like JSON data',
      BEA,
      text(T + 5, '{"kind":"note"}'),
      { ...shown('{"kind":"note"}'), sent: [encodeDeliveredControl(T + 5)] },
    ],
    ['an unencrypted message', BEA, { type: 'CHAT', text: 'hi' } as never, {}],
    ['a stranger’s friend request', CAL, ask('req', CAL), requested],
    ['an accepted friend request that this device never sent', CAL, ask('accept', CAL), requested],
  ];

  test.each(cases)(
    'an arriving envelope is shown as a message, passed to the part of the app that handles it, or dropped: %s',
    async (_what, from, content, { sent: reports = [], ...effects }) => {
      const { store, services, receive, delivery, settle, sent, relayed, told, confirmed, saveToDisk } = open();
      const took: string[] = [];
      const port = (name: string) => () => void took.push(name);
      Object.assign(services.features, {
        inbound: { groupPayload: port('groupPayload'), groupFanout: port('groupFanout') },
        controls: { moments: port('moments'), call: port('call'), p2p_direct: port('p2p_direct') },
      });

      const arrived = delivery(from, content);
      await receive(arrived);
      await settle();

      const { conversations, unreadByDid, friendReqs, contacts } = store.get();
      expect({
        rows: rows(conversations[from]),
        unread: unreadByDid[from],
        took: took.join(),
        told,
        friendReqs,
        contacts,
      }).toEqual({
        rows: [],
        unread: undefined,
        took: '',
        told: [],
        friendReqs: [],
        contacts: [friend],
        ...effects,
      });
      expect([relayed, sent]).toEqual([[], []]);
      expect(tabs.follower.store.get().conversations).toEqual(conversations);
      expect(confirmed).toEqual([]);
      saveToDisk();
      await settle();
      expect(sent.map(([, signal]) => signal)).toEqual(reports);
      expect(confirmed).toContain(arrived.delivery_id);
    },
  );
});

test('a former friend who writes appears under their name from the directory, and a stranger under a name made from their DID', async () => {
  const { store, services, receive, delivery, settle, follower } = open({ contacts: [] });
  for (const did of [BEA, CAL]) services.quorIdService.registerQuorId(did.slice(-8), did, 'Mum');
  markFriendGrace(BEA, []);
  for (const did of [BEA, CAL]) await receive(delivery(did, text(T, 'hi')));
  await settle();
  const names = [store, follower.store].map((tab) => tab.get().contacts.map(({ name }) => name));
  expect(names).toEqual([
    ['~Mum', didFallbackName(CAL)],
    ['~Mum', didFallbackName(CAL)],
  ]);
});

test('friend requests of strangers open the list of requests at most once a minute, and never over an open conversation', async () => {
  const { store, receive, delivery, told, world } = open();
  const openings: boolean[] = [];
  for (const [waitMs, inThread] of [
    [0, true],
    [0, false],
    [1_000, false],
    [60_000, false],
  ] as const) {
    vi.setSystemTime(Date.now() + waitMs);
    store.set('inThread', inThread);
    const request = { type: 'FRIEND_REQUEST', sender_did: CAL, recipient_did: ME, action: 'req' } as const;
    await receive(delivery(CAL, request));
    openings.push(store.get().openSheets.length > 0);
    store.set('openSheets', []);
  }
  expect([openings, told.length]).toEqual([[false, true, false, true], 4]);
  world.pressToast?.();
  expect(store.get().openSheets).toMatchObject([{ name: 'friendRequests' }]);
});

test('a friend’s message is shown although a Moments signal that they sent before is not stored yet', async () => {
  const { store, services, receive, delivery, settle } = open();
  const takeMoments = vi.fn(() => new Promise<void>(() => {}));
  services.features.controls = { moments: takeMoments };
  const like = { action: 'like', liked: true, postId: 'a', at: T } as const;
  for (let i = 0; i < 3; i++) void receive(delivery(BEA, encodeMomentsControl(like)));
  await receive(delivery(BEA, text(T + 5, 'hi')));
  await settle();
  expect(takeMoments).toHaveBeenCalledTimes(3);
  expect(rows(store.get().conversations[BEA])).toHaveLength(1);
});

test('a new message comes last in its conversation, even if the thousand messages before it have higher ids', async () => {
  const { store, receive, delivery, settle } = open();
  await Promise.all(Array.from({ length: 1_000 }, (_, i) => receive(delivery(BEA, text(T + 240_000 + i, `${i}`)))));
  await settle();
  await receive(delivery(BEA, text(T + 900, 'hi'), T + 1_000));
  await settle();
  expect(store.get().conversations[BEA]).toHaveLength(1_001);
  expect(store.get().conversations[BEA]!.at(-1)?.id).toBe(T + 900);
});

test('edits, unsendings, reactions and receipts change messages in all tabs alike', async () => {
  const own = { isSelf: true, status: 'sent' } as const;
  const { store, receive, delivery, settle, follower } = open({
    conversations: { [BEA]: [message(T - 3, 'mine', own), message(T - 2, 'late', { isSelf: true, status: 'failed' })] },
  });
  const signals = [
    text(T + 1, 'helo'),
    encodeEditControl(T + 1, 'hello', T + 9),
    text(T + 2, 'oops'),
    encodeRecallControl(T + 2),
    encodeReactionControl(T - 3, '👍'),
    encodeReceiptControl(T - 1),
    encodeDeliveredControl(T - 1),
    encodeExpireControl(300),
    encodeProfileControl('Beatrix'),
    encodeTypingControl(true),
  ];
  for (const signal of signals) void receive(delivery(BEA, signal, T + 10));
  await settle();

  expect(store.get().conversations[BEA]).toMatchObject([
    { id: T - 3, status: 'read', reactions: [{ emoji: '👍', dids: [BEA] }] },
    { id: T - 2, status: 'failed' },
    { id: T + 1, text: text(T + 1, 'hello'), isEdited: true, editHistory: [{ text: 'helo' }] },
    { id: T + 2, text: '', recalled: true },
    { id: T + 10, text: encodeExpireControl(300), isSystem: true, isSelf: false },
  ]);
  expect(store.get().contacts).toMatchObject([{ did: BEA, name: 'Beatrix', expireAfterSec: 300 }]);
  for (const key of ['conversations', 'contacts', 'peerTyping', 'unreadByDid'] as const)
    expect(follower.store.get()[key], key).toEqual(store.get()[key]);
});

describe('ids of arriving messages', () => {
  test('messages that waited at the gateway keep the ids that their senders gave them', async () => {
    const { store, receive, delivery, settle } = open();
    const dayAgo = T - 86_400_000;
    for (let i = 0; i < 50; i++) await receive(delivery(BEA, text(dayAgo + i, `${i}`), dayAgo + 1_000));
    await settle();
    expect(store.get().conversations[BEA]?.map(({ id }) => id)).toEqual(
      Array.from({ length: 50 }, (_, i) => dayAgo + i),
    );
  });

  test('a message to which the gateway gives an impossible time is dated by its arrival', async () => {
    const { store, receive, delivery, settle } = open();
    for (const relayedAt of [1e300, -1e300, T + 86_400_000]) await receive(delivery(BEA, `${relayedAt}`, relayedAt));
    await settle();
    expect(store.get().conversations[BEA]?.map(({ id }) => id)).toEqual([T, T + 1, T + 2]);
  });

  test('two people may use the same id for their messages, and a message that arrives twice is shown once', async () => {
    const { store, receive, delivery, settle } = open({
      conversations: { [BEA]: [message(T, 'mine', { isSelf: true })] },
    });
    for (const body of ['hers', 'hers']) await receive(delivery(BEA, text(T, body)));
    await settle();
    expect(store.get().conversations[BEA]).toMatchObject([
      { id: T, text: 'mine' },
      { id: T + 1, claimedId: T, text: text(T, 'hers') },
    ]);
  });

  test('if the writer’s clock is a day off, messages keep their order and can be unsent for as long as usual', async () => {
    const { store, receive, delivery, settle } = open();
    const yesterday = T - 86_400_000;
    await receive(delivery(BEA, text(yesterday, 'first'), T));
    await receive(delivery(BEA, text(yesterday + 60_000, 'second'), T + 60_000));
    await receive(delivery(BEA, encodeRecallControl(yesterday + 60_000), T + 90_000));
    await receive(delivery(BEA, encodeRecallControl(yesterday), T + 130_000));
    await settle();
    expect(store.get().conversations[BEA]).toMatchObject([
      { id: T, claimedId: yesterday, text: text(yesterday, 'first') },
      { id: T + 60_000, claimedId: yesterday + 60_000, recalled: true },
    ]);
  });
});

describe('changing messages that are already in a conversation', () => {
  test('nobody can unsend or edit an old message by first sending a new one with the same id', async () => {
    const old = [T - 86_400_000, T - 86_300_000] as const;
    // Bea gave her second message another id (`claimedId`) than the one under which this device stores it. So she can still send a new
    // message with the stored id.
    const thread = [message(old[0], 'I pay you 1000'), message(old[1], 'tomorrow', { claimedId: old[1] - 5 })];
    const { store, receive, delivery, settle, follower } = open({ conversations: { [BEA]: thread } });
    for (const id of old) {
      await receive(delivery(BEA, text(id, `decoy ${id}`)));
      for (const _twice of [1, 2]) await receive(delivery(BEA, encodeRecallControl(id)));
      await receive(delivery(BEA, encodeEditControl(id, 'I pay you 1', T)));
    }
    await settle();
    for (const one of [store, follower.store]) expect(one.get().conversations[BEA]?.slice(0, 2)).toEqual(thread);
  });

  test('if two messages have the same id, a reaction belongs to the message whose author it names; if it names nobody, to the one that this device stores under that id', async () => {
    const thread = [
      message(T, 'Shall we go?', { senderDid: CAL }),
      message(T + 1, 'Shall we rob a bank?', { claimedId: T }),
    ];
    const { store, receive, delivery, settle } = open({ conversations: { [BEA]: thread } });
    await receive(delivery(BEA, encodeReactionControl(T, '👍', BEA)));
    await receive(delivery(BEA, encodeReactionControl(T, '🙏')));
    await settle();
    expect(store.get().conversations[BEA]?.map(({ reactions }) => reactions?.[0]?.emoji)).toEqual(['🙏', '👍']);
  });

  test('a message that arrives after it was unsent is never shown', async () => {
    const { store, receive, delivery, settle } = open();
    await receive(delivery(BEA, encodeRecallControl(T), T + 30_000));
    await receive(delivery(BEA, text(T, 'lost and found'), T + 20));
    await receive(delivery(BEA, text(T + 40_000, 'hi'), T + 40_000));
    await settle();
    expect(store.get().conversations[BEA]).toMatchObject([{ id: T + 40_000 }]);
  });

  test('an unsending that this device could not decrypt is accepted days later if its sender repeats it within a day after being online again', async () => {
    const conversations = { [BEA]: [T, T + 600_000].map((id) => message(id, 'mine', { takenAt: id })) };
    const DAY = 86_400_000;
    const cases: [isLost: boolean, heardBefore: number | undefined, isUnsent: boolean][] = [
      [true, undefined, true],
      [true, 3_600_000, true],
      [true, DAY + 1, false],
      [false, undefined, false],
    ];
    for (const [isLost, heardBefore, isUnsent] of cases) {
      localStorage.clear();
      const { store, receive, delivery, settle } = open({ conversations });
      const daysLater = T + 3 * DAY;
      vi.setSystemTime(daysLater);
      if (isLost) await receive(delivery(BEA, { fails: 'no session', notify: false, service: true }, T + 90_000));
      if (heardBefore) await receive(delivery(BEA, encodeTypingControl(false), daysLater - heardBefore));
      // The undecryptable signal was sent 90 seconds after the message. This edit and this unsending are dated later, so they cannot be
      // that signal sent again. They come too late and change nothing.
      await receive(delivery(BEA, encodeEditControl(T, 'changed', T + 100_000), daysLater));
      await receive(delivery(BEA, encodeRecallControl(T, T + 100_000), daysLater));
      expect(store.get().conversations[BEA]![0]!.text).toBe('mine');
      for (const id of [T, T + 600_000]) await receive(delivery(BEA, encodeRecallControl(id), daysLater));
      await settle();
      const rows = store.get().conversations[BEA]!.filter(({ isSystem }) => !isSystem);
      expect(rows.map(({ recalled }) => recalled === true)).toEqual([isUnsent, false]);
      tabs.stop();
    }
  });

  test('undecryptable signals do not allow their sender to edit a message weeks later', async () => {
    localStorage.setItem('halvex_pending_device_transfer', '1');
    const { store, receive, delivery, settle } = open();
    await receive(delivery(BEA, text(T, 'I pay you 1000'), T));
    await settle();
    const weeksLater = T + 14 * 86_400_000;
    for (const at of [T + 90_000, T + 7 * 86_400_000, weeksLater - 1]) {
      vi.setSystemTime(at);
      await receive(delivery(BEA, { fails: 'no session', notify: false, service: true }, at));
    }
    await receive(delivery(BEA, encodeEditControl(T, 'I pay you 1', T + 80_000), weeksLater));
    await settle();
    expect(store.get().conversations[BEA]![0]!.text).toBe(text(T, 'I pay you 1000'));
  });

  test('while the gateway doubts its clock, a message can still be edited after days, but not after weeks', async () => {
    const HOUR = 3_600_000;
    for (const [later, body] of [
      [50 * HOUR, 'I pay you 1'],
      [400 * HOUR, 'I pay you 1000'],
    ] as const) {
      const { store, receive, delivery, settle } = open();
      await receive(delivery(BEA, text(T, 'I pay you 1000'), T));
      await settle();
      vi.setSystemTime(T + later);
      const edit = delivery(BEA, encodeEditControl(T, 'I pay you 1', T + 80_000), T + later);
      await receive({ ...edit, is_doubted: true });
      expect(store.get().conversations[BEA]![0]!.text).toBe(text(T, body));
      tabs.stop();
    }
  });

  test('if a message was sent again with its newest text, an earlier edit that arrives late changes nothing', async () => {
    const { store, receive, delivery, settle } = open();
    const passage = { takenAt: T, editedAt: T + 20_000 };
    await receive(delivery(BEA, withSendingDetails(text(T, 'newest'), passage), T + 60_000));
    await receive(delivery(BEA, encodeEditControl(T, 'newer', T + 10_000), T + 10_000));
    await settle();
    const [row] = store.get().conversations[BEA]!;
    expect(row).toMatchObject({ text: text(T, 'newest'), isEdited: true });
  });

  test('a message is shown at the time that its writer names, unless that is in the future or long before the gateway accepted the message', async () => {
    const HOUR = 3_600_000;
    const cases: [why: string, passage: SendingDetails, takenAt: number, place: number][] = [
      ['it left at once', {}, T + 20, T],
      ['it waited for a connection', { place: T + HOUR }, T + HOUR + 5_020, T + HOUR],
      ['the gateway forgot that it had accepted it, and accepted it again', {}, T + 200_000, T],
      ['it was held up by a dead connection for an hour', {}, T + HOUR, T + HOUR - 10_000],
      ['its reader has a new phone', { takenAt: T + 20 }, T + HOUR, T],
      ['its writer claims a time in the future', { place: T + HOUR }, T + 20, T + 20],
    ];
    for (const [why, passage, takenAt, place] of cases) {
      const { store, receive, delivery, settle } = open();
      vi.setSystemTime(takenAt);
      await receive(delivery(BEA, withSendingDetails(text(T, why), passage), takenAt));
      await settle();
      expect(store.get().conversations[BEA]?.map(shownAt), why).toEqual([place]);
      tabs.stop();
    }
  });

  test('after the gateway’s fast clock was set back, a message keeps a time in the past, and none is dated in the future', async () => {
    const { store, world, receive, delivery, settle } = open();
    const DAY = 86_400_000;
    world.behindMs = 3 * DAY;
    await receive(delivery(BEA, text(T - 1_000, 'before'), T - 1_000));
    await receive(delivery(BEA, text(T + DAY, 'ahead'), T + DAY));
    await settle();
    expect(store.get().conversations[BEA]?.map(shownAt)).toEqual([T - 3 * DAY, T - 1_000]);
  });

  test('a message that is sorted above the reader’s own answer is marked as having come later', async () => {
    const answer = message(T, 'Yes', { isSelf: true });
    const { store, receive, delivery, settle, follower } = open({ conversations: { [BEA]: [answer] } });
    await receive(delivery(BEA, text(T - 4_000, 'Do you owe me money?'), T + 900));
    await receive(delivery(BEA, text(T + 61_000, 'Thanks'), T + 61_000));
    await settle();
    for (const one of [store, follower.store])
      expect(one.get().conversations[BEA]?.map(({ id, cameLater }) => [id - T, cameLater])).toEqual([
        [-4_000, true],
        [0, undefined],
        [61_000, undefined],
      ]);
  });
});

test('an envelope from a direct connection cannot block a delivery from the gateway by using its id', async () => {
  const { store, receive, delivery, settle } = open();
  const coming = delivery(BEA, text(T, 'hi'));
  const { envelope, relayed_at } = delivery(CAL, { type: 'CHAT' as never, id: coming.delivery_id });
  await receive({ envelope, relayed_at });
  await receive(coming);
  await settle();
  expect(store.get().conversations[BEA]).toHaveLength(1);
});

describe('confirming deliveries to the gateway', () => {
  test('a delivery and its duplicates are confirmed as soon as the message is stored', async () => {
    const { store, receive, delivery, settle, confirmed, saveToDisk } = open();
    const first = delivery(BEA, text(T, 'hi'));
    const byAnotherWay = { ...first, delivery_id: 'push' };
    await Promise.all([receive(first), receive(first), receive(byAnotherWay)]);
    await settle();
    expect(confirmed).toEqual([]);
    saveToDisk();
    await settle();
    expect(new Set(confirmed)).toEqual(new Set(['d1', 'push', 'e1']));

    confirmed.length = 0;
    await receive(first);
    await settle();
    expect(confirmed).toEqual(['d1', 'e1']);
    expect(store.get().conversations[BEA]).toHaveLength(1);
  });

  test('a delivery is confirmed immediately if the crypto worker has decrypted it before', async () => {
    const { receive, delivery, settle, confirmed, saveToDisk, relayed } = open();
    await receive(delivery(BEA, { fails: 'repeat' }));
    await settle();
    saveToDisk();
    await settle();
    expect(confirmed).toEqual(['d1', 'e1']);
    expect(relayed).toEqual([]);
  });

  test.each([
    ['the crypto worker was busy', { fails: 'crypto worker timeout (DECRYPT)' }],
    ['its handler failed', { text: encodeCallControl({ action: 'invite', callId: 'c' }) }],
  ])('a delivery is retried and not confirmed if %s, and at last the app reconnects', async (_why, content) => {
    const { services, receive, delivery, settle, confirmed, saveToDisk, relayed, world } = open();
    const forceReconnect = vi.spyOn(services.session!.gateway, 'forceReconnect');
    let works = false;
    const decrypt = world.decrypt;
    world.decrypt = (envelope) => decrypt(works ? { ...envelope, fails: undefined, text: text(T, 'hi') } : envelope);
    const call = () => {
      if (!works) throw new Error('not now');
    };
    Object.assign(services.features, { controls: { call } });
    const [first, second] = [delivery(BEA, content), delivery(BEA, content)];
    void receive(first);
    await settle();
    works = true;
    await vi.advanceTimersByTimeAsync(1_500);
    saveToDisk();
    await settle();
    expect(confirmed.splice(0)).toEqual(['d1', 'e1']);

    works = false;
    void receive(second);
    await vi.advanceTimersByTimeAsync(11_000);
    expect(forceReconnect).not.toHaveBeenCalled();
    await vi.advanceTimersByTimeAsync(1_000);
    saveToDisk();
    await settle();
    expect(forceReconnect).toHaveBeenCalledOnce();
    expect([confirmed, relayed]).toEqual([[], []]);

    works = true;
    await receive(second);
    await settle();
    saveToDisk();
    await settle();
    expect(confirmed).toEqual(['d2', 'e2']);
  });
});

test('a delivery that keeps failing while others are stored is retried alone, without a reconnection, until it works', async () => {
  const elapsed = vi.spyOn(performance, 'now').mockImplementation(Date.now);
  onTestFinished(() => elapsed.mockRestore());
  const { services, receive, delivery, settle, confirmed, saveToDisk, store } = open();
  const forceReconnect = vi.spyOn(services.session!.gateway, 'forceReconnect');
  const call = vi.fn((): void => {
    throw new Error('not now');
  });
  Object.assign(services.features, { controls: { call } });
  const bad = delivery(BEA, encodeCallControl({ action: 'invite', callId: 'c' }));
  void receive(bad);
  void receive(delivery(CAL, text(T, 'hi')));
  for (let i = 0; i < 3; i++) {
    await settle();
    saveToDisk();
  }
  expect(confirmed).toEqual(['d2', 'e2']);
  await vi.advanceTimersByTimeAsync(12_000);
  const tries = call.mock.calls.length;
  await vi.advanceTimersByTimeAsync(3_000);
  expect(call).toHaveBeenCalledTimes(tries + 1);
  // The next message of the same sender is shown although the failing delivery still waits for its retry.
  void receive(delivery(BEA, text(T, 'well?')));
  await settle();
  expect(store.get().conversations[BEA]).toHaveLength(1);
  call.mockImplementation(() => {});
  await vi.advanceTimersByTimeAsync(6_000);
  await settle();
  saveToDisk();
  await settle();
  expect(confirmed).toContain('d1');
  expect(forceReconnect).not.toHaveBeenCalled();
});

test('while a message cannot be decrypted because the disk is full, later ones of its sender wait, and no receipt covers it', async () => {
  const { store, receive, delivery, settle, sent, world, saveToDisk } = open();
  const decrypt = world.decrypt;
  let isFull = true;
  world.decrypt = (envelope) =>
    decrypt(envelope.id === 'e2' && isFull ? { ...envelope, fails: 'QuotaExceededError' } : envelope);
  for (const id of [T, T + 1, T + 2]) void receive(delivery(BEA, text(id, `${id - T}`)));
  void receive(delivery(CAL, text(T, 'hi')));
  await settle();
  saveToDisk();
  await settle();
  expect(rows(store.get().conversations[BEA])).toEqual([`0 ${text(T, '0')}`]);
  expect(sent.splice(0)).toEqual([
    [BEA, encodeDeliveredControl(T)],
    [CAL, encodeDeliveredControl(T)],
  ]);
  isFull = false;
  await vi.advanceTimersByTimeAsync(2_000);
  await settle();
  saveToDisk();
  await settle();
  expect(rows(store.get().conversations[BEA])).toHaveLength(3);
  expect(sent).toEqual([[BEA, encodeDeliveredControl(T + 2)]]);
});

test('the messages of one sender take effect in order, even if the first takes longest to decrypt', async () => {
  const { store, receive, delivery, settle, world } = open();
  const decrypt = world.decrypt;
  let finish = () => {};
  world.decrypt = async (envelope) => {
    if (envelope.id === 'e1') await new Promise<void>((resolve) => (finish = resolve));
    return decrypt(envelope);
  };
  void receive(delivery(BEA, text(T, 'oops')));
  void receive(delivery(BEA, encodeRecallControl(T)));
  void receive(delivery(CAL, text(T, 'hi')));
  await settle();
  expect(Object.keys(store.get().conversations)).toEqual([CAL]);
  finish();
  await settle();
  expect(store.get().conversations[BEA]).toMatchObject([{ id: T, recalled: true }]);
});

test('if signals refer to missing messages, the app reads the stored conversation again: each time for a friend, but at most once a second for a stranger', async () => {
  const { receive, delivery, settle, services } = open();
  const read = vi.spyOn(services.stateSaver, 'reread');
  for (const from of [BEA, CAL]) {
    for (let i = 0; i < 20; i++) await receive(delivery(from, encodeRecallControl(T + i)));
    await settle();
  }
  const readOf = (did: string) => read.mock.calls.filter(([threads]) => threads?.includes(did)).length;
  expect([readOf(BEA), readOf(CAL)]).toEqual([20, 1]);
});

test('a blocked person’s messages are decrypted to keep the session working, but leave no trace', async () => {
  const { store, receive, delivery, settle, sent, world } = open({ blockedPeers: [{ did: CAL, name: '' }] });
  const decrypt = vi.spyOn(world, 'decrypt');
  await receive(delivery(CAL, text(T, 'hi')));
  await receive(delivery(CAL, { type: 'FRIEND_REQUEST', recipient_did: ME, action: 'req' }));
  await settle();
  expect(decrypt).toHaveBeenCalledOnce();
  expect(store.get()).toMatchObject({ conversations: {}, friendReqs: [], unreadByDid: {}, contacts: [{ did: BEA }] });
  expect(sent).toEqual([]);
});

test.each([
  ['open', { inThread: true, activeContactDid: BEA }, encodeReceiptControl(T + 2)],
  [
    'open behind the app lock',
    { inThread: true, activeContactDid: BEA, appLocked: true },
    encodeDeliveredControl(T + 2),
  ],
  [
    'open behind another window',
    { inThread: true, activeContactDid: BEA, isShielded: true },
    encodeDeliveredControl(T + 2),
  ],
  ['not open any more', { inThread: false, activeContactDid: BEA }, encodeDeliveredControl(T + 2)],
])('several messages that arrive together get one receipt (their conversation is %s)', async (_how, view, answer) => {
  const { receive, delivery, settle, sent, saveToDisk } = open(view);
  for (const id of [T, T + 2, T + 1]) void receive(delivery(BEA, text(id, `${id}`)));
  await settle();
  saveToDisk();
  await settle();
  expect(sent).toEqual([[BEA, answer]]);
});

test.each([BEA, GROUP_DID])(
  'a message that was read but not stored before the page closed does not count as unread when it arrives again',
  async (did) => {
    const add = async ({ services, settle }: InboundHarness, id: number) => {
      const arrival = { delivery: tabs.delivery(BEA, ''), senderDid: BEA, threadDid: did, relayedAt: T, fromMe: false };
      services.inboundMessages.add(text(id, 'hi'), arrival);
      await settle();
    };
    await add(open({ activeContactDid: did, inThread: true }), T);
    tabs.stop();
    const { store } = open();
    for (const id of [T, T + 1]) await add(tabs, id);
    expect(store.get().conversations[did]).toMatchObject([{ id: T }, { id: T + 1, isUnread: true }]);
    expect(store.get().unreadByDid).toEqual({ [did]: 1 });
  },
);

test('the leading tab sends the receipt for a message that was read in another tab', async () => {
  const { services, receive, delivery, settle, follower, sent, saveToDisk } = open();
  follower.store.set('activeContactDid', BEA);
  follower.store.set('inThread', true);
  await receive(delivery(BEA, text(T, 'hi')));
  await settle();
  saveToDisk();
  // In the app, the leading tab sends this receipt when it sees in local storage that another tab has entered it there. Here, the test
  // calls `send` instead.
  await services.receipts.send();
  expect(sent.at(-1)).toEqual([BEA, encodeReceiptControl(T)]);
  expect(follower.sent).toEqual([]);
});

describe('a message that cannot be decrypted', () => {
  const broken = { fails: 'unreadable' };

  test('an undecryptable message begins a new session, at most once a minute, and the gateway is then told to delete it', async () => {
    const { store, receive, delivery, settle, relayed, confirmed, saveToDisk } = open({
      verifiedPeers: { [BEA]: { digits: '1234567890', verifiedAt: T } },
    });
    await Promise.all([receive(delivery(BEA, broken)), receive(delivery(BEA, broken))]);
    await settle();
    saveToDisk();
    await settle();
    expect(relayed).toMatchObject([{ type: 'SESSION_RESET', recipient_did: BEA, notify: false }]);
    expect(store.get().conversations[BEA]).toMatchObject([
      { text: encodeSessionNoticeControl('auto'), isSystem: true },
    ]);
    // The safety number has not changed, so the user does not have to compare it again.
    expect(store.get().conversations[BEA]?.[0]?.needsSafetyCheck).toBeUndefined();
    expect(store.get().verifiedPeers).toHaveProperty(BEA);
    expect(confirmed).toEqual(expect.arrayContaining(['d1', 'd2']));
    const owes = () => store.get().contacts.find(({ did }) => did === BEA)?.owesTexts;
    expect(owes()).toBe(true);

    await vi.advanceTimersByTimeAsync(60_000);
    await receive(delivery(BEA, broken));
    await settle();
    expect(relayed).toHaveLength(2);
    // The missing message arrives, so the chat no longer says that it waits for one.
    await receive(delivery(BEA, text(T, 'again')));
    await vi.advanceTimersByTimeAsync(5_000);
    expect(owes()).toBeUndefined();
  });

  test('the chat does not say that it waits for a message that has already arrived again', async () => {
    const { store, receive, delivery, settle, relayed, services } = open();
    let stored = () => {};
    const { forgetEnvelopes } = services.messageOutbox;
    services.messageOutbox.forgetEnvelopes = async (did) => {
      await new Promise<void>((resolve) => (stored = resolve));
      await forgetEnvelopes(did);
    };
    await receive(delivery(BEA, broken));
    await settle();
    expect(relayed).toHaveLength(1);
    await receive(delivery(BEA, text(T, 'again')));
    stored();
    await settle();
    await vi.advanceTimersByTimeAsync(5_000);
    expect(store.get().contacts.find(({ did }) => did === BEA)?.owesTexts).toBeUndefined();
  });

  test('a new session warns the user if the safety number differs from the one that they compared', async () => {
    const { store, receive, delivery, settle } = open({ verifiedPeers: { [BEA]: { digits: '1', verifiedAt: T } } });
    await receive(delivery(BEA, broken));
    await settle();
    expect(store.get().conversations[BEA]).toMatchObject([{ needsSafetyCheck: true }]);
    expect(store.get().verifiedPeers).toEqual({});
  });

  test('an undecryptable message stays at the gateway for another device, and begins a new session once the user touches this one', async () => {
    const { services, receive, delivery, settle, relayed, confirmed, saveToDisk } = open();
    const { otherDevice } = services;
    const resets = async () => {
      await settle();
      saveToDisk();
      await settle();
      expect(confirmed).toEqual([]);
      return relayed.splice(0).length;
    };
    otherDevice.touched();
    otherDevice.heard(2);
    await receive(delivery(BEA, broken));
    await settle();
    otherDevice.touched();
    expect(await resets()).toBe(0);

    // The other device disconnects right after the user touched this one, so this device is in use.
    otherDevice.heard(1);
    expect(await resets()).toBe(1);
    await vi.advanceTimersByTimeAsync(60_000);
    otherDevice.heard(1);
    await receive(delivery(BEA, broken, Date.now()));
    expect(await resets()).toBe(0);
    otherDevice.touched();
    expect(await resets()).toBe(1);

    // The gateway reports that the other device has disconnected: `touchedMs` after the user touched this device, and `silentMs` after the
    // gateway last heard from the other one. This device only begins a session if the user touched it after the other device was last
    // heard, or right before the report.
    for (const [touchedMs, silentMs, expected] of [
      [50_000, 60_000, 1],
      [100, 0, 1],
      [50_000, 40_000, 0],
    ] as const) {
      otherDevice.heard(2);
      otherDevice.touched();
      await vi.advanceTimersByTimeAsync(touchedMs);
      otherDevice.heard(1, silentMs);
      await vi.advanceTimersByTimeAsync(60_000);
      await receive(delivery(BEA, broken, Date.now()));
      expect(await resets()).toBe(expected);
    }

    // If one of several other devices disconnects, that does not change whether this device is in use.
    otherDevice.heard(3);
    otherDevice.touched();
    otherDevice.heard(2);
    expect([otherDevice.isInUse(), otherDevice.isOnline()]).toEqual([true, true]);

    // After the next login, the gateway delivers an old message again. Its sender has begun to write to this device since, so no new
    // session is necessary.
    otherDevice.loggedIn({ hasArrived: true });
    await vi.advanceTimersByTimeAsync(60_000);
    await receive(delivery(BEA, broken, T));
    expect(await resets()).toBe(0);
  });

  test('an undecryptable message begins a new session immediately if the user touched the app while it was connecting, because this device is then in use', async () => {
    const { services, receive, delivery, settle, relayed } = open();
    const { otherDevice } = services;
    otherDevice.note();
    otherDevice.touched();
    for (const expected of [1, 0]) {
      otherDevice.loggedIn({ hasArrived: false });
      await receive(delivery(BEA, broken, Date.now()));
      await settle();
      expect(relayed.splice(0)).toHaveLength(expected);
      await vi.advanceTimersByTimeAsync(61_000);
    }
  });

  test('an undecryptable message that arrives just before the connection breaks begins a new session after the next login, even if the clock changes', async () => {
    const { services, receive, delivery, settle, relayed, world } = open();
    const { otherDevice } = services;
    const again = delivery(BEA, broken);
    const comesAgain = async () => {
      otherDevice.loggedIn({ hasArrived: false });
      await receive(again);
      await settle();
      otherDevice.touched();
      await settle();
      return relayed.splice(0).length;
    };
    otherDevice.note();
    world.isOnline = false;
    expect(await comesAgain()).toBe(0);
    world.isOnline = true;
    vi.setSystemTime(T + 20 * 86_400_000);
    expect(await comesAgain()).toBe(1);
    vi.setSystemTime(T + 60_000);
    expect(await comesAgain()).toBe(1);
    expect(await comesAgain()).toBe(0);
  });
});

test('a person who begins a new session is told again that their messages were read', async () => {
  const { services, receive, delivery, settle, sent, saveToDisk } = open();
  await receive(delivery(BEA, 'hi'));
  await settle();
  saveToDisk();
  services.receipts.read(BEA, T);
  await settle();
  expect(sent.splice(0)).toContainEqual([BEA, encodeReceiptControl(T)]);

  await receive(delivery(BEA, { type: 'SESSION_RESET', text: 'DEVICE_TRANSFER' }));
  saveToDisk();
  await settle();
  expect(sent).toEqual([[BEA, encodeReceiptControl(T)]]);
});

test('a friend’s new session is confirmed to the gateway only after the messages that they lack are queued, and is mentioned once in the chat', async () => {
  const { store, services, receive, delivery, settle, confirmed, saveToDisk } = open();
  let hasRoom = false;
  services.messageOutbox.sendAgain = async () => {
    if (!hasRoom) throw new Error('The disk is full');
  };
  const resets = Array.from({ length: 20 }, () => delivery(BEA, { type: 'SESSION_RESET', text: '' }));
  const taken = resets.map(receive);
  await settle();
  saveToDisk();
  expect(confirmed).toEqual([]);
  hasRoom = true;
  await vi.advanceTimersByTimeAsync(1_000);
  await Promise.all(taken);
  await settle();
  saveToDisk();
  await settle();
  expect(confirmed).toEqual(expect.arrayContaining(resets.map(({ delivery_id }) => delivery_id)));
  expect(store.get().conversations[BEA]?.filter(({ isSystem }) => isSystem)).toHaveLength(1);
});

describe('friend requests', () => {
  const [key, did] = [keyOf('c'), ownerOf('c')];
  const request = (action: string, more = {}): Partial<RelayEnvelope> => ({
    type: 'FRIEND_REQUEST',
    recipient_did: ME,
    action,
    nickname: 'Cal',
    avatar: '🐻',
    quor_id: 'cal_1',
    ...more,
  });
  const asked = { did, name: 'Cal', avatarEmoji: '🙂', direction: 'out', status: 'pending', ts: T } as const;

  test('a device that is not in use leaves friend requests at the gateway for the user’s other device, and sends nobody its keys', async () => {
    const { services, receive, delivery, settle, confirmed, saveToDisk, relayed, told } = open({
      contacts: [person(BEA, 'Bea')],
    });
    const { otherDevice } = services;
    otherDevice.note();
    const asks = delivery(did, request('accept'));
    for (let login = 0; login < 2; login++) {
      otherDevice.loggedIn({ hasArrived: false });
      await receive(asks);
      await receive(delivery(BEA, request('req')));
      await settle();
      saveToDisk();
      await settle();
    }
    expect([told.length, confirmed]).toEqual([1, []]);
    expect(relayed[0]).toMatchObject({ action: 'accept', recipient_did: BEA });
    expect(relayed[0]).not.toHaveProperty('bundle.identity_key');
    otherDevice.touched();
    await settle();
    saveToDisk();
    await settle();
    expect(confirmed).toContain(asks.delivery_id);
  });

  test('a person who accepts the user’s friend request becomes a contact under the name to which the request was sent, and their keys are stored', async () => {
    const { store, bundles, receive, delivery, told, settle, sent } = open({ contacts: [], friendReqs: [asked] });
    await receive(delivery(did, request('accept', { bundle: key, nickname: 'Mum' })));
    expect(store.get()).toMatchObject({ contacts: [{ did, name: 'Cal', avatarEmoji: '🐻' }], friendReqs: [] });
    expect(told).toEqual(['Cal 接受了你的好友申请']);
    expect(bundles.get(did)).toEqual(key);
    // After a friendship has begun, both people send their names once more, in an encrypted signal, because the gateway could have
    // changed those in the friend request.
    await settle();
    expect(sent).toEqual([[did, expect.stringContaining('profile')]]);
  });

  test.each(['req', 'accept', 'decline'])(
    'a friend request with the action "%s" does not change the name or photo of a friend',
    async (action) => {
      const friends = [person(did, 'Cal', { avatarEmoji: '🐻' }), person(BEA, 'Bea')];
      const { store, services, receive, delivery } = open({ contacts: friends });
      services.quorIdService.registerQuorId('bea_1', BEA, 'Bea');
      await receive(delivery(did, request(action, { nickname: 'Bea', avatar: '🐝', quor_id: 'bea_1' })));
      expect(store.get().contacts).toEqual(friends);
      expect(services.quorIdService.lookupProfile('bea_1')).toMatchObject({ did: BEA, nickname: 'Bea' });
      // The friend's name only changes by a profile that the friend sends in an encrypted signal.
      await receive(delivery(did, encodeProfileControl('Calvin')));
      expect(store.get().contacts).toMatchObject([{ did, name: 'Calvin' }, { did: BEA }]);
    },
  );

  test.each([
    ['a contact', { contacts: [person(did, 'Cal')] }],
    ['a person to whom the user has sent one, too', { contacts: [], friendReqs: [asked] }],
  ])('a friend request by %s is accepted without asking the user', async (_who, state) => {
    const { store, receive, delivery, relayed, told } = open(state);
    await receive(delivery(did, request('req')));
    expect(relayed).toMatchObject([{ action: 'accept', recipient_did: did, notify: false, bundle: keyOf('a') }]);
    expect(store.get()).toMatchObject({ contacts: [{ did, name: 'Cal' }], friendReqs: [] });
    expect(told).toEqual([]);
  });

  test('a person who has written to the user before does not become a friend until the user accepts their friend request', async () => {
    const { store, services, bundles, receive, delivery, relayed } = open({
      contacts: [person(did, 'User', { unconfirmed: true })],
    });
    await receive(delivery(did, request('accept')));
    await receive(delivery(did, request('req', { bundle: keyOf('d') })));
    await receive(delivery(did, request('req', { nickname: 'Cal II' })));
    expect(relayed).toEqual([]);
    expect(store.get()).toMatchObject({ contacts: [{ unconfirmed: true }], friendReqs: [{ did, name: 'Cal II' }] });
    expect(bundles.has(did)).toBe(false);
    expect(services.quorIdService.lookupDidByQuorId('cal_1')).toBeNull();
  });

  test.each([
    ['the friend has sent their profile since, which confirms it', encodeProfileControl('Cal'), undefined],
    ['the friend has only sent a receipt since, as strangers do', encodeDeliveredControl(T), true],
  ])(
    "if a friend request is withdrawn after the user has accepted it, the friendship ends, unless the friend's app already knows of it: %s",
    async (_what, signal, unconfirmed) => {
      const { store, receive, delivery, settle } = open({
        contacts: [person(did, 'Cal')],
        conversations: { [did]: [message(T, 'hi', { isSelf: true, status: 'sent' })] },
      });
      markFriendGrace(did, []);
      await receive(delivery(did, signal));
      await settle();
      await receive(delivery(did, request('decline')));
      expect(store.get().contacts.map((contact) => contact.unconfirmed)).toEqual([unconfirmed]);
    },
  );

  test('if a person declines the user’s friend request, the request disappears, and the contacts stay as they are', async () => {
    const { store, receive, delivery } = open({ friendReqs: [asked, { ...asked, did: BEA }] });
    await receive(delivery(did, request('decline')));
    expect(store.get()).toMatchObject({ contacts: [{ did: BEA }], friendReqs: [{ did: BEA }] });
  });
});
