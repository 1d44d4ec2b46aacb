import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { cdp, type Locator, page, userEvent } from 'vitest/browser';
import { kv } from '../device/kv';
import type { AppState } from '../foundation/app';
import { fromBase64 } from '../foundation/bytes';
import type { ChatMessage, Did } from '../foundation/records';
import { openSheet } from '../foundation/sheets';
import { setLocale } from '../foundation/translate';
import { closeGaps, noteArrived, receiptKey } from '../messaging/messageGaps';
import { sweepExpired } from '../messaging/overdue';
import { MESSAGE_OUTBOX_KEY } from '../messaging/sending/messageOutbox';
import { emptyLog } from '../protocol/groups/applyCommit';
import { toStoredLog } from '../protocol/groups/storedLog';
import { serializeMediaDescriptor } from '../protocol/media';
import { decodeEnvelope, encodeRichMessage } from '../protocol/messageEnvelope';
import { accessibilityFaults } from '../ui/testing/accessibilityFaults';
import { inGroup, PHOTO_ATTACHMENT, VOICE_NOTE_ATTACHMENT, withPerson } from './testing/everyRow';
import { createLiveThread, LiveThreadScreen } from './testing/LiveThread';
import { BEA, CAL, GROUP_DID, ME, message } from './testing/ThreadFixture';

let root: Root;
beforeEach(async () => {
  setLocale('en');
  localStorage.clear();
  // Removes messages that the previous test had not finished sending.
  await kv.delete(MESSAGE_OUTBOX_KEY);
  const element = document.createElement('div');
  element.id = 'root';
  root = createRoot(document.body.appendChild(element));
});
afterEach(() => {
  root.unmount();
  document.body.replaceChildren();
  vi.restoreAllMocks();
});

const contacts = [
  { did: BEA, name: 'Bea' },
  { did: CAL, name: 'Cal' },
  { did: GROUP_DID, name: 'Hikers', isGroup: true, memberDids: [ME, BEA, CAL] },
];

const hikers = {
  id: GROUP_DID,
  name: 'Hikers',
  members: [ME, BEA, CAL],
  createdBy: BEA,
  createdAt: 0,
  bannedDids: [],
  protocolVersion: 3,
  epoch: 0,
  muteAll: false,
};

/** A message that the user sent five seconds ago. */
function mine(text: string): ChatMessage {
  const id = Date.now() - 5_000;
  return message(id, encodeRichMessage({ body: text, id }), { isSelf: true, status: 'sent' });
}

function open(conversations: AppState['conversations'] = {}, did: Did = BEA) {
  const thread = createLiveThread({ contacts, conversations });
  thread.services.threads.openThread(did);
  root.render(<LiveThreadScreen thread={thread} />);
  const rows = (of: Did) => thread.store.get().conversations[of] ?? [];
  const bodies = (of: Did) => rows(of).map(({ text }) => decodeEnvelope(text).body);
  /** The messages and edits that the app has sent, without profiles, typing signals and receipts. */
  const said = () =>
    thread.sent
      .filter(({ text }) => !/"k":"(profile|typing|receipt)"/.test(text))
      .map(({ did, text }) => [did, decodeEnvelope(text).body]);
  return { ...thread, rows, bodies, said };
}

const field = page.getByRole('textbox', { name: 'Message…' });
const button = (name: string) => page.getByRole('button', { name, exact: true });
const noSheet = () => expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
async function openMenu(text: string) {
  await noSheet();
  await userEvent.click(page.getByRole('log').getByText(text, { exact: true }), { button: 'right' });
}
const type = (text: string) => userEvent.keyboard(text);

test('a group chat names the member whose messages are missing, until the messages arrive', async () => {
  const [first, missing, last] = [3, 2, 1].map((minutes) => Date.now() - minutes * 60_000) as [number, number, number];
  const from = receiptKey(BEA, GROUP_DID);
  noteArrived(from, last, missing, () => [[first, missing]]);
  const { store, services } = open(
    { [GROUP_DID]: [message(first, 'Hello'), message(last, 'See you there')] },
    GROUP_DID,
  );
  store.set('groups', [hikers]);
  await services.receipts.send();
  const hint = page.getByText('They arrive as soon as Bea has the app open.');
  await expect.element(hint, { timeout: 30_000 }).toBeVisible();
  closeGaps(from, [[first, missing]]);
  await services.receipts.send();
  await expect.element(hint).not.toBeInTheDocument();
});

