/*
 * Tests what the user can do to messages: unsend, edit, react, forward, reply, pin, delete and
 * jump to them. The actions run on a real messaging store, while sending, the outbox, storage and
 * the clock are replaced by fakes. A test builds a harness, sets the answers of the fakes through
 * its `world`, calls an action, and then looks at the store, the signals passed to `control` and
 * the toasts.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { AppState } from '../../foundation/app';
import type { ChatMessage, Contact } from '../../foundation/records';
import type { TextKey } from '../../foundation/texts/catalogs';
import { setLocale, translate } from '../../foundation/translate';
import { canRecall } from '../../messaging/messageRules';
import { selectWaitingCount } from '../../messaging/selectWaitingCount';
import type { SendResult } from '../../messaging/sending/entrySender';
import type { Draft, SendOutcome } from '../../messaging/sending/messageSender';
import { emptyComposer } from '../../messaging/state';
import { BEA, CAL, GROUP_DID, ME, message, messagingStore, person, T } from '../../messaging/testing/fixtures';
import { messageContent } from '../../protocol/messageContent';
import { encodeRichMessage } from '../../protocol/messageEnvelope';
import { createMessageActions } from './messageActions';

// Some tests compare with literal English text, such as 'Messages forwarded', so the language must
// be fixed.
beforeEach(() => setLocale('en'));

const mine = { isSelf: true, status: 'sent' } as const;
/**
 * A message that the user sent at time T, with T as its id as well. `more` is spread last, so it
 * can override even `isSelf` and `status`.
 */
const own = (text = 'helo', more: Partial<ChatMessage> = {}) =>
  message(T, encodeRichMessage({ body: text, id: T }), { ...mine, ...more });

/**
 * Puts the same messages into the chat with Bea and into the group, so one harness can compare the
 * two. Entries in `state` replace whole keys: a test that passes `contacts` loses Cal and the
 * group.
 */
function harness(messages: ChatMessage[], state: Partial<AppState> = {}) {
  const store = messagingStore({
    contacts: [
      person(BEA, 'Bea', { remark: 'the miser' }),
      person(CAL, 'Cal'),
      person(GROUP_DID, 'Hikers', { isGroup: true, memberDids: [ME, BEA] }),
    ],
    conversations: { [BEA]: messages, [GROUP_DID]: messages },
    activeContactDid: BEA,
    inThread: true,
    composer: { ...emptyComposer, did: BEA },
    ...state,
  });
  // The fakes read this object when they are called, so a test can still change the clock or an
  // answer after the actions were created.
  const world = {
    time: T + 1_000,
    isReady: true,
    isParked: false,
    delivery: { outcome: 'sent' } as SendResult,
    sent: 'sent' as SendOutcome,
  };
  const control = vi.fn(async (_did: string, _text: string) => world.delivery);
  const send = vi.fn(async (_did: string, _draft: Draft) => world.sent);
  const toast = vi.fn();
  const takeBack = vi.fn(async () => {});
  // Resolves to true if the message was still in the outbox and so never left the device. Only
  // then does it call `show`, and no signal is needed. After false, the caller has to tell the
  // other person itself.
  const unsend = vi.fn(async (_id: number, _signal: string, show: () => void) => {
    if (world.isParked) show();
    return world.isParked;
  });
  const rewrite = vi.fn(async () => world.isParked);
  // Switches the chat and empties the composer, so any text that a test finds there afterwards was
  // put there by the action.
  const openThread = vi.fn((did: string) => {
    store.set('activeContactDid', did);
    store.set('composer', { ...emptyComposer, did });
  });
  const actions = createMessageActions({
    store,
    now: () => world.time,
    // Runs the callback at once, so tests need not wait for a frame to be drawn.
    nextFrame: (then) => then(),
    services: {
      session: { gateway: { isReady: () => world.isReady } },
      messageSender: { send } as never,
      messageOutbox: { takeBack, unsend, rewrite } as never,
      sendControl: control,
      stateSaver: {
        save: async () => {},
        reread: async () => {},
        storeFirst: (write: () => Promise<unknown>) => write(),
        // Has no `await`, so the rows are gone from the store as soon as this is called. The test
        // of deletion relies on that, because it checks the store without waiting.
        deleteMessages: async (did: string, gone: number[]) =>
          store.set('conversations', (all) => ({ ...all, [did]: all[did]!.filter(({ id }) => !gone.includes(id)) })),
      } as never,
      threads: { openThread },
      toast,
      peerSignals: {} as never,
    },
  });
  // Reads the store anew on each call, so it shows the message as it is after the action.
  const row = (did = BEA) => store.get().conversations[did]![0]!;
  return { ...actions, store, world, control, send, toast, takeBack, unsend, rewrite, openThread, row };
}

