/*
 * Exercises the log on a stubbed page, with a clock that the tests move by hand. The log objects
 * from openTab share nothing but localStorage, so two of them behave like two browser tabs, and a
 * test can plant damaged data there directly.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { stubPage } from '../device/testing/stubPage';
import { AUDIT_EVENTS_KEY, createSecurityAuditLog } from './securityAuditLog';

const DAY = 86_400_000;
let time = 200 * DAY;
const openTab = () => createSecurityAuditLog({ now: () => time });

beforeEach(() => stubPage());
afterEach(() => vi.unstubAllGlobals());

test('two tabs share one security log, which keeps the newest 150 events and shows 100', () => {
  const tabs = [openTab(), openTab()];
  // Odd numbers go through the second tab and even ones through the first, so the order checked
  // below holds only if each tab builds on what the other stored.
  for (let i = 1; i <= 160; i++) tabs[i % 2]!.record('backup_created', `${i}`, '', i === 160 ? { ip: '::1' } : {});
  const [one, other] = tabs;
  expect([one!.count(), other!.getRecent({ limit: 0 }).length]).toEqual([150, 100]);
  expect(one!.getRecent({ limit: 150 }).map(({ summary }) => summary)).toEqual(
    Array.from({ length: 150 }, (_, i) => `${160 - i}`),
  );
  const [newest] = one!.getRecent();
  expect(newest).toEqual({
    id: expect.stringMatching(new RegExp(`^evt_${time}_[0-9a-f]{8}$`)),
    ...{ type: 'backup_created', timestamp: time, summary: '160', detail: '', ip: '::1' },
  });
  other!.clear();
  expect([one!.count(), localStorage.getItem(AUDIT_EVENTS_KEY)]).toEqual([0, '[]']);
});

test('security events can be filtered by age and type, and damaged ones are skipped', () => {
  const log = openTab();
  const event = { id: 'evt_1', type: 'device_paired', summary: 'a', detail: 'b' };
  // One event lies a day in the future, one exactly on the 90-day limit, and one a millisecond
  // past it. Only the last is dropped by `days: 90`.
  const ages = [-DAY, 90 * DAY, 90 * DAY + 1];
  const stored = ages.map((age) => ({ ...event, timestamp: time - age }));
  localStorage.setItem(AUDIT_EVENTS_KEY, JSON.stringify([null, { ...event, timestamp: 1e300 }, {}, ...stored]));
  expect(log.getRecent()).toEqual(stored);
  expect(log.getRecent({ days: 90 })).toEqual(stored.slice(0, 2));
  expect(log.getRecent({ types: ['backup_created'] })).toEqual([]);
  localStorage.setItem(AUDIT_EVENTS_KEY, '{broken');
  expect(log.getRecent()).toEqual([]);
  time += 1;
  // Recording over unreadable JSON starts a new list.
  log.record('device_revoked', 'c', 'd');
  expect(log.count()).toBe(1);
});
