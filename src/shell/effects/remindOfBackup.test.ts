import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type BackupNudgeLevel, backupNudgeLevel } from '../../accounts/backup/nudgeLevel';
import { stubPage } from '../../device/testing/stubPage';
import type { Services } from '../../foundation/app';
import type { ChatMessage } from '../../foundation/records';
import { shellStore } from '../testing/shellStore';
import { remindOfBackup } from './remindOfBackup';

const DAY = 86_400_000;
const NOW = 1_800_000_000_000;
const ADA = `did:quor:${'a1'.repeat(16)}`;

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
])('a backup %s days ago, %i messages and %i contacts: %s', (daysAgo, messages, contacts, level) => {
  const last = daysAgo === null ? 0 : NOW - daysAgo * DAY;
  expect(backupNudgeLevel(last, messages, contacts, NOW)).toBe(level);
});

beforeEach(() => stubPage());
afterEach(() => vi.unstubAllGlobals());

test('the reminder counts what people wrote, comes once a day, and never where nothing makes backups', async () => {
  const messages = (count: number, kind: Partial<ChatMessage> = {}) =>
    Array.from({ length: count }, () => ({ text: 'hello', senderDid: ADA, ...kind }) as ChatMessage);
  const store = shellStore({ conversations: { [ADA]: messages(99) } });
  let now = NOW;
  const told: number[] = [];
  const backup = { lastRunAt: async () => 0, remind: (count: number) => void told.push(count) };
  const start = (room: object) =>
    remindOfBackup({ store, services: { features: { backup: room } } as Services }, () => now);
  const holds = async (list: ChatMessage[], did = ADA) => {
    store.set('conversations', (all) => ({ ...all, [did]: list }));
    await new Promise((settled) => setTimeout(settled));
    return told;
  };
  const undo = [start(backup), start({})];
  expect(await holds(messages(500), 'did:quor:agent:1')).toEqual([]);
  expect(await holds([...messages(99), ...messages(500, { isSystem: true })])).toEqual([]);
  expect(await holds(messages(100))).toEqual([100]);
  expect(await holds(messages(101))).toEqual([100]);
  now += DAY;
  expect(await holds(messages(102))).toEqual([100, 102]);
  for (const stop of undo) stop();
});
