/*
 * Renders a thread in a real browser and checks what a reader gets: texts, scroll positions, focus
 * and the calls that gestures cause. `open` fills a store, renders it into the `root` that was
 * made for the test, and returns the store and a recorder of calls. The tests then change the
 * store or send input, and poll for the result, because rows are drawn over several animation
 * frames. In this list `scrollTop` is 0 at the newest message and negative above it, so scrolling
 * up means making it smaller.
 */
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { cdp, page, userEvent } from 'vitest/browser';
import type { AppState } from '../../foundation/app';
import type { ChatMessage } from '../../foundation/records';
import { setLocale } from '../../foundation/translate';
import { changeRows } from '../../messaging/changeRows';
import { appendMessages } from '../../messaging/conversations';
import { clockTimeLabel } from '../../messaging/wording/timeLabels';
import { encodeDecryptFailControl } from '../../protocol/controlMessage';
import { encodeRichMessage } from '../../protocol/messageEnvelope';
import { enableAnimations } from '../../ui/testing/enableAnimations';
import { BEA, CAL, createThreadFixture, GROUP_DID, ME, message, ThreadFixture } from '../testing/ThreadFixture';

await enableAnimations();

const MINUTE_MS = 60_000;
/**
 * Noon in local time, since the labels under test are local too. The ids of the messages are also
 * their times in milliseconds.
 */
const NOON = new Date(2026, 0, 5, 12).getTime();
const mine = { isSelf: true } as const;
/** Messages that are three minutes apart, so that the list shows a name and a time for each of them. */
const many = Array.from({ length: 300 }, (_, i) =>
  message(NOON + i * 3 * MINUTE_MS, `number ${i}.`, i % 4 ? {} : mine),
);

let root: Root;
// Many tests compare English texts, so the locale is set first. The element gets the id `root`
// because some tests change its height to imitate a small screen or an open keyboard.
beforeEach(() => {
  setLocale('en');
  const element = document.createElement('div');
  element.id = 'root';
  root = createRoot(document.body.appendChild(element));
});
// React has to unmount while its element still exists. Only then is the body emptied, which also
// removes anything that was drawn outside of `root`.
afterEach(() => {
  root.unmount();
  document.body.replaceChildren();
});

/**
 * The thread is the one with `activeContactDid`, or with BEA if the test names none. `add` appends
 * to that same thread, as if messages had arrived while it is open.
 */
function open(messages: readonly ChatMessage[], state: Partial<AppState> = {}, props = {}) {
  const did = state.activeContactDid ?? BEA;
  const fixture = createThreadFixture({ conversations: { [did]: messages }, ...state });
  root.render(<ThreadFixture fixture={fixture} did={did} {...props} />);
  const add = (...more: ChatMessage[]) => fixture.store.set('conversations', (all) => appendMessages(all, did, more));
  return { ...fixture, add };
}

const list = () => page.getByRole('log').element() as HTMLElement;
/**
 * Returns null while the message is not rendered. Several tests rely on this to show that rows far
 * from the reader are absent.
 */
const row = ({ id }: ChatMessage) => list().querySelector<HTMLElement>(`[data-msg-id="${id}"]`);
const bubble = (of: ChatMessage) => row(of)!.querySelector<HTMLElement>('[data-bubble]')!;
/** All texts in the message list, in reading order. */
function texts(): string[] {
  // Each text node becomes its own entry, so one message can give several: an initial, a name, the
  // words and a time.
  const found = [];
  const walker = document.createTreeWalker(list(), NodeFilter.SHOW_TEXT);
  while (walker.nextNode()) found.push(walker.currentNode.textContent ?? '');
  return found;
}
/**
 * A row counts only if it fits completely between the top and bottom of the list. A row that is
 * not rendered gives false instead of an error, so this can be polled.
 */
const isInView = (of: ChatMessage) => {
  const [outer, inner] = [list().getBoundingClientRect(), row(of)?.getBoundingClientRect()];
  return Boolean(inner && inner.top >= outer.top && inner.bottom <= outer.bottom);
};
const jumpButton = page.getByRole('button', { name: /Jump to latest/ });

