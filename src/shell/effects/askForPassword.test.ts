/*
 * Checks when the password prompt appears and how often. Both tests use a vault of a test device
 * and replace the prompt with a mock that returns null, as if the user closed it. The first drives
 * real logins against a faked refusal, the second sends the window event itself and moves a fake
 * clock.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import type { App } from '../../foundation/app';
import { fetchWithTimeout } from '../../foundation/fetchWithTimeout';
import { dispatchWindowEvent } from '../../foundation/windowEvents';
import { generate12Words } from '../../vault/seedDerivation';
import { setUpTestDevices } from '../../vault/testing/testDevices';
import { askForPassword } from './askForPassword';

const { newDevice } = setUpTestDevices();

test('the user is asked only once for a changed password, even if the gateway reports the change at every login', async () => {
  // Only uploads, whose address ends in "/put", get the 412 answer. Other requests go through.
  const page = await newDevice().start(undefined, {
    fetch: async (...request) =>
      request[0].endsWith('/put')
        ? Response.json({ error: 'another password', quor_id: 'fern' }, { status: 412 })
        : fetchWithTimeout(...request),
  });
  const prompt = vi.fn(async () => null);
  const services = { accountVault: page.accountVault, overlays: { prompt }, mayInterrupt: () => true };
  askForPassword({ services } as unknown as App);
  await page.installAccount({ secret: generate12Words(), quorId: 'fern', password: 'her own', isNew: true });
  page.enter();
  // The first null answer marks the question as closed, so the later logins do not prompt.
  for (let login = 0; login < 3; login++) await page.online();
  expect(prompt).toHaveBeenCalledOnce();
});

test('the app asks for the password only when this interrupts nothing, and not after signing out', async () => {
  const { accountVault } = await newDevice().start();
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const prompt = vi.fn(async () => null);
  let isFree = false;
  const services = { accountVault, overlays: { prompt }, mayInterrupt: () => isFree };
  const start = () => askForPassword({ services } as unknown as App);
  const ask = () => dispatchWindowEvent('halvex:vault:password-changed', {});

  const stop = start();
  ask();
  await vi.advanceTimersByTimeAsync(60_000);
  // Stops while the question still waits for a quiet moment. The moment that comes afterwards must
  // not bring up the prompt.
  stop();
  isFree = true;
  await vi.advanceTimersByTimeAsync(1_000);
  expect(prompt).not.toHaveBeenCalled();

  isFree = false;
  // Starts a fresh listener at once and registers its stop function for the end of the test.
  onTestFinished(start());
  ask();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(prompt).not.toHaveBeenCalled();
  isFree = true;
  await vi.advanceTimersByTimeAsync(1_000);
  expect(prompt).toHaveBeenCalledOnce();
});
