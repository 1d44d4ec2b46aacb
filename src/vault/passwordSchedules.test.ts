/**
 * A user with two devices changes and mistypes passwords, changes handles, signs out and in, and loses the connection, all in random order.
 * Pages are closed before random writes to the disk. Once both devices have synced, only the newest password must open the account, under
 * the newest handle. `SCHEDULES=1000` runs more simulations, `SEED=123` repeats one.
 */
import { expect, test, vi } from 'vitest';
import type { Chance } from '../crypto/core/testing/chance';
import { onWindowEvent } from '../foundation/windowEvents';
import { keepQuiet } from '../gateway/testing/quiet';
import { playSchedules } from '../groups/testing/playSchedules';
import { fetchCloudCopy } from './cloudCopy';
import { answerPasswordQuestion } from './ownPassword';
import { generate12Words } from './seedDerivation';
import { type Page, setUpTestDevices } from './testing/testDevices';
import { openVault, waitingCopy } from './vaultRecord';

const { gateway, newDevice } = setUpTestDevices();
keepQuiet();

let accounts = 0;
const opens = (password: string) =>
  openVault(password).then(
    () => true,
    () => false,
  );
/** Waits a moment, so that each password and each handle has a date of its own. */
async function tick() {
  const before = Date.now();
  await vi.waitUntil(() => Date.now() > before + 1, { interval: 1 });
}

async function run(chance: Chance, log: string[]) {
  const [secret, name] = [generate12Words(), `p${process.pid % 10_000}_${++accounts}`];
  const devices = [0, 1].map(newDevice);
  /** All passwords that the simulated user has set, the newest first. */
  const passwords = ['password 0'];
  /**
   * Wrong passwords that the user typed when they restored the account by its recovery phrase. Each of them unlocks only the device on
   * which it was typed.
   */
  const mistyped: string[] = [];
  const handles = [`${name}_0`];
  let told: { quorId?: string } | null = null;
  let page: Page;

  async function start(device: number, writesLeft?: number) {
    page = await devices[device]!.start(writesLeft);
    told = null;
    onWindowEvent('halvex:vault:password-changed', (where) => {
      told = where;
    });
  }
  const handleHere = () => page.accountVault.getVaultHints()!.quorId;
  async function login() {
    await page.publish(handleHere());
    const isUp = await page.online();
    await page.publish(handleHere());
    return isUp;
  }
  /** Unlocks the vault on this device, whichever password it has. */
  async function unlock() {
    for (const password of [...passwords, ...mistyped])
      if (await opens(password)) {
        await page.unlock(password);
        return;
      }
  }

  await start(0);
  await page!.installAccount({ secret, quorId: handles[0], password: passwords[0], isNew: true });
  page!.enter();
  await page!.online();
  await start(1);
  const typed = { text: '', quorId: handles[0]!, nickname: '', password: passwords[0]!, confirmPassword: '' };
  expect(await page!.gateActions.restore(typed)).toHaveProperty('data');
  page!.enter();

  const steps: Record<string, (device: number) => Promise<unknown>> = {
    online: async () => page.did() && login(),
    signOut: async () => page.did() && page.signOut(),
    unlock,
    async password(device) {
      const [password, isNewHandle] = [`password ${passwords.length}`, chance.below(2) === 0];
      const quorId = isNewHandle ? `${name}_${handles.length}` : handleHere();
      await page.installAccount({ secret, quorId, password, isNewHandle, isNewPassword: true });
      if (page.isDead()) await start(device);
      if (await opens(password)) passwords.unshift(password);
      if (!handles.includes(handleHere())) handles.unshift(handleHere());
    },
    async mistype() {
      // The recovery phrase was encrypted with the newest password, but has not reached the gateway yet. If the user restored the account
      // with a mistyped password now, the newest password would be lost.
      if (waitingCopy()) return;
      mistyped.push(`mistyped ${mistyped.length}`);
      await page.installAccount({ secret, quorId: handleHere(), password: mistyped.at(-1)! });
    },
    async handle(device) {
      await unlock();
      // A device on which the user restored the account with a wrong password cannot store the encrypted recovery phrase under a new handle
      // at the gateway.
      if (page.accountVault.lacksOwnPassword()) return;
      const quorId = `${name}_${handles.length}`;
      await page.accountVault.changeQuorId(quorId);
      if (page.isDead()) await start(device);
      if (handleHere() === quorId) handles.unshift(quorId);
    },
  };

  for (let i = 0; i < 10; i++) {
    await tick();
    const device = chance.below(2);
    const isDying = chance.below(5) === 0;
    await start(device, isDying ? chance.below(6) : undefined);
    const step = chance.pick(['online', 'online', 'signOut', 'unlock', 'password', 'password', 'mistype', 'handle']);
    log.push(`${step} on ${device}${isDying ? ' dying' : ''}`);
    await steps[step]!(device).catch((error) => {
      if (!page.isDead()) throw error;
    });
  }

  // Both devices go online twice, and take over the newest password if it was set on the other device. For one of them this may only work
  // the second time, because the other one first has to upload the recovery phrase, encrypted with that password.
  for (const [round, device] of [0, 1, 0, 1].entries()) {
    await start(device);
    await unlock();
    page!.enter();
    await login();
    const { quorId } = (told as { quorId?: string } | null) ?? {};
    const refusal = told && (await page!.accountVault.takeOverPassword(passwords[0]!, quorId));
    if (round > 1) expect(refusal, `password on ${device}`).toBe(null);
    if (page!.accountVault.lacksOwnPassword()) {
      const settled = await answerPasswordQuestion(page!.accountVault, passwords[0]!, async () => false);
      if (round > 1) expect(settled, `own password on ${device}`).toBe(null);
    }
    await login();
  }
  const [newest, ...former] = passwords;
  for (const device of [0, 1]) {
    await start(device);
    expect(handleHere(), `handle on ${device}`).toBe(handles[0]);
    for (const password of passwords)
      expect(await opens(password), `${password} on ${device}`).toBe(password === newest);
  }
  const look = async (handle: string, password: string) => {
    // Let an hour pass, so that the gateway forgets earlier wrong passwords.
    gateway().advance(3_600_000);
    const found = await fetchCloudCopy({ httpBase: gateway().origin }, handle, password);
    return typeof found === 'string' ? found : 'open';
  };
  expect(await look(handles[0]!, newest!), 'the newest under the present handle').toBe('open');
  for (const handle of handles)
    for (const password of [...former, ...mistyped])
      expect(['none', 'wrong password'], `${password} under ${handle}`).toContain(await look(handle, password));
}

test('after random changes on two devices, only the newest password opens the account under its current handle', async () => {
  await playSchedules(run, () => {}, { usual: 6 });
}, 3_600_000);