type Change = 'recall' | 'edit';
/**
 * In `expected`, `isDone` means that the message on this device changed, `tells` that exactly one
 * signal was sent, and `says` names the only toast, or is null if there must be none.
 */
const changes: [
  why: string,
  change: Change,
  options: {
    /**
     * Milliseconds between T and the moment of the change. A negative age means that the clock now
     * shows a time before the message was sent.
     */
    age?: number;
    delivery?: SendResult['outcome'];
    /**
     * The answer of `unsend` and `rewrite`: whether the message was still waiting in the outbox.
     */
    isParked?: boolean;
    /**
     * Merged into Bea's contact, so even the cases about a dissolved group or a removed member run
     * in her chat.
     */
    thread?: Partial<Contact>;
    text?: string;
    status?: ChatMessage['status'];
  },
  expected: { isDone: boolean; tells: boolean; says: TextKey | null },
][] = [
  [
    'a message is unsent at the last moment before the time limit',
    'recall',
    { age: 120_000 },
    { isDone: true, tells: true, says: 'toast.recalled' },
  ],
  [
    'a message cannot be unsent after the time limit',
    'recall',
    { age: 120_001 },
    { isDone: false, tells: false, says: 'toast.recallTooOld' },
  ],
  [
    'a message cannot be unsent if the clock was set back to before it was sent',
    'recall',
    { age: -1 },
    { isDone: false, tells: false, says: 'toast.recallTooOld' },
  ],
  [
    'a message that waits in the outbox is unsent without a signal',
    'recall',
    { isParked: true },
    { isDone: true, tells: false, says: 'toast.recalled' },
  ],
  [
    'a message that has waited in the outbox for days can still be unsent',
    'recall',
    { age: 1e9, isParked: true },
    { isDone: true, tells: false, says: 'toast.recalled' },
  ],
  [
    'a message without an answer from the gateway can be unsent minutes later, by a signal',
    'recall',
    { age: 600_000, status: 'sending', delivery: 'parked' },
    { isDone: true, tells: true, says: 'toast.recallWaits' },
  ],
  [
    'a message is unsent offline, and the signal to the other person waits',
    'recall',
    { delivery: 'parked' },
    { isDone: true, tells: true, says: 'toast.recallWaits' },
  ],
  [
    'a message in a dissolved group cannot be unsent',
    'recall',
    { thread: { groupClosed: true } },
    { isDone: false, tells: false, says: 'toast.recallGroupDenied' },
  ],
  [
    'a message is edited at the last moment before the time limit',
    'edit',
    { age: 120_000 },
    { isDone: true, tells: true, says: 'toast.edited' },
  ],
  [
    'a message cannot be edited after the time limit',
    'edit',
    { age: 120_001 },
    { isDone: false, tells: false, says: 'toast.editTooOld' },
  ],
  [
    'a message that waits in the outbox is edited without a signal',
    'edit',
    { isParked: true },
    { isDone: true, tells: false, says: 'toast.edited' },
  ],
  [
    'a message that has waited in the outbox for minutes can still be edited',
    'edit',
    { age: 600_000, status: 'sending', isParked: true },
    { isDone: true, tells: false, says: 'toast.edited' },
  ],
  [
    'a message is edited offline, and the signal to the other person waits',
    'edit',
    { delivery: 'parked' },
    { isDone: true, tells: true, says: 'toast.editWaits' },
  ],
  [
    'a message cannot be edited to an empty text',
    'edit',
    { text: ' \n' },
    { isDone: false, tells: false, says: 'toast.editEmpty' },
  ],
  ['an edit that changes nothing is not sent', 'edit', { text: ' helo' }, { isDone: false, tells: false, says: null }],
  [
    'a message cannot be edited after the user was removed from the group',
    'edit',
    { thread: { removedFromGroup: true } },
    { isDone: false, tells: false, says: 'toast.recallGroupDenied' },
  ],
];
test.each(changes)(
  'a message can be unsent or edited for two minutes after it was sent, if the user can still write in the chat: %s',
  async (_why, change, { age = 1_000, delivery, isParked, thread, text = 'hello', status = 'sent' }, expected) => {
    const { sendRecall, sendEdit, world, control, toast, row } = harness([own('helo', { status })], {
      contacts: [person(BEA, 'Bea', thread)],
    });
    // Every message dates from T, so moving the clock sets its age: 120_000 is still allowed,
    // 120_001 is too late. An `isParked` that a case leaves out becomes undefined here, which
    // counts as false.
    Object.assign(world, { time: T + age, isParked, delivery: { outcome: delivery ?? 'sent' } });
    await (change === 'recall' ? sendRecall(BEA, row()) : sendEdit(BEA, T, text));
    // The text starts as 'helo' and the default edit turns it into 'hello', so this one check
    // covers both kinds of change.
    expect(row().recalled || messageContent(row()).body === 'hello').toBe(expected.isDone);
    // If a message was edited before it was sent, nobody has seen its former text, so the message is not marked as edited.
    expect(Boolean(row().isEdited)).toBe(change === 'edit' && expected.isDone && !isParked);
    expect(control).toHaveBeenCalledTimes(expected.tells ? 1 : 0);
    // Compares the whole list of calls, so a second toast would fail the test, too.
    expect(toast.mock.calls).toEqual(expected.says ? [[translate(expected.says)]] : []);
  },
);