test('the message list shows dates, senders, times and the line above the unread messages', async () => {
  // Only `Date` is faked, so that timers and animation frames go on. The clock stands still, which
  // keeps the countdown of 'four' at exactly 45s.
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  // Offsets count from 23:58 on January 5, so midnight lies at two minutes: 'two' is sent at 23:59
  // and 'three' at 00:01 on the next day.
  const day = (offset: number) => new Date(2026, 0, 5, 23, 58).getTime() + offset;
  open(
    [
      message(day(0), 'one'),
      message(day(MINUTE_MS), 'two'),
      message(day(3 * MINUTE_MS), 'three'),
      message(day(3.5 * MINUTE_MS), 'four', { expireAt: Date.now() + 45_000 }),
      message(day(4 * MINUTE_MS), 'five'),
      message(day(4.1 * MINUTE_MS), '', { senderDid: CAL, recalled: true }),
      message(day(4.2 * MINUTE_MS), 'six', { senderDid: CAL }),
      message(day(4.3 * MINUTE_MS), 'seven', { ...mine, readByDids: [BEA, CAL] }),
    ],
    { activeContactDid: GROUP_DID, unreadDividerId: day(3 * MINUTE_MS) },
  );
  await expect.poll(() => texts().length).toBeGreaterThan(5);
  // How a date is written depends on how far it lies from the day on which the test runs. The
  // pattern accepts the date, a word of three letters, "Today" or "Yesterday".
  const [today, next] = ['Jan 5', 'Jan 6'].map((date) => expect.stringMatching(`^(${date}.*|\\w{3}|Today|Yesterday)$`));
  // Minutes 1, 3 and 4 after 23:58 are 23:59, 00:01 and 00:02. 'five' and all later messages fall
  // into that last minute.
  const [first, second, last] = [1, 3, 4].map((minute) => clockTimeLabel(day(minute * MINUTE_MS)));
  // The first two texts stand above the first date and are left out. The new date comes before the
  // line for unread messages, although both belong above 'three'.
  expect(texts().slice(2)).toEqual([
    ...[today, 'B', 'Beatrice', 'one', 'two', first],
    ...[next, 'New messages', 'B', 'Beatrice', 'three', 'four', second, '45s', 'five', last],
    ...['小雨 unsent a message', '小', '小雨', 'six', last],
    ...['L', 'seven', last, '✓✓', 'Read by 2'],
  ]);
});

test('on the next day, the date of an open chat changes from "Today" to "Yesterday"', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const noon = new Date(2026, 0, 5, 12).getTime();
  vi.setSystemTime(noon);
  open([message(noon, 'one')]);
  await expect.element(page.getByText('Today')).toBeVisible();
  vi.setSystemTime(noon + 24 * 60 * MINUTE_MS);
  // Moving the faked clock by a day fires no event. This one stands for the user coming back to
  // the page.
  document.dispatchEvent(new Event('visibilitychange'));
  await expect.element(page.getByText('Yesterday'), { timeout: 30_000 }).toBeVisible();
});

test('when the time zone changes, the date of a message changes from "Yesterday" to "Today"', async () => {
  const moveTo = (timezoneId: string) => cdp().send('Emulation.setTimezoneOverride', { timezoneId });
  // At 01:00 UTC on January 6, London has the same time, so a message from 23:00 UTC is from
  // yesterday. In Honolulu, ten hours behind, it is 15:00 on January 5 and the message is from
  // 13:00 that day.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.parse('2026-01-06T01:00Z') });
  // Runs even if the test fails, so that the tests after it do not inherit the faked clock.
  onTestFinished(async () => {
    vi.useRealTimers();
    await moveTo('');
  });
  await moveTo('Europe/London');
  open([message(Date.parse('2026-01-05T23:00Z'), 'one')]);
  await expect.element(page.getByText('Yesterday')).toBeVisible();
  await moveTo('Pacific/Honolulu');
  document.dispatchEvent(new Event('visibilitychange'));
  await expect.element(page.getByText('Today'), { timeout: 30_000 }).toBeVisible();
});