test('Enter sends the message, unless the user is composing Chinese characters or holds Shift to start a new line', async () => {
  const { bodies } = open();
  await expect.element(field).toHaveFocus();
  await cdp().send('Input.imeSetComposition', { text: 'ni hao', selectionStart: 6, selectionEnd: 6 });
  await expect.element(field).toHaveValue('ni hao');
  const composing = { key: 'Enter', bubbles: true, cancelable: true };
  field.element().dispatchEvent(new KeyboardEvent('keydown', { ...composing, isComposing: true }));
  field.element().dispatchEvent(new KeyboardEvent('keydown', { ...composing, keyCode: 229 }));
  await cdp().send('Input.insertText', { text: '你好' });
  await expect.element(field).toHaveValue('你好');
  expect(bodies(BEA)).toEqual([]);

  await type('{Shift>}{Enter}{/Shift}Ba{ArrowLeft}e{Enter}');
  await expect.poll(() => bodies(BEA)).toEqual(['你好\nBea']);
  await expect.element(field).toHaveValue('');
  await expect.element(field).toHaveFocus();

  (field.element() as HTMLElement).blur();
  await type('H');
  await userEvent.click(page.getByRole('log').getByText('Bea'));
  await expect.element(field).not.toHaveFocus();
  await type('i');
  await expect.element(field).toHaveValue('Hi');
});

test('Arabic text is aligned to the right, in the composer and in the message', async () => {
  open();
  await expect.element(field).toHaveFocus();
  const text = 'مرحبا، هل سنلتقي يوم السبت في المحطة؟ سأحضر معي الشاي الساخن وبعض الشطائر للجميع.';
  await userEvent.fill(field, text);
  await expect.poll(() => getComputedStyle(field.element()).direction).toBe('rtl');
  await type('{Enter}');
  const said = page.getByRole('log').getByText(text);
  await expect.element(said).toBeVisible();
  const parts = [...said.element().getClientRects()];
  const lines = new Set(parts.map(({ top }) => top));
  const starts = [...lines].map((line) =>
    Math.max(...parts.filter(({ top }) => top === line).map(({ right }) => right)),
  );
  expect(starts.length).toBeGreaterThan(1);
  for (const start of starts) expect(start).toBeCloseTo(starts[0]!, 0);
});

test('on a touch screen, Enter starts a new line, and only the send button sends', async () => {
  const real = matchMedia;
  vi.spyOn(window, 'matchMedia').mockImplementation((query) => real(query === '(pointer: coarse)' ? 'all' : query));
  const { bodies } = open();
  await userEvent.click(field);
  await type('a{Enter}b');
  await expect.element(field).toHaveValue('a\nb');
  await userEvent.click(button('Send'));
  await expect.poll(() => bodies(BEA)).toEqual(['a\nb']);
  await expect.element(field).toHaveFocus();
});

test('each conversation keeps its own draft', async () => {
  const { store, services } = open();
  await expect.element(field).toHaveFocus();
  await type('for Bea');
  store.set('sendError', 'Not sent');
  services.threads.openThread(CAL);
  await expect.element(page.getByText('Say hello to Cal')).toBeVisible();
  await expect.element(field).toHaveValue('');
  await expect.element(field).toHaveFocus();
  expect(store.get().sendError).toBeNull();
  await type('for Cal');
  services.threads.openThread(BEA);
  await expect.element(field).toHaveValue('for Bea');
  expect(store.get().drafts).toEqual({ [BEA]: 'for Bea', [CAL]: 'for Cal' });
});

test('after the user has edited a message, the edit is sent, and their unfinished draft is back in the composer', async () => {
  const { rows, said, store } = open({ [BEA]: [mine('helo')] });
  await expect.element(field).toHaveFocus();
  await type('a draft');
  await openMenu('helo');
  await userEvent.click(button('Edit'));
  await expect.element(field).toHaveValue('helo');
  await expect.element(field).toHaveFocus();
  await type('{ArrowLeft}l{Enter}');
  await expect.element(field).toHaveValue('a draft');
  await expect.element(page.getByText('hello', { exact: true })).toBeVisible();
  expect(rows(BEA)).toMatchObject([{ isEdited: true, editHistory: [{ text: 'helo' }] }]);
  await expect.poll(said).toEqual([[BEA, expect.stringContaining('"t":"hello"')]]);
  expect(store.get().drafts).toEqual({ [BEA]: 'a draft' });

  await openMenu('hello');
  await userEvent.click(button('Edit'));
  await expect.element(field).toHaveValue('hello');
  await userEvent.click(button('Cancel edit'));
  await expect.element(field).toHaveValue('a draft');
});

