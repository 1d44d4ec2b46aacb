/*
 * Checks when the user is told to make a backup, first as a pure rule and then as behaviour over
 * time. The first test runs a table through the level function with a fixed clock. The second
 * starts the watcher on a store, with a clock that the test moves and a last backup time of 0. Its
 * steps build on each other, because the open sheets, the chats and the stored time of the last
 * reminder carry over from one step to the next.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { stubPage } from '../../device/testing/stubPage';
import type { ChatMessage } from '../../foundation/records';
import { openSheet } from '../../foundation/sheets';
import { messagingStore } from '../../messaging/testing/fixtures';
import { type BackupNudgeLevel, backupNudgeLevel } from './nudgeLevel';
import { remindOfBackup } from './remindOfBackup';

const DAY_MS = 86_400_000;
const NOW = 1_800_000_000_000;
const ADA = `did:quor:${'a1'.repeat(16)}`;

// Null stands for no backup at all. Contacts count on their own: 50 of them give 'modal' even with
// no messages and a backup made just now. A negative age puts the last backup after the current
// time, which gives 'none' here.
test.each<[daysAgo: number | null, messages: number, contacts: number, level: BackupNudgeLevel]>([
  [null, 49, 10, 'none'],
  [null, 60, 10, 'dot'],
  [null, 99, 49, 'dot'],
  [null, 100, 0, 'modal'],
  [2, 49, 10, 'none'],
  [8, 10, 10, 'dot'],
  [2, 499, 10, 'dot'],
  [2, 500, 10, 'modal'],
  [31, 10, 10, 'modal'],
  [0, 0, 50, 'modal'],
  [-100, 10, 10, 'none'],
])(
  'with the last backup %s days ago, %i messages and %i contacts, this backup reminder is shown: %s',
  (daysAgo, messages, contacts, level) => {
    // With 8 days this is 1_800_000_000_000 - 691_200_000 = 1_799_308_800_000. No backup is passed
    // as 0.
    const last = daysAgo === null ? 0 : NOW - daysAgo * DAY_MS;
    expect(backupNudgeLevel(last, messages, contacts, NOW)).toBe(level);
  },
);

beforeEach(() => stubPage());
afterEach(() => vi.unstubAllGlobals());

test('the backup reminder counts only messages that people wrote, comes once a day, and never while the user makes a backup', async () => {
  const messages = (count: number, kind: Partial<ChatMessage> = {}) =>
    Array.from({ length: count }, () => ({ text: 'hello', senderDid: ADA, ...kind }) as ChatMessage);
  // The chat starts one message below the 100 that give 'modal' without a backup, so a single
  // counted message more is enough.
  const store = messagingStore({ conversations: { [ADA]: messages(99) } });
  let now = NOW;
  const stop = remindOfBackup(
    { store, services: { mayInterrupt: () => true } },
    () => now,
    async () => 0,
  );
  /** Puts these messages into a chat. Returns the backup reminder that appears, or undefined. */
  const holds = async (list: ChatMessage[], did = ADA) => {
    // Closes the reminder of the step before, so that one found below is new. Other sheets stay
    // open.
    store.set('openSheets', (open) => open.filter(({ name }) => name !== 'backupNudge'));
    // Replaces the list of one chat only. The 500 messages of the agent chat therefore stay in the
    // store during all later steps.
    store.set('conversations', (all) => ({ ...all, [did]: list }));
    // The watcher awaits the last backup time before it opens a sheet. A timer runs after those
    // promises have settled.
    await new Promise((settled) => setTimeout(settled));
    return store.get().openSheets.find(({ name }) => name === 'backupNudge')?.about;
  };
  expect(await holds(messages(500), 'did:quor:agent:1')).toBeUndefined();
  expect(await holds([...messages(99), ...messages(500, { isSystem: true })])).toBeUndefined();
  expect(await holds([...messages(99), ...messages(500, { canSyncGroup: true })])).toBeUndefined();
  expect(await holds(messages(100))).toBeDefined();
  // The clock has not moved since the last reminder, so 0 ms have passed and the new message
  // brings none.
  expect(await holds(messages(101))).toBeUndefined();
  // Exactly one day has passed now. The pause lasts only while less than a day has passed, so it
  // is over.
  now += DAY_MS;
  expect(await holds(messages(102))).toBeDefined();
  now += DAY_MS;
  // Another day has passed, so the pause cannot be what holds the reminder back, only this open
  // sheet.
  openSheet(store, 'cloudBackup', {});
  expect(await holds(messages(103))).toBeUndefined();
  stop();
});