test('a single line shows how many messages cannot be decrypted yet, until they are decrypted', async () => {
  // The content is a control text that marks a failed decryption, with the flag and group id that
  // a request for the group key needs.
  const undecrypted = (id: number) =>
    message(id, encodeDecryptFailControl('group', true), { canSyncGroup: true, groupId: GROUP_DID });
  const at = (minute: number) => NOON + minute * MINUTE_MS;
  const fixture = open(
    [
      undecrypted(at(0)),
      message(at(1), 'What do you mean?', { senderDid: CAL }),
      undecrypted(at(2)),
      undecrypted(at(3)),
      message(at(4), 'I see', { senderDid: CAL }),
    ],
    { activeContactDid: GROUP_DID },
  );
  // Replaces the service by a recorder before the button is pressed. The click then shows up in
  // `calls` with the group it was made for.
  fixture.services.features.thread.syncGroupKey = fixture.record('sync');
  const line = (n: number) => `${n} messages cannot be decrypted until their senders are online`;
  // Three messages share one line, at the place of the last of them, just above 'I see'. The very
  // last text of the list is cut off from the comparison.
  await expect.poll(() => texts().slice(-6, -1)).toEqual([line(3), 'Sync group key', '小', '小雨', 'I see']);
  expect(texts().join()).not.toContain('Could not decrypt');
  await page.getByRole('button', { name: 'Sync group key' }).click();
  expect(fixture.calls).toEqual([['sync', GROUP_DID]]);

  // Puts readable text into the row with the same id, as when a message is decrypted later. The id
  // and therefore the time stay, so the text has to appear at its old place and not at the end.
  const fill = (id: number, text: string) =>
    fixture.store.set('conversations', (all) => ({
      ...all,
      [GROUP_DID]: all[GROUP_DID]!.map((row) => (row.id === id ? message(id, text) : row)),
    }));
  // Two of the three remain, so the shared line counts down to 2. The text from minute 0 stands
  // above the question from minute 1.
  fill(at(0), 'Shall we go?');
  await expect.poll(() => texts()).toContain(line(2));
  expect(texts().indexOf('Shall we go?')).toBeLessThan(texts().indexOf('What do you mean?'));
  fill(at(3), 'To the lake');
  // If only one message cannot be decrypted, it keeps its own bubble, which names its sender.
  await expect.poll(() => texts().join()).toContain('Could not decrypt this group message');
  fill(at(2), 'Tomorrow');
  await expect.poll(() => texts().join()).not.toMatch(/decrypt/);
});

test('HTML in a received message is shown as plain text', async () => {
  // Holds three traps: a tag, a `javascript:` address that must stay plain text, and a web address
  // in capitals followed by a bracket and a full stop that are not part of it.
  open([message(NOON, '<img src=x onerror=alert(1)> javascript:alert(1) (HTTP://EXAMPLE.com/a).')]);
  await expect.element(page.getByText('<img src=x onerror=alert(1)> javascript:alert(1) (')).toBeVisible();
  const links = [...list().querySelectorAll('a')].map(({ href, target, rel }) => [href, target, rel]);
  // Both links have the same target: one is in the text, the other is the preview with "Open
  // link". The browser writes the scheme and host in small letters.
  expect(links).toEqual(Array(2).fill(['http://example.com/a', '_blank', 'noopener noreferrer']));
  await expect.element(page.getByRole('link').last()).toHaveTextContent('example.com/aOpen link');
  expect(list().querySelector('img')).toBeNull();
});