test('if a group mutes the user while they record a voice note, the recording continues, and the note is kept in the chat with a "Resend" button', async () => {
  const { store, rows } = open({}, GROUP_DID);
  // The app only sends voice notes after it has loaded the stored messages.
  store.set('storedStateLoaded', true);
  store.set('groups', [hikers]);
  await expect.element(button('Hold to talk')).toBeVisible();
  (button('Hold to talk').element() as HTMLElement).focus();
  await type('{Enter}');
  await expect.element(page.getByText(/^[1-9]\d*s — tap to send$/)).toBeVisible();
  store.set('composer', (old) => ({ ...old, text: 'from there' }));
  store.set('groups', [{ ...hikers, muteAll: true }]);
  const muted = page.getByRole('textbox', { name: 'You cannot send messages right now' });
  await expect.element(muted).toHaveValue('from there');
  await userEvent.click(button('Stop and send'));
  await expect.element(page.getByRole('button', { name: 'Resend' })).toBeVisible();
  expect(rows(GROUP_DID)).toMatchObject([{ isSelf: true, status: 'failed' }]);
});

test('the user cannot write to or call people they have blocked, and cannot reply or edit while a group mutes them', async () => {
  const { store, services } = open({ [BEA]: [mine('hello')], [GROUP_DID]: [mine('hello, all')] });
  await openMenu('hello');
  await expect.element(button('Edit')).toBeVisible();
  await userEvent.click(button('Forward'));
  const offered = (name: string) => page.getByRole('dialog').getByRole('button', { name });
  await expect.element(offered('Cal')).toBeVisible();
  store.set('blockedPeers', [{ did: CAL, name: 'Cal' }]);
  await expect.element(offered('Cal')).not.toBeInTheDocument();
  await type('{Escape}');

  await expect.element(button('Voice call')).toBeVisible();
  store.set('blockedPeers', [{ did: BEA, name: 'Bea' }]);
  await expect.element(page.getByText('You have blocked this person')).toBeVisible();
  for (const gone of [field, button('Voice call')]) await expect.element(gone).not.toBeInTheDocument();

  store.set('groups', [{ ...hikers, muteAll: true }]);
  services.threads.openThread(GROUP_DID);
  await openMenu('hello, all');
  await expect.element(button('Copy')).toBeVisible();
  for (const name of ['Edit', 'Reply']) await expect.element(button(name)).not.toBeInTheDocument();
});

test('messages of a dissolved group cannot be answered, edited, unsent or reacted to', async () => {
  const asked = message(Date.now() - 9_000, 'Coming?', { reactions: [{ emoji: '👍', dids: [CAL] }] });
  const { store } = open({ [GROUP_DID]: [asked, mine('hello, all')] }, GROUP_DID);
  const mention = page.getByRole('button', { name: /^Tap avatar to mention/ });
  await expect.element(mention).toBeVisible();
  store.set('contacts', (all) => all.map((one) => (one.isGroup ? { ...one, groupClosed: true } : one)));
  for (const gone of [mention, button('Add reaction')]) await expect.element(gone).not.toBeInTheDocument();
  await expect.element(button('👍')).toBeDisabled();
  await openMenu('hello, all');
  await expect.element(button('Copy')).toBeVisible();
  for (const name of ['❤️', 'Reply', 'Edit', 'Unsend']) await expect.element(button(name)).not.toBeInTheDocument();
});

test('an unfinished edit is not sent to another conversation that the user opens', async () => {
  const { services, bodies } = open({ [BEA]: [mine('helo')], [CAL]: [message(1, 'yes?', { senderDid: CAL })] });
  await openMenu('helo');
  await userEvent.click(button('Edit'));
  await expect.element(field).toHaveFocus();
  services.threads.openThread(CAL);
  await expect.element(page.getByText('yes?')).toBeVisible();
  await expect.element(field).toHaveValue('');
  await userEvent.click(field);
  await type('hello{Enter}');
  await expect.poll(() => bodies(CAL)).toEqual(['yes?', 'hello']);
  expect(bodies(BEA)).toEqual(['helo']);
});

