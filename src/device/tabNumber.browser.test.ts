import { expect, test } from 'vitest';
import { tabNumber, takeTabNumber } from './tabNumber';

test('a tab gets the lowest number that no other open tab has', async () => {
  let close = () => {};
  const other = navigator.locks.request('halvex-tab-0', () => new Promise<void>((done) => (close = done)));
  takeTabNumber();
  await expect.poll(tabNumber).toBe(1);
  close();
  await other;
  takeTabNumber();
  await expect.poll(tabNumber).toBe(0);
});
