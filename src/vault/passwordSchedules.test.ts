/**
 * One account on two devices. Its user sets passwords, mistypes them while the account arrives, takes handles, signs out and in, and loses
 * the connection at random, while any page may end at any write. Once both devices have been online, the newest password opens the
 * account under the handle that was chosen last, and no former password opens anything. `SCHEDULES=1000` runs more of it, `SEED=123` one again.
 */
import { expect, test, vi } from 'vitest';
import type { Chance } from '../crypto/core/testing/chance';
import { onWindowEvent } from '../foundation/windowEvents';
import { keepQuiet } from '../gateway/testing/quiet';
import { playSchedules } from '../groups/testing/playSchedules';
import { fetchCloudCopy } from './cloudCopy';
import { settlePassword } from './ownPassword';
import { generate12Words } from './seedDerivation';
import { lastingDevices, type Page } from './testing/lastingDevice';
import { openVault, waitingCopy } from './vaultRecord';

const { gateway, newDevice } = lastingDevices();
keepQuiet();

let accounts = 0;
const opens = (password: string) =>
  openVault(password).then(
    () => true,
    () => false,
  );
/** Each choice has a time of its own. */
async function tick() {
  const before = Date.now();
  await vi.waitUntil(() => Date.now() > before + 1, { interval: 1 });
}

async function run(chance: Chance, log: string[]) {
  const [secret, name] = [generate12Words(), `p${process.pid % 10_000}_${++accounts}`];
  const devices = [0, 1].map(newDevice);
  /** The newest first. */
  const passwords = ['password 0'];
  /** Each was only given for the account's own, on one device. */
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
  /** With whatever password opens it here; at the gate, the newest is tried at the gateway, too. */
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
      // The newest password may stand here alone: it would be gone.
      if (waitingCopy()) return;
      mistyped.push(`mistyped ${mistyped.length}`);
      await page.installAccount({ secret, quorId: handleHere(), password: mistyped.at(-1)! });
    },
    async handle(device) {
      await unlock();
      // Its copy would lie under the former one, where nobody looks for it any more.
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

  // Whoever is told that the password has changed types the newest, which may not have left the other device before the second round.
  for (const [round, device] of [0, 1, 0, 1].entries()) {
    await start(device);
    await unlock();
    page!.enter();
    await login();
    const { quorId } = (told as { quorId?: string } | null) ?? {};
    const refusal = told && (await page!.accountVault.takeOverPassword(passwords[0]!, quorId));
    if (round > 1) expect(refusal, `password on ${device}`).toBe(null);
    if (page!.accountVault.lacksOwnPassword()) {
      const settled = await settlePassword(page!.accountVault, passwords[0]!, async () => false);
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
    // Passwords tried before no longer count.
    gateway().advance(3_600_000);
    const found = await fetchCloudCopy({ httpBase: gateway().origin }, handle, password);
    return typeof found === 'string' ? found : 'open';
  };
  expect(await look(handles[0]!, newest!), 'the newest under the present handle').toBe('open');
  for (const handle of handles)
    for (const password of [...former, ...mistyped])
      expect(['none', 'wrong password'], `${password} under ${handle}`).toContain(await look(handle, password));
}

test('the newest password opens the present handle, and no former one opens anything', async () => {
  await playSchedules(run, () => {}, { usual: 6 });
}, 3_600_000);