test.each(['recall', 'edit'] as const)(
  'a message that the user edits or unsends changes on this device only after the signal to the other person was created: %s',
  async (change) => {
    const { sendRecall, sendEdit, unsend, rewrite, control, store, row } = harness([own()]);
    const before = row();
    let answer = (_neverLeft: boolean) => {};
    const looking = new Promise<boolean>((resolve) => {
      answer = resolve;
    });
    // Both fakes now wait for the same open promise. This holds the action at the point where it
    // does not know yet whether the message has left the device.
    for (const asked of [unsend, rewrite]) asked.mockReturnValue(looking);
    const done = change === 'recall' ? sendRecall(BEA, before) : sendEdit(BEA, T, 'hello');
    // When the app stores the changed message, the signal that tells the other person must already exist. Otherwise, if the page closed in
    // between, that person would never learn of the change.
    const isTold: boolean[] = [];
    // Notes at each change of the store whether the signal exists. The check runs in a microtask,
    // so a signal that is created in the same synchronous step as the change still counts.
    store.subscribe(() => queueMicrotask(() => isTold.push(control.mock.calls.length > 0)));
    await Promise.resolve();
    // While the outbox has not answered, the row must be the very same object as before.
    expect(row()).toBe(before);
    // False means that the message had already left, so a signal is required.
    answer(false);
    await done;
    // Comparing sets also demands at least one change of the store: an empty list would give an
    // empty set and fail.
    expect(new Set(isTold)).toEqual(new Set([true]));
  },
);

test('if a message is edited twice, the second edit counts, even if the clock was set back between them', async () => {
  const { sendEdit, world, row } = harness([own()]);
  await sendEdit(BEA, T, 'at six');
  // The first edit is made at T + 1_000 and the second at T + 500, so a rule that the later date
  // wins would keep 'at six'.
  world.time -= 500;
  await sendEdit(BEA, T, 'at seven');
  expect(messageContent(row()).body).toBe('at seven');
});

test('a message that is edited or unsent once more while it is being unsent stays unsent, and nobody is told of the second change', async () => {
  const { sendRecall, sendEdit, unsend, control, row } = harness([own()]);
  // Only the first call learns that the message never left. Another call to `unsend` would get the
  // usual false, and then a signal would be due, which the last check rules out.
  unsend.mockImplementationOnce(async (_id, _signal, show) => {
    show();
    return true;
  });
  // None of the three is awaited before the next one starts, so the later two arrive while the
  // first is still under way.
  await Promise.all([sendRecall(BEA, row()), sendRecall(BEA, row()), sendEdit(BEA, T, 'a secret')]);
  expect(row().recalled).toBe(true);
  expect(control).not.toHaveBeenCalled();
});

test('a reaction can be set, changed and removed, and in a group it is sent to all members', async () => {
  // The clock was a year ahead when the user last reacted. Readers ignore a reaction that is dated before the last one.
  const reactedAt = Date.now() + 365 * 86_400_000;
  // The last reaction is dated far after the harness's clock, so using the current time alone
  // would give dates that readers ignore.
  const { sendReaction, control, row } = harness([own('helo', { reactedAt: { [ME]: reactedAt } })]);
  // The first emoji sets a reaction, the second replaces it, and repeating the second removes it.
  for (const emoji of ['👍', '❤️', '❤️']) await sendReaction(BEA, T, emoji);
  // The signal has some text before its JSON, so parsing starts at the first brace. A removal is
  // sent as an empty emoji, and each date is one millisecond after the one before: `reactedAt` +
  // 1, + 2, + 3.
  expect(control.mock.calls.map(([, text]) => JSON.parse(text.slice(text.indexOf('{'))))).toEqual(
    ['👍', '❤️', ''].map((e, i) => ({ k: 'react', mid: T, e, by: ME, at: reactedAt + i + 1 })),
  );
  // After the last reaction is removed, the field is gone rather than an empty list.
  expect(row().reactions).toBeUndefined();

  await sendReaction(GROUP_DID, T, '👍');
  expect(row(GROUP_DID).reactions).toEqual([{ emoji: '👍', dids: [ME] }]);
  expect(control).toHaveBeenLastCalledWith(GROUP_DID, expect.anything());
});

