import { expect, onTestFinished, test, vi } from 'vitest';
import type { App } from '../../foundation/app';
import { departure } from '../../foundation/departure';
import { messagingStore } from '../../messaging/testing/fixtures';
import { createLeavingLife, whileLeaving } from './leaving';

test('a tab that the browser has frozen ends the move, and not the connection', async () => {
  const rest = vi.fn();
  const store = messagingStore({ gatewayStatus: 'ok' });
  const services = { session: { gateway: { rest } }, stateSaver: { save: async () => {} } };
  const undo = createLeavingLife({ store, services } as unknown as App).start!() ?? [];
  // A tab of its own for the browser, which hears nothing.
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
  expect(rest.mock.lastCall).toEqual([false]);
  expect(work).not.toHaveBeenCalled();

  frozen.terminate();
  await whileLeaving(work);
  expect(work).toHaveBeenCalledOnce();
});