test('"Re-edit" puts the text of a message that the user has unsent into the composer, below any text there', async () => {
  const { said } = open({ [BEA]: [mine('hello')] });
  await openMenu('hello');
  await userEvent.click(button('Unsend'));
  await expect.element(page.getByText('Unsent', { exact: true })).toBeVisible();
  expect(said()).toEqual([[BEA, expect.stringContaining('"k":"recall"')]]);
  await userEvent.click(button('Re-edit'));
  await expect.element(field).toHaveValue('hello');
  await expect.element(field).toHaveFocus();
  await userEvent.click(button('Re-edit'));
  await expect.element(field).toHaveValue('hello\nhello');
});

test('a reply begins in the message menu, is cancelled by Escape, and is sent with its quote', async () => {
  const question = message(Date.now() - 60_000, 'Coming?');
  const { rows } = open({ [BEA]: [question] });
  for (const isSent of [false, true]) {
    await openMenu('Coming?');
    await userEvent.click(button('Reply'));
    await expect.element(page.getByText('Reply to Bea')).toBeVisible();
    await expect.element(field).toHaveFocus();
    await type(isSent ? 'Yes{Enter}' : '{Escape}');
    await expect.element(page.getByText('Reply to Bea')).not.toBeInTheDocument();
  }
  await expect.poll(() => rows(BEA).length).toBe(2);
  expect(decodeEnvelope(rows(BEA)[1]!.text)).toMatchObject({
    body: 'Yes',
    reply: { id: question.id, senderDid: BEA, senderName: 'Bea', text: 'Coming?' },
  });
});

test('selected messages can be forwarded in their original order, and deleted', async () => {
  const [one, two, three] = [1, 2, 3].map((n) => message(Date.now() - 60_000 + n, `text ${n}`));
  const { bodies, said } = open({ [BEA]: [one!, two!, three!] });
  const select = async (...texts: string[]) => {
    await openMenu(texts[0]!);
    await userEvent.click(button('Select Multiple'));
    await noSheet();
    for (const text of texts.slice(1)) await userEvent.click(page.getByRole('checkbox', { name: text }));
    await expect.element(page.getByText(`${texts.length} selected`)).toBeVisible();
    await expect.element(field).not.toBeInTheDocument();
  };
  await select('text 3', 'text 1');
  await userEvent.click(button('Forward'));
  await userEvent.click(page.getByRole('dialog').getByRole('button', { name: 'Cal' }));
  await expect.element(page.getByText('Messages forwarded')).toBeVisible();
  expect(bodies(CAL)).toEqual(['text 1', 'text 3']);
  expect(said()).toEqual([
    [CAL, 'text 1'],
    [CAL, 'text 3'],
  ]);

  await select('text 2');
  await userEvent.click(button('Delete'));
  await expect.poll(() => bodies(BEA)).toEqual(['text 1', 'text 3']);
  await expect.element(field).toBeVisible();
});

test('typing "@" in a group opens a list of its members, which can be used by mouse and keyboard', async () => {
  open({}, GROUP_DID);
  await expect.element(field).toHaveFocus();
  await type('mail@');
  await expect.element(page.getByRole('listbox')).not.toBeInTheDocument();
  await type('{Backspace} @');
  await userEvent.click(page.getByRole('option', { name: 'Cal' }));
  await expect.element(field).toHaveValue('mail @Cal ');
  await type('@');
  await expect.element(page.getByRole('listbox')).toBeVisible();
  await type('{Tab}{ArrowRight}{Enter}');
  await expect.element(field).toHaveValue('mail @Cal @Bea ');
  await expect.element(field).toHaveFocus();
  // Pressing Enter to choose a name in the mention list does not also send the message.
  await type('@{Enter}{ArrowRight}{Enter}');
  await expect.element(field).toHaveValue('mail @Cal @Bea @Bea ');
  // The first Enter moves the focus to the list of names. If the user holds the key down, this does not also choose the first name.
  await type('@{Enter>6/}');
  await expect.element(field).toHaveValue('mail @Cal @Bea @Bea @');
});

const SILENT_VOICE_NOTE_WAV_BASE64 = 'UklGRjQAAABXQVZFZm10IBAAAAABAAEAQB8AAEAfAAABAAgAZGF0YRAAAACAgICAgICAgICAgICAgICA';