test("a reaction to an assistant's answer is sent in groups, but not in a chat with a friend", async () => {
  const { sendReaction, control, row } = harness([message(T, 'tea', { senderDid: 'did:quor:agent:x' })]);
  await sendReaction(BEA, T, '👍');
  await sendReaction(GROUP_DID, T, '👍');
  // The reaction is shown on this device in both chats; only the signal differs.
  expect([row(), row(GROUP_DID)]).toMatchObject(Array(2).fill({ reactions: [{ emoji: '👍', dids: [ME] }] }));
  expect(control.mock.calls.map(([to]) => to)).toEqual([GROUP_DID]);
});

test('a user who asked the assistant in a group can unsend its answer there', async () => {
  const answer = message(T, 'tea', { senderDid: 'did:quor:agent:x' });
  // The rule is checked directly first, at age 0, so the time limit plays no part. The actions
  // below must then come to the same result.
  expect([
    canRecall(answer, T, person(BEA, 'Bea')),
    canRecall(answer, T, person(GROUP_DID, '', { isGroup: true })),
  ]).toEqual([false, true]);
  const { sendRecall, control, row } = harness([answer]);
  await sendRecall(BEA, row());
  await sendRecall(GROUP_DID, row(GROUP_DID));
  expect([row().recalled, row(GROUP_DID).recalled]).toEqual([undefined, true]);
  expect(control.mock.calls.map(([to]) => to)).toEqual([GROUP_DID]);
});

test("a forwarded message contains its text and its author's name, but not the message that it quoted", async () => {
  const reply = { id: 1, senderDid: ME, senderName: 'Me', text: 'x' };
  const { handleForwardTo, send, toast } = harness([]);
  // Of the four messages, the recalled one and the system notice are left out. The first was
  // itself forwarded from Zoe, but now names Bea, who sent it here. It also uses her own name and
  // not the remark 'the miser', which the user gave her.
  await handleForwardTo(CAL, [
    message(T, encodeRichMessage({ body: 'one', id: T, reply, forward: { senderName: 'Zoe' } })),
    message(T + 1, '', { recalled: true }),
    message(T + 2, 'joined', { isSystem: true }),
    message(T + 3, 'two', mine),
  ]);
  expect(send.mock.calls).toEqual([
    [CAL, { body: 'one', forward: { senderName: 'Bea' }, waits: false }],
    [CAL, { body: 'two', forward: { senderName: 'Me' }, waits: false }],
  ]);
  expect(toast).toHaveBeenCalledWith('Messages forwarded');
  const uploading = JSON.stringify({ type: 'pending_media_v1', id: T, mime: 'image/png', size: 1, name: 'a' });
  await handleForwardTo(CAL, [message(T, 'one', mine), message(T + 1, uploading, mine)]);
  // Two sends come from the first forward and one from the second. The message whose file is still
  // uploading is skipped and counted in the toast.
  expect([send.mock.calls.length, toast.mock.lastCall]).toEqual([3, ['Still uploading, so not forwarded: 1']]);
});

test('if a message cannot be forwarded, the error appears in the chat it comes from, or as a toast if the user has left that chat', async () => {
  // `open` is the chat that the user is looking at when the forward ends. `line` is the error
  // expected in that chat and `toasted` the one expected as a toast; null means none.
  const cases: [
    target: string,
    isReady: boolean,
    sent: SendOutcome,
    open: string,
    line: TextKey | null,
    toasted: TextKey | null,
  ][] = [
    [CAL, false, 'failed', BEA, 'sendErr.forwardOffline', null],
    [CAL, true, 'failed', BEA, 'sendErr.forwardFail', null],
    [CAL, false, 'failed', CAL, null, 'sendErr.forwardOffline'],
    // When `messageSender` refuses a message, it tells the user why. So the forward adds no error of its own.
    [CAL, true, 'refused', BEA, null, null],
    ['did:quor:nobody', true, 'sent', BEA, 'sendErr.forwardBad', null],
  ];
  for (const [target, isReady, sent, open, line, toasted] of cases) {
    const { handleForwardTo, world, store, toast } = harness([]);
    Object.assign(world, { isReady, sent });
    const forwarding = handleForwardTo(target, [own()]);
    // The forward has begun in Bea's chat but is not awaited yet, so this plays a user who moves
    // to another chat meanwhile.
    store.set('activeContactDid', open);
    await forwarding;
    expect(store.get().sendError ?? null).toBe(line && translate(line));
    expect(toast.mock.calls).toEqual(toasted ? [[translate(toasted)]] : []);
  }
});