test('invisible direction marks in a message cannot reverse the text of a link', async () => {
  // U+202E makes the text after it run from right to left, so 'moc.knab' reads as "bank.com".
  // U+200F and the Hebrew letter at the end also pull their neighbours in that direction.
  open([message(NOON, '\u202emoc.knab\u200f https://example.org/a/?b \u05d0')]);
  const link = page.getByRole('log').getByRole('link').first();
  await expect.element(link).toHaveTextContent('https://example.org/a/?b');
  const text = link.element().firstChild!;
  // `textContent` gives the stored order, whatever the screen shows. So the left edge of each
  // letter is measured instead.
  const left = [...text.textContent!].map((_, i) => {
    const letter = document.createRange();
    letter.setStart(text, i);
    letter.setEnd(text, i + 1);
    return letter.getBoundingClientRect().left;
  });
  // If the edges already rise from left to right, sorting changes nothing. A reversed link would
  // give falling numbers.
  expect(left).toEqual(left.toSorted((a, b) => a - b));
});

test('a quote shows the original message as it was at the time of the reply, or says who claims the text if the original is missing', async () => {
  // The text 'See you at six' was valid until two minutes after noon. An answer from minute 1 has
  // to quote it, and one from minute 5 the edited text.
  const editHistory = [{ text: 'See you at six', editedAt: NOON, until: NOON + 2 * MINUTE_MS }];
  const edited = { editHistory, isEdited: true, editedAt: NOON + MINUTE_MS };
  const original = message(NOON, 'See you at seven', { senderDid: CAL, ...edited });
  const unsent = message(NOON + 1, '', { senderDid: CAL, recalled: true });
  // Each answer carries its own claim about what Cal wrote. If the original is in the thread, its
  // real name and words must win over this claim.
  const answer = (minutes: number, quoted: number, more: Partial<ChatMessage> = {}) => {
    const reply = { id: quoted, senderDid: CAL, senderName: 'Cal', text: 'I took the money' };
    return message(NOON + minutes * MINUTE_MS, encodeRichMessage({ body: 'Wow', reply }), more);
  };
  // In order: before the edit, after it, to an unsent message, and twice to an id that no message
  // in the thread has, once from Beatrice and once from the user.
  const answers = [
    answer(1, NOON),
    answer(5, NOON),
    answer(6, NOON + 1),
    answer(7, NOON + 2),
    answer(8, NOON + 2, mine),
  ];
  const { store } = open([original, unsent, ...answers], { activeContactDid: GROUP_DID });
  await expect.element(page.getByText('Wow').first()).toBeVisible();
  const quotes = answers.map((one) => bubble(one).querySelector('button')!);
  // Each inner array lists the lines of one quote. Only the last two have a third line, since
  // their words rest on nothing but the claim of whoever answered.
  expect(quotes.map((quote) => [...quote.children].map((line) => line.textContent))).toEqual([
    ['小雨', 'See you at six'],
    ['小雨', 'See you at seven'],
    ['小雨', '(Unsent)'],
    ['Cal', 'I took the money', 'As told by Beatrice'],
    ['Cal', 'I took the money', 'As told by you'],
  ]);
  quotes[0]!.click();
  await expect.poll(() => store.get().focusMsgId).toBe(NOON);
});

