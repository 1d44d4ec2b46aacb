import { expect, onTestFinished, test, vi } from 'vitest';
import type { App } from '../../foundation/app';
import { departure } from '../../foundation/departure';
import { messagingStore } from '../../messaging/testing/fixtures';
import { createLeavingLife, whileLeaving } from './leaving';

test('if the browser has frozen another tab, moving the account fails and this device stays connected', async () => {
  const setPaused = vi.fn();
  const store = messagingStore({ gatewayStatus: 'ok' });
  const services = { session: { gateway: { setPaused } }, stateSaver: { save: async () => {} } };
  const undo = createLeavingLife({ store, services } as unknown as App).start!() ?? [];
  // Simulate a frozen tab: this worker holds the lock that all tabs share, and never releases it.
  const holding = `navigator.locks.request('halvex-mail-arrives', { mode: 'shared' }, () => {
    postMessage('');
    return new Promise(() => {});
  });`;
  const frozen = new Worker(URL.createObjectURL(new Blob([holding])));
  await new Promise((begun) => frozen.addEventListener('message', begun));
  onTestFinished(() => {
    frozen.terminate();
    for (const end of undo) end();
    departure.reset();
  });
  const work = vi.fn(async () => {});
  await expect(whileLeaving(work)).rejects.toThrow();
  await vi.waitFor(() => expect([departure.get(), store.get().gatewayStatus]).toEqual(['here', 'wait']), 60_000);
  expect(setPaused.mock.lastCall).toEqual([false]);
  expect(work).not.toHaveBeenCalled();

  frozen.terminate();
  await whileLeaving(work);
  expect(work).toHaveBeenCalledOnce();
});