test('an edit or reply that begins in a sheet opens the conversation to which the sheet belongs', () => {
  const { beginEdit, beginReplyToMsg, store, openThread } = harness([own()], {
    activeContactDid: CAL,
    composer: { ...emptyComposer, did: CAL, text: 'for Cal' },
  });
  // Cal's chat is open with text in its composer, so the action has to switch to Bea before it
  // fills in the message.
  beginEdit(own(), BEA);
  expect(openThread).toHaveBeenCalledWith(BEA);
  expect(store.get().composer).toMatchObject({ did: BEA, text: 'helo', editing: { id: T } });

  // The composer still holds the edit from above. The reply must end that edit and bring back
  // Bea's draft instead of keeping 'helo'.
  store.set('drafts', (drafts) => ({ ...drafts, [BEA]: 'a draft' }));
  // The id on this device (T + 1) differs from the author's id (T - 1), and the reply must use the
  // author's. The long text shows that the composer stores only a reference and no copy of the
  // quoted message.
  const question = message(T + 1, 'x'.repeat(200), { claimedId: T - 1 });
  beginReplyToMsg(question, BEA);
  expect(store.get().composer).toEqual({
    did: BEA,
    text: 'a draft',
    editing: null,
    replyTo: { msgId: T - 1, author: BEA },
  });
});

test('only one message of a conversation can be pinned', () => {
  const { togglePinMessage, store } = harness([own(), message(T + 1), message(T + 2)]);
  const pinned = (id: number) => {
    togglePinMessage(BEA, id);
    return store
      .get()
      .conversations[BEA]!.filter((row) => row.pinned)
      .map((row) => row.id);
  };
  // The calls build on each other: T is pinned, then T + 1 takes its place, and a second call for
  // T + 1 unpins it.
  expect([T, T + 1, T + 1].map(pinned)).toEqual([[T], [T + 1], []]);
});

test('a message that is deleted while it waits in the outbox is never sent', () => {
  const { batchDeleteMessages, takeBack, store } = harness([
    own('a', { status: 'sending' }),
    message(T + 1),
    message(T + 2),
    message(T + 3, 'a file that was given up, and waits here', { isSelf: true, status: 'failed' }),
  ]);
  batchDeleteMessages(BEA, new Set([T, T + 2, T + 3]));
  expect(store.get().conversations[BEA]!.map(({ id }) => id)).toEqual([T + 1]);
  // Only the user's own messages that were not sent are taken back from the outbox, including the
  // failed one. T + 2 came from somebody else, so it is just deleted.
  expect(takeBack.mock.calls).toEqual([[T], [T + 3]]);
});

test('a message that the user unsends while it waits in the outbox no longer counts as waiting', async () => {
  // Replaces the harness's conversations, so that the waiting message exists in one chat only and
  // the count starts at 1.
  const conversations = { [BEA]: [own('a', { status: 'sending' })] };
  const { sendRecall, world, store, row } = harness([], { conversations });
  expect(selectWaitingCount(store.get())).toBe(1);
  world.isParked = true;
  await sendRecall(BEA, row());
  expect(selectWaitingCount(store.get())).toBe(0);
});

test('the user can jump to a message by its id on this device or the id from its author, and is told if the message no longer exists', async () => {
  // The message has the id T + 5 on this device, while its author knows it as T.
  const { jumpToMessage, store, toast } = harness([message(T + 5, 'late', { claimedId: T })]);
  for (const target of [{ msgId: T, author: BEA }, T + 5]) {
    // Without this reset, the second round could pass on the focus left over from the first.
    store.set('focusMsgId', null);
    await jumpToMessage(target);
    expect(store.get().focusMsgId).toBe(T + 5);
  }
  await jumpToMessage(T + 9);
  expect(toast).toHaveBeenCalledWith(translate('sendErr.originalMissing'));
});