test('new messages do not move the list if the reader has scrolled up, and a button shows their number', async () => {
  const { add, store } = open(many);
  await expect.poll(() => isInView(many.at(-1)!)).toBe(true);
  // Only a few screens of messages are rendered, not the whole thread.
  expect(list().querySelectorAll('[data-msg-id]').length).toBeLessThan(150);

  // Message `i` comes `i` minutes after the newest of `many`, so these are always added at the
  // bottom.
  const next = (i: number, more = {}) => message(many.at(-1)!.id + i * MINUTE_MS, `later ${i}`, more);
  add(next(1));
  // The reader is still at the bottom here, so the list follows the new message and offers no
  // button.
  await expect.poll(() => isInView(next(1))).toBe(true);
  await expect.element(jumpButton).not.toBeInTheDocument();

  // When the phone's keyboard opens, the last messages stay visible above the composer.
  list().scrollTop = -20;
  // The reader is 20px above the end when the screen shrinks. As the position is measured from the
  // end, it must stay at -20.
  document.getElementById('root')!.style.height = '300px';
  await new Promise(requestAnimationFrame);
  expect(list().scrollTop).toBe(-20);

  list().scrollTop = -1_500;
  await expect.element(jumpButton).toHaveAccessibleName('Jump to latest');
  // The lowest message that is fully visible serves as a mark. Its distance from the top of the
  // screen is compared again after all the additions below.
  const seen = many.findLast(isInView)!;
  const before = row(seen)!.getBoundingClientRect().top;
  // Messages that arrive late and belong above the visible ones are not counted as new messages below.
  add(...[10, 20, 30].map((i) => message(many[i]!.id + MINUTE_MS, `late ${i}`)));
  // The late messages fit into the gaps of three minutes, for example between numbers 10 and 11.
  // They are far above the reader, so the button gets no count.
  await new Promise(requestAnimationFrame);
  await expect.element(jumpButton).toHaveAccessibleName('Jump to latest');
  // Adds `next(2)` to `next(151)`, which makes 150 new messages. The accessible name gives the
  // exact number, while the visible text stops at 99+.
  add(...Array.from({ length: 150 }, (_, i) => next(i + 2)));
  await expect.element(jumpButton).toHaveAccessibleName('Jump to latest (150 new)');
  await expect.element(jumpButton).toHaveTextContent('99+ new');
  await new Promise(requestAnimationFrame);
  // Leaves room for rounding: a shift of less than 2px counts as no movement.
  expect(Math.abs(row(seen)!.getBoundingClientRect().top - before)).toBeLessThan(2);

  // When a message that waited in the outbox is sent, it moves to another place in the list. The list must not scroll to that place.
  const waits = next(152, { ...mine, status: 'sending' });
  // The user's own message brings the list down to it, even though the reader had scrolled up.
  add(waits);
  await expect.poll(() => isInView(waits)).toBe(true);
  list().scrollTop = -1_500;
  await expect.element(jumpButton).toBeVisible();
  // The later `takenAt` moves the row without adding a message. It must not be taken for a newly
  // sent one, which would pull the reader down.
  store.set('conversations', (all) => changeRows(all, [{ did: BEA, id: waits.id, to: { takenAt: waits.id + 9_000 } }]));
  await new Promise(requestAnimationFrame);
  expect(list().scrollTop).toBeLessThan(-100);

  await jumpButton.click();
  await expect.poll(() => isInView(next(151))).toBe(true);
  await expect.element(jumpButton).not.toBeInTheDocument();

  list().scrollTop = -1_500;
  await expect.element(jumpButton).toBeVisible();
  add(next(200, mine));
  await expect.poll(() => isInView(next(200, mine))).toBe(true);
});

test('a jump to an older message ends exactly there, although rows are added on the way, and a button leads back to the newest message', async () => {
  const { store } = open(many);
  const goal = many.at(-20)!;
  await expect.element(page.getByText('number 299.')).toBeVisible();
  // The jump has to draw more rows on its way to number 280. A higher count than this shows that
  // it has begun.
  const drawn = list().querySelectorAll('[data-msg-id]').length;
  store.set('focusMsgId', goal.id);
  await expect.poll(() => list().querySelectorAll('[data-msg-id]').length).toBeGreaterThan(drawn);
  // Waits until the animations on the list's first child have ended. Measured earlier, the goal
  // could still be on its way.
  await Promise.all(
    list()
      .firstElementChild!.getAnimations()
      .map(({ finished }) => finished),
  );
  expect(isInView(goal)).toBe(true);
  await jumpButton.click();
  await expect.poll(() => isInView(many.at(-1)!)).toBe(true);
});

test('scrolling up reaches the first message of a long thread', async () => {
  const [first] = open(many.slice(0, 100)).store.get().conversations[BEA]!;
  await expect.element(page.getByText('number 99.')).toBeVisible();
  // The browser stops at the top of what is rendered so far. New rows then appear above, so this
  // has to be repeated until the first message is reached.
  const up = () => {
    list().scrollTop = -list().scrollHeight;
    return isInView(first!);
  };
  await expect.poll(up, { interval: 20 }).toBe(true);
  await expect.element(page.getByText('End-to-end encryption is on')).toBeVisible();
});