test('every kind of message passes the accessibility checks in both themes, also while the user selects messages', async () => {
  await page.viewport(420, 6_000);
  const { store, services } = open({ [BEA]: withPerson, [GROUP_DID]: inGroup });
  const canvas = Object.assign(document.createElement('canvas'), { width: 96, height: 128 });
  const png = await new Promise<Blob | null>((done) => canvas.toBlob(done));
  await services.mediaCache.put(PHOTO_ATTACHMENT, png!);
  await services.mediaCache.put(VOICE_NOTE_ATTACHMENT, new Blob([fromBase64(SILENT_VOICE_NOTE_WAV_BASE64)!]));
  const check = async (what: string) => {
    for (const theme of ['dark', 'light']) {
      document.documentElement.dataset.theme = theme;
      expect(await accessibilityFaults(), `${what}, ${theme}`).toEqual([]);
    }
  };
  for (const [did, rows] of [
    [BEA, withPerson],
    [GROUP_DID, inGroup],
  ] as const) {
    services.threads.openThread(did);
    await expect.poll(() => document.querySelectorAll('[data-msg-id]').length).toBe(rows.length);
    await check(did);
    store.set('selection', { did, msgIds: new Set([rows[0]!.id]) });
    await expect.element(page.getByText('1 selected')).toBeVisible();
    await check(`${did}, selecting`);
  }
  services.threads.openThread(BEA);
  await userEvent.click(page.getByRole('button', { name: 'See how this message is protected' }).last());
  await expect.element(page.getByRole('dialog')).toBeVisible();
  await check('protection');
  delete document.documentElement.dataset.theme;
  await page.viewport(414, 896);
});

test('a picture viewer, menu or forward sheet closes when its message is removed, but not when the message changes', async () => {
  const at = Date.now() - 5_000;
  const photo = message(at, serializeMediaDescriptor(PHOTO_ATTACHMENT));
  const text = message(at + 1, 'the code is 4711');
  const { store, services } = open({ [BEA]: [photo, text] });
  const change = (id: number, more: Partial<ChatMessage>) =>
    store.set('conversations', ({ [BEA]: rows = [] }) => ({
      [BEA]: rows.map((row) => (row.id === id ? { ...row, ...more } : row)),
    }));
  const gone = { recalled: true, text: '' };

  openSheet(store, 'picture', { did: BEA, message: photo, media: PHOTO_ATTACHMENT });
  const viewer = page.getByRole('dialog', { name: PHOTO_ATTACHMENT.name });
  await expect.element(viewer).toBeVisible();
  change(photo.id, { reactions: [{ emoji: '👍', dids: [BEA] }] });
  await expect.element(viewer).toBeVisible();
  change(photo.id, gone);
  await expect.element(viewer).not.toBeInTheDocument();

  await openMenu('the code is 4711');
  change(text.id, { text: 'the code is 4712' });
  await expect.element(page.getByRole('dialog').getByText('the code is 4712')).toBeVisible();
  await userEvent.click(page.getByRole('dialog').getByText('Forward', { exact: true }));
  await expect.element(page.getByRole('dialog').getByText('Cal')).toBeVisible();
  await services.stateSaver.deleteMessages(BEA, [text.id]);
  await noSheet();
  expect(store.get().openSheets).toEqual([]);
});

test('the menu button stays beside the message under the mouse when that message moves or gets larger', async () => {
  const long = ['Coffee', ...Array(12), 'with milk'].join('\n');
  const { store } = open({ [BEA]: [message(Date.now() - 60_000, 'Tea?'), message(Date.now() - 59_000, long)] });
  const coffee = page.getByRole('log').getByText('Coffee');
  const more = page.getByTitle('More', { exact: true }).last();
  await userEvent.hover(coffee);
  const boxOf = (locator: Locator) => locator.element().getBoundingClientRect();
  const [{ top }, distance] = [boxOf(coffee), boxOf(more).top - boxOf(coffee).top];
  store.set('conversations', (all) => ({ ...all, [BEA]: [...all[BEA]!, message(Date.now(), 'Or water?')] }));
  await expect.poll(() => boxOf(coffee).top).toBeLessThan(top);
  expect(boxOf(more).top - boxOf(coffee).top).toBeCloseTo(distance);
  const text = `${long} and a large piece of cake`;
  store.set('conversations', (all) => ({ ...all, [BEA]: all[BEA]!.with(1, { ...all[BEA]![1]!, text }) }));
  await expect.element(coffee).toHaveTextContent(/cake$/);
  await expect.poll(() => boxOf(more).left - boxOf(coffee).right).toBeGreaterThan(0);
  await userEvent.click(more);
  await expect.element(page.getByRole('dialog').getByText('Coffee')).toBeVisible();
});

