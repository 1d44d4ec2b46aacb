import { expect, test, vi } from 'vitest';
import type { App } from '../../foundation/app';
import { fetchWithTimeout } from '../../foundation/fetchWithTimeout';
import { generate12Words } from '../../vault/seedDerivation';
import { lastingDevices } from '../../vault/testing/lastingDevice';
import { askForPassword } from './askForPassword';

const { newDevice } = lastingDevices();

test('a gateway that says at every login that the password has changed has it asked for once', async () => {
  const page = await newDevice().start(undefined, {
    fetch: async (...request) =>
      request[0].endsWith('/put')
        ? Response.json({ error: 'another password', quor_id: 'fern' }, { status: 412 })
        : fetchWithTimeout(...request),
  });
  const prompt = vi.fn(async () => null);
  askForPassword({ services: { accountVault: page.accountVault, overlays: { prompt } } } as unknown as App);
  await page.installAccount({ secret: generate12Words(), quorId: 'fern', password: 'her own', isNew: true });
  page.enter();
  for (let login = 0; login < 3; login++) await page.online();
  expect(prompt).toHaveBeenCalledOnce();
});