test('messages far from the reader are no longer rendered, and nothing moves when they are removed or return', async () => {
  const few = many.slice(0, 80);
  const [first, last] = [few[0]!, few.at(-1)!];
  // On a low screen 80 messages are enough to push the ends of the thread out of the rendered
  // range.
  document.getElementById('root')!.style.height = '200px';
  open(few);
  await expect.poll(() => isInView(last)).toBe(true);
  const topOf = (element: Element) => element.getBoundingClientRect().top;
  let moved = 0;
  // A negative `px` leads to older messages. Steps of 180px are smaller than the 200px screen, so
  // no message is skipped.
  async function scrollUntil(goal: ChatMessage, px: number) {
    while (!isInView(goal)) {
      list().scrollTop += px;
      // The mark is chosen after the scroll step, so `moved` holds only the shift that comes from
      // rows being added or removed, not the scrolling itself.
      const seen = [...list().querySelectorAll('[data-msg-id]')].find((one) => topOf(one) > topOf(list()))!;
      const before = topOf(seen);
      // Two frames give the list time to render and to correct its position before the mark is
      // measured again.
      for (let i = 0; i < 2; i++) await new Promise(requestAnimationFrame);
      moved = Math.max(moved, Math.abs(topOf(seen) - before));
    }
  }
  await scrollUntil(first, -180);
  expect(row(last)).toBeNull();
  await scrollUntil(last, 180);
  expect(row(first)).toBeNull();
  expect(list().scrollTop).toBeGreaterThan(-100);
  expect(moved).toBeLessThan(2);

  // After the reader has jumped far by scroll bar or key, the messages at the new position appear immediately.
  await scrollUntil(first, -180);
  // Covers three quarters of the way to the newest message in one step, past rows that are not
  // rendered at that moment.
  list().scrollTop /= 4;
  await expect.poll(() => few.some(isInView)).toBe(true);
  list().focus();
  await userEvent.keyboard('{End}');
  // End must do both: show the newest message, which was not rendered before, and give it the
  // focus.
  await expect.poll(() => row(last) === document.activeElement && isInView(last)).toBe(true);
});

test('an open thread that receives many messages does not render more and more rows', async () => {
  document.getElementById('root')!.style.height = '200px';
  const { add } = open(many.slice(0, 40));
  await expect.poll(() => isInView(many[39]!)).toBe(true);
  // Adds 260 messages in 13 groups of 20. The frame after each lets the list render, so rows could
  // pile up if the old ones were never dropped.
  for (let i = 40; i < many.length; i += 20) {
    add(...many.slice(i, i + 20));
    await new Promise(requestAnimationFrame);
  }
  await expect.poll(() => list().querySelectorAll('[data-msg-id]').length).toBeLessThan(100);
  expect(isInView(many.at(-1)!)).toBe(true);
});

test('Page Up scrolls a long thread by one page, and Home reaches its beginning, although rows are added on the way', async () => {
  open(many);
  const last = many.at(-1)!;
  await expect.poll(() => isInView(last)).toBe(true);
  list().focus();
  const pages = 6;
  for (let i = 1; i <= pages; i++) {
    const before = list().scrollTop;
    await userEvent.keyboard('{PageUp}');
    // `scrollTop` falls when scrolling up, so the difference is the distance covered. At least 80%
    // of the height is required, which leaves room for some overlap between pages.
    await expect.poll(() => before - list().scrollTop).toBeGreaterThan(0.8 * list().clientHeight);
  }
  await userEvent.keyboard('{Home}');
  await expect.element(page.getByText('End-to-end encryption is on')).toBeVisible();
  expect(isInView(many[0]!)).toBe(true);
});

test("after the phone's keyboard has left almost no room for the messages, the list fills the screen again", async () => {
  const frame = document.getElementById('root')!;
  // At 30px hardly one message fits, so the list needs only very few rows.
  frame.style.height = '30px';
  const { add } = open(many);
  await expect.poll(() => row(many.at(-1)!)).toBeTruthy();
  add(message(many.at(-1)!.id + MINUTE_MS, 'later', mine));
  // Gives the list enough time to render all rows that it needs, because it only renders a few in each animation frame.
  for (let i = 0; i < 12; i++) await new Promise(requestAnimationFrame);
  frame.style.height = '900px';
  // 1,800px is twice the new height. The list must therefore render rows beyond the visible ones
  // too, without waiting for the reader to scroll.
  await expect.poll(() => list().scrollHeight).toBeGreaterThan(1_800);
});