test('the search in a chat goes from match to match, and from the last one back to the first', async () => {
  await page.viewport(700, 800);
  const texts = ['Tea?', 'Coffee', 'tea, please', 'TEA it is'];
  const { store } = open({ [BEA]: texts.map((text, i) => message(Date.now() - 60_000 + i, text)) });
  await userEvent.click(button('Search this chat'));
  await type('tea');
  await expect.element(page.getByText('1/3')).toBeVisible();
  await userEvent.click(button('Previous result'));
  await expect.element(page.getByText('3/3')).toBeVisible();
  await expect.poll(() => store.get().focusMsgId).toBe(store.get().conversations[BEA]![3]!.id);
  await userEvent.click(button('Next result'));
  await expect.element(page.getByText('1/3')).toBeVisible();
  await type('{Escape}{Escape}');
  await expect.element(page.getByRole('search')).not.toBeInTheDocument();
  // Phones have no Escape key, so the search button closes the search there.
  await page.viewport(414, 896);
  store.set('threadSearch', { did: BEA, query: 'tea' });
  await userEvent.click(button('Search this chat'));
  await expect.element(page.getByRole('search')).not.toBeInTheDocument();
});

test('a banner shows how many messages have disappeared, and another warns in a group if the gateway has changed the group’s history', async () => {
  const at = Date.now();
  const { store, services } = open({
    [GROUP_DID]: [
      message(at - 2, 'gone soon', { expireAt: at + 5_000 }),
      message(at - 1, 'later', { expireAt: at + 2e6 }),
    ],
  });
  store.set('contacts', (all) => all.map((contact) => ({ ...contact, expireAfterSec: 300 })));
  const record = { ...hikers, createdBy: ME };
  const split = { at, seq: 17, missing: 3, strange: 0 };
  const log = toStoredLog({ ...emptyLog, record, seq: 17 });
  await kv.put(`halvex_groups_v1:${GROUP_DID}`, { id: GROUP_DID, isWhole: true, log, split });
  await services.groupLogs.load(ME);
  const fork = page.getByText('The gateway showed another history of this group');
  await expect.element(page.getByText('Disappearing messages are on')).toBeVisible();
  await expect.element(fork).not.toBeInTheDocument();

  services.threads.openThread(GROUP_DID);
  await expect.element(page.getByText(/^Next in \ds$/)).toBeVisible();
  await expect.element(page.getByText(/had seen were missing: 3/)).toBeVisible();
  await expect.element(field).toBeEnabled();
  await userEvent.click(button('Close'));
  await expect.element(fork).not.toBeInTheDocument();

  const real = Date.now;
  vi.spyOn(Date, 'now').mockImplementation(() => real() + 6_000);
  sweepExpired(store, Date.now(), true);
  await expect.element(page.getByText('Erased: 1')).toBeVisible();
  await expect.element(page.getByText(/^Next in 3\dm$/)).toBeVisible();
});

test('the lists of scheduled messages and of messages that wait to be sent pass the accessibility checks in both themes', async () => {
  const at = Date.now();
  const { store } = open({ [BEA]: [mine('on its way')].map((own) => ({ ...own, status: 'sending' as const })) });
  const text = 'Good morning!';
  const timed = { conversationId: BEA, text, scheduledForMs: at };
  store.set('scheduledMessages', [
    { id: 1, ...timed },
    { id: 2, ...timed, refusedFor: { why: 'sendErr.accountMoved' } },
  ]);
  const sheets = [
    () => openSheet(store, 'scheduleSend', { did: BEA, draftText: text }),
    () => openSheet(store, 'scheduledQueue', { did: BEA }),
    () => openSheet(store, 'outbox', {}),
  ];
  for (const show of sheets) {
    show();
    await expect.element(page.getByRole('dialog').getByRole('button').nth(1)).toBeVisible();
    for (const theme of ['dark', 'light']) {
      document.documentElement.dataset.theme = theme;
      expect(await accessibilityFaults(), theme).toEqual([]);
    }
    if (show === sheets[1])
      await expect.element(page.getByText('This account has moved to another device')).toBeVisible();
    await userEvent.click(button('Close'));
    await noSheet();
  }
});
