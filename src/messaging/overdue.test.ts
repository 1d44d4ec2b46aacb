import { expect, test } from 'vitest';
import { sweepExpired, withOverdue } from './overdue';
import { BEA, CAL, message, messagingStore, T } from './testing/fixtures';

const DAY = 86_400_000;
const talk = {
  [BEA]: [
    message(T),
    message(T + 1, 'brief', { expireAt: T + DAY }),
    message(T + 2, 'long', { expireAt: T + 7 * DAY }),
  ],
  [CAL]: [message(T)],
};

test('what is over by the device’s clock alone leaves the screen, and comes back when the gateway says otherwise', () => {
  const store = messagingStore({ conversations: talk });
  sweepExpired(store, T + 2 * DAY, false);
  const { conversations, overdue } = store.get();
  expect(conversations[BEA]?.map(({ text }) => text)).toEqual([`text ${T}`, 'long']);
  expect(conversations[CAL]).toBe(talk[CAL]);
  expect(withOverdue(conversations, overdue)).toEqual(talk);
  sweepExpired(store, T + 2 * DAY, false);
  expect(store.get().conversations).toBe(conversations);

  sweepExpired(store, T + 5, true);
  expect(store.get()).toMatchObject({ conversations: talk, overdue: {} });
  sweepExpired(store, T + 2 * DAY, true);
  expect(store.get()).toMatchObject({ conversations, overdue: {} });
});