test('after following a quote by keyboard, the arrow keys continue from the quoted message', async () => {
  const reply = { id: many[10]!.id, senderDid: BEA, senderName: 'Bea', text: 'number 10.' };
  const last = message(many.at(-1)!.id + 5 * MINUTE_MS, encodeRichMessage({ body: 'that one', reply }));
  open([...many, last]);
  await expect.element(page.getByText('that one')).toBeVisible();
  list().focus();
  // The first key goes from the list to its last message, the second to the quote inside it, and
  // Enter follows the quote.
  await userEvent.keyboard('{ArrowUp}{ArrowRight}{Enter}');
  await expect.poll(() => document.activeElement).toBe(row(many[10]!));
  await userEvent.keyboard('{ArrowUp}');
  await expect.poll(() => document.activeElement).toBe(row(many[9]!));
  // If the reader reaches the list by the Tab key, the arrow keys begin at the visible messages.
  list().focus();
  // The quoted message must still be visible afterwards. Starting again at the newest message
  // would have scrolled it away.
  await userEvent.keyboard('{ArrowUp}');
  await expect.poll(() => isInView(many[10]!)).toBe(true);
});

test('a thread can open at an older message, and the reader can scroll on in both directions', async () => {
  const { add } = open(many, { focusMsgId: many[40]!.id });
  await expect.poll(() => row(many[40]!) && isInView(many[40]!)).toBe(true);
  expect(row(many[40]!)!.dataset.focused).toBe('true');
  // Only the surroundings of number 40 are rendered, so the newest message is absent and has to be
  // loaded by the jump later on.
  expect(row(many.at(-1)!)).toBeNull();

  const last = message(many.at(-1)!.id + MINUTE_MS, 'the last one');
  add(last);
  // The new message is counted although there are also many older ones below the reader that are
  // not rendered.
  await expect.element(jumpButton).toHaveAccessibleName('Jump to latest (1 new)');
  const down = () => {
    list().scrollTop += 400;
    return isInView(many[80]!);
  };
  await expect.poll(down, { interval: 20 }).toBe(true);
  // Scrolling down to number 80 must extend the rendered range step by step and not skip to the
  // end of the thread.
  expect(row(last)).toBeNull();
  await jumpButton.click();
  await expect.poll(() => row(last) && isInView(last)).toBe(true);
  await expect.element(jumpButton).not.toBeInTheDocument();
});

test('a search can scroll to a notice, which has no bubble', async () => {
  const notice = { ...many[40]!, isSystem: true };
  // `with` copies the array, so the shared `many` stays as it is for the other tests.
  open(many.with(40, notice), { focusMsgId: notice.id });
  await expect.poll(() => row(notice) && isInView(notice)).toBe(true);
});

test("the arrow keys move through the messages and their buttons, and Enter opens a message's menu", async () => {
  const [first, second, third] = [
    message(NOON, 'first'),
    message(
      NOON + 5 * MINUTE_MS,
      encodeRichMessage({ body: 'second', reply: { id: NOON, senderDid: BEA, senderName: 'Bea', text: 'first' } }),
    ),
    message(NOON + 9 * MINUTE_MS, '', { ...mine, recalled: true, recalledText: '__hv:msg:v1:{"b":"hello"}' }),
  ] as const;
  const { calls } = open([first, second, third]);
  await expect.element(page.getByText('second')).toBeVisible();
  list().focus();
  // The first ArrowUp lands on `second`, passing over the unsent message. Of the next two, one
  // reaches `first` and the other has nowhere to go. ArrowDown and ArrowRight lead to the quote in
  // `second`, and the last Enter follows it instead of opening a menu.
  await userEvent.keyboard('{ArrowUp}{Enter}{ArrowUp}{ArrowUp}{Enter}{ArrowDown}{ArrowRight}{Enter}');
  expect(calls).toEqual([
    ['menu', second.id],
    ['menu', first.id],
  ]);
  // The focus is still on the quote, whose text is the name and the words joined together.
  expect(document.activeElement?.textContent).toBe('Beatricefirst');
  await expect.poll(() => row(first)!.dataset.focused).toBe('true');

  await page.getByRole('button', { name: 'Re-edit' }).click();
  // The stored text is an envelope around the words. Only 'hello' may reach the composer.
  expect(calls.at(-1)).toEqual(['reEdit', 'hello']);
});

