import { expect, test } from 'vitest';
import type { Did } from '../../../src/foundation/records';
import { defaultSettings } from '../../settings';
import type { Filing } from './carefulFiling';
import { createFiling } from './filing';

test('one letter that takes the database too long keeps back no other, and is refused only while others are filed', async () => {
  const tooLong = Object.assign(new Error('canceling statement due to statement timeout'), { code: '57014' });
  /** Answers for all people at once. */
  let isBusy = true;
  const asked: string[] = [];
  const query = async (sql: string, ...values: unknown[]) => {
    if (sql.includes('letter_blocks')) return [{ n: 1 }];
    if (!sql.includes('INSERT INTO mail')) {
      if (sql.includes('UPDATE gateways') && isBusy) {
        isBusy = false;
        throw tooLong;
      }
      return [];
    }
    const people = String(values[1]).slice(1, -1).split(',');
    asked.push(people.join(' '));
    if (people.includes('bob')) throw tooLong;
    return people.map((did) => ({ did, last: 1, places: '', is_elsewhere: false }));
  };
  const file = await createFiling({
    postgres: { query, inTime: { query } },
    siblings: { own: 'g1', tell() {} },
    settings: defaultSettings(),
    disk: { hasRoomFor: () => true },
    allowances: { hasRoom: () => true, use() {} },
    sockets: () => ({ isOnline: () => false }),
    clock: { now: () => 0 },
    report: (_event: string, error: unknown) => expect.unreachable(String(error)),
  } as never);
  const letterTo = (recipient: Did): Filing => ({
    letter: { n: 0, key: recipient, acceptedAt: 0, expiresAt: 1, envelope: '{}' },
    sender: 'ann',
    recipients: [recipient],
    quiet: false,
  });

  const filed = await Promise.allSettled(['ann', 'bob', 'eve'].map((did) => file(letterTo(did))));
  expect(filed.map(({ status }) => status)).toEqual(['fulfilled', 'rejected', 'fulfilled']);
  expect(asked).toEqual(['ann bob eve', 'ann', 'bob', 'bob', 'eve']);
});