test('while the user selects messages, a click anywhere in a message selects it, even a click on a link', async () => {
  const both = [message(NOON, 'https://example.com/'), message(NOON + 5 * MINUTE_MS, 'text')];
  // An empty set already means that the user is selecting; without a set, clicks would have their
  // usual effect.
  const { calls } = open(both, {}, { selectedMsgIds: new Set() });
  await page.getByRole('checkbox').first().click();
  const checks = () =>
    page
      .getByRole('checkbox')
      .elements()
      .map((check) => check.ariaChecked === 'true');
  await expect.poll(checks).toEqual([true, false]);
  row(both[1]!)!.focus();
  await userEvent.keyboard(' ');
  await expect.poll(checks).toEqual([true, true]);
  // Neither the click nor the space key may also open a menu or trigger another action on the
  // message.
  expect(calls).toEqual([]);
});

test('touch and mouse gestures work on messages, but clicks in a popup that a message opened do not count as gestures', async () => {
  const peer = message(NOON, 'hello', { reactions: [{ emoji: '👍', dids: [ME, BEA] }] });
  const { calls } = open([peer]);
  await expect.element(page.getByText('hello')).toBeVisible();
  const touch = (type: string, x: number) => {
    // At `touchend` the finger has left the screen, so the list of touches is empty and `x` has no
    // effect.
    const touches =
      type === 'touchend' ? [] : [new Touch({ identifier: 1, target: bubble(peer), clientX: x, clientY: 50 })];
    bubble(peer).dispatchEvent(new TouchEvent(type, { bubbles: true, cancelable: true, touches }));
  };
  touch('touchstart', 50);
  touch('touchmove', 120);
  // The finger moves 70px, from 50 to 120, but the bubble follows by only 39.76px. Letting go puts
  // it back and starts a reply.
  expect(bubble(peer).style.transform).toBe('translateX(39.76px)');
  touch('touchend', 0);
  expect(bubble(peer).style.transform).toBe('');
  await userEvent.dblClick(page.getByText('hello'));
  await page.getByText('hello').click({ button: 'right' });
  // Two quick clicks on a reaction are two separate presses. They give two `react` calls and no
  // `quickReact`, which a double click on the text would give.
  await page.getByRole('button', { name: '👍 2' }).dblClick();
  // `splice(0)` also empties the recorder, so the check after the emoji picker sees only what
  // happened from here on.
  expect(calls.splice(0)).toEqual([
    ['reply', peer.id],
    ['quickReact', peer.id],
    ['menu', peer.id],
    ['react', BEA, peer.id, '👍'],
    ['react', BEA, peer.id, '👍'],
  ]);

  const add = page.getByRole('button', { name: 'Add reaction' });
  await add.click();
  await page.getByRole('button', { name: 'More Emojis' }).click();
  await page.getByRole('button', { name: '🎯' }).click();
  // The three clicks, two of them inside the popup, lead to this one call. None of them is taken
  // for a gesture on the message below.
  expect(calls).toEqual([['react', BEA, peer.id, '🎯']]);
  const picker = page.getByRole('dialog', { name: 'Add reaction' });
  await expect.element(picker).not.toBeInTheDocument();
  await add.click();
  await expect.element(picker).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.element(picker).not.toBeInTheDocument();
  // After Escape the focus returns to the button that opened the picker, so that a keyboard user
  // does not lose their place.
  expect(document.activeElement).toBe(add.element());
});
