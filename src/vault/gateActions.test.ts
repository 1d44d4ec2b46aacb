import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { type Gateway, startGateway } from '../../server/gateway';
import { MAX_HANDLE_LENGTH } from '../foundation/handle';
import { isDeviceTransferPending } from '../foundation/pendingDeviceTransfer';
import { setLocale } from '../foundation/translate';
import { readBackupPayload } from '../messaging/stored/backupStore';
import { createAccountVault } from './AccountVault';
import { isAppUnlocked } from './appLock';
import { createGateActions, type RestoreInput } from './gateActions';
import { createInstallAccount } from './installAccount';
import { buildEncryptedMigrationPayload } from './migrationLink';
import { isValidMnemonic } from './seedDerivation';
import { createFakePort, stubVaultPage } from './testing/fakeHost';
import type { VaultData } from './vaultRecord';

const RECOVERY_PHRASE = 'test test test test test test test test test test test junk';
const bob = { did: `did:quor:${'b'.repeat(32)}`, name: 'Bob', avatarEmoji: '🐻' };

let gateway: Gateway;
beforeAll(async () => {
  gateway = await startGateway();
});
afterAll(() => gateway.stop());
beforeEach(() => {
  stubVaultPage(gateway.origin);
  vi.stubGlobal('navigator', {});
  setLocale('en');
});
afterEach(() => vi.unstubAllGlobals());

/** A device on which nobody is signed in. `steps` lists what the installation of an account does to the device. */
function createDevice(taken: Record<string, string> = {}) {
  const { port, device } = createFakePort();
  const steps: string[] = [];
  const answers = { mayReplace: true, hasRoom: true };
  const accountVault = createAccountVault({
    port,
    startCrypto: () => ({
      init: async (_httpBase, nickname) => {
        steps.push(`keys of ${nickname}`);
        return {} as never;
      },
      terminate: () => {},
    }),
  });
  const installAccount = createInstallAccount({
    accountVault,
    port,
    findHandle: async () => 'listed',
    hasRoomFor: async () => answers.hasRoom,
    running: () => null,
    findKeys: () => Promise.reject(new Error('There are none')),
    async restoreHistory({ did }) {
      steps.push(`history of ${did}`);
      if (did === 'broken') throw new Error('No room');
      return { messages: 0, contacts: 0 };
    },
    stopSession: async () => () => steps.push('resume'),
    clearAccount: async () => void steps.push('clear'),
    async mayReplace(here, arriving) {
      steps.push(`${here.quorId} or ${arriving}?`);
      return answers.mayReplace;
    },
  });
  const gate = createGateActions({
    accountVault,
    installAccount,
    port,
    checkAvailability: async (quorId) => ({ available: !taken[quorId], reason: taken[quorId] ?? 'available' }),
  });
  const restore = (input: Partial<RestoreInput>) =>
    gate.restore({ text: '', password: 'secret', confirmPassword: 'secret', quorId: '', nickname: '', ...input });
  return { gate, installAccount, restore, device, accountVault, steps, answers };
}

const refusedRestores: [what: string, input: Partial<RestoreInput>, error: string, haptic: 'warning' | null][] = [
  ['a handle that is too short', { quorId: '@ab' }, 'Invalid QuorID format', 'warning'],
  ['a handle that is too long', { quorId: 'a'.repeat(MAX_HANDLE_LENGTH + 1) }, 'Invalid QuorID format', 'warning'],
  [
    'a password of five letters and a space',
    { quorId: 'ann', password: '12345 ' },
    'Password must be at least 6 characters',
    'warning',
  ],
  ['a handle for which the gateway has no account', { quorId: 'nobody' }, 'No encrypted cloud copy', 'warning'],
  [
    'a misspelt recovery phrase',
    { text: RECOVERY_PHRASE.replace('junk', 'jnuk'), quorId: 'ann' },
    'Invalid mnemonic phrase',
    'warning',
  ],
  ['a recovery phrase without a handle', { text: RECOVERY_PHRASE }, 'Invalid QuorID format', null],
  [
    'two passwords that differ',
    { text: RECOVERY_PHRASE, quorId: 'ann', confirmPassword: 'Secret' },
    'do not match',
    null,
  ],
  [
    'a password that is too short',
    { text: RECOVERY_PHRASE, quorId: 'ann', password: '12345' },
    'at least 6 characters',
    null,
  ],
  ["another person's handle", { text: RECOVERY_PHRASE, quorId: 'taken' }, 'already registered', 'warning'],
  [
    'a handle that the directory does not allow',
    { text: RECOVERY_PHRASE, quorId: 'invalid' },
    'Invalid QuorID format',
    'warning',
  ],
  [
    'a damaged account link',
    { text: 'halvex://migrate?v=2&salt=00&iv=00&ct=00' },
    'this pass cannot be opened',
    'warning',
  ],
];

test.each(refusedRestores)(
  'an invalid attempt to restore an account is refused before anything changes: %s',
  async (_what, input, error, haptic) => {
    const { restore, steps } = createDevice({ taken: 'taken', invalid: 'invalid' });
    expect(await restore(input)).toEqual({ error: expect.stringContaining(error), haptic });
    expect(steps).toEqual([]);
    expect(localStorage.getItem('halvex_vault_v2')).toBe(null);
  },
);

test.each(['', '@ab', 'a'.repeat(MAX_HANDLE_LENGTH + 1), 'ann-b'])(
  'an account cannot be created with the invalid handle "%s"',
  async (quorId) => {
    const { gate, steps } = createDevice();
    const made = await gate.createAccount({ quorId, nickname: 'Ann', password: '135790', confirmPassword: '135790' });
    expect(made).toEqual({ error: 'Invalid QuorID format', haptic: null });
    expect(steps).toEqual([]);
  },
);

test('a user who has created an account is signed in without a further step', async () => {
  const { gate, device, accountVault, steps } = createDevice();
  const passwords = { password: '135790', confirmPassword: '135790' };
  const made = await gate.createAccount({ ...passwords, quorId: '@Ann', nickname: ' Ann B ' });
  expect(made).toMatchObject({ data: { quorId: 'ann', nickname: 'Ann B' } });
  expect(isValidMnemonic(accountVault.getUnlockedData()!.mnemonic)).toBe(true);
  expect(steps).toEqual(['clear', 'keys of Ann B']);
  expect([isAppUnlocked(), device.people?.contacts, accountVault.chatsSince()]).toEqual([true, [], 0]);
  accountVault.lock();
});

test('another account replaces the one on this device only if the user agrees', async () => {
  const { gate, restore, accountVault, steps, answers } = createDevice();
  const passwords = { password: 'secret', confirmPassword: 'secret' };
  await gate.createAccount({ ...passwords, quorId: 'ann', nickname: '' });
  const phrase = accountVault.getUnlockedData()!.mnemonic;
  accountVault.lock();
  const stored = localStorage.getItem('halvex_vault_v2');
  steps.length = 0;

  answers.mayReplace = false;
  const no = { error: null, haptic: null };
  expect(await restore({ text: RECOVERY_PHRASE, quorId: 'cal' })).toEqual(no);
  expect(await gate.createAccount({ ...passwords, quorId: 'dee', nickname: '' })).toEqual(no);
  expect(steps).toEqual(['ann or cal?', 'ann or dee?']);
  expect(localStorage.getItem('halvex_vault_v2')).toBe(stored);
  // The user is not asked if the same account is installed again.
  expect(
    await restore({ text: phrase, quorId: 'ann', password: 'another', confirmPassword: 'another' }),
  ).toHaveProperty('data');
  accountVault.lock();
});

test('an account is installed without its chats if storing them fails, but not if it is clear from the beginning that they do not fit', async () => {
  const { installAccount, accountVault, steps, answers } = createDevice();
  const conversations = { [bob.did]: [{ id: 1_700_000_000_000, senderDid: bob.did, text: 'hello' }] };
  const history = readBackupPayload({ did: 'broken', nickname: 'Cal', conversations })!;
  const arriving = { secret: RECOVERY_PHRASE, password: 'paper boat', history };
  answers.hasRoom = false;
  await expect(installAccount(arriving)).rejects.toThrow('This device has no room left');
  expect([steps, accountVault.hasVault()]).toEqual([[], false]);

  answers.hasRoom = true;
  expect(await installAccount(arriving)).toMatchObject({ lacksHistory: true });
  expect(steps).toEqual(['clear', 'history of broken', 'keys of Cal']);
  expect([accountVault.isSignedOut(), accountVault.lacksHistory()]).toEqual([false, true]);
  accountVault.lock();
});

test('if the chats in an account file do not fit on the device, the account is restored without them', async () => {
  const { gate, accountVault, steps, answers } = createDevice();
  answers.hasRoom = false;
  const conversations = { [bob.did]: [{ id: 1_700_000_000_000, senderDid: bob.did, text: 'hello' }] };
  const history = readBackupPayload({ did: 'cal', nickname: 'Cal', conversations })!;
  const open = async () => ({ secret: RECOVERY_PHRASE, history });
  expect(await gate.restoreWhole('short', open)).toHaveProperty('error');
  expect(steps).toEqual([]);
  expect(await gate.restoreWhole('paper boat', open)).toMatchObject({
    data: { mnemonic: RECOVERY_PHRASE, nickname: 'Cal' },
  });
  expect([steps, accountVault.lacksHistory()]).toEqual([['clear', 'history of cal', 'keys of Cal'], true]);
  accountVault.lock();
});

const PRIVATE_KEY = 'ab'.repeat(32);
const passOf = (secret: string) =>
  buildEncryptedMigrationPayload({ mnemonic: secret, quorId: 'cal', contacts: [bob], passphrase: 'for the code' });
const ways: [what: string, text: () => Promise<string>, data: Partial<VaultData>, friends: object[]][] = [
  [
    'a recovery phrase with commas',
    async () => RECOVERY_PHRASE.replaceAll(' ', ', '),
    { mnemonic: RECOVERY_PHRASE, quorId: 'typed' },
    [],
  ],
  ['a private key', async () => PRIVATE_KEY, { mnemonic: '', quorSeedHex: `0x${PRIVATE_KEY}`, quorId: 'typed' }, []],
  [
    'an account link with a recovery phrase',
    () => passOf(RECOVERY_PHRASE),
    { mnemonic: RECOVERY_PHRASE, quorId: 'cal', nickname: 'cal' },
    [bob],
  ],
  [
    'an account link with a private key',
    () => passOf(PRIVATE_KEY),
    { mnemonic: '', quorSeedHex: `0x${PRIVATE_KEY}` },
    [bob],
  ],
];

test.each(ways)(
  'an account can be restored on an empty device from its recovery phrase, its private key or an account link: %s',
  async (_what, text, data, friends) => {
    const { restore, device, accountVault } = createDevice({ typed: 'self' });
    expect(await restore({ text: await text(), pairingPassword: 'for the code', quorId: 'typed' })).toMatchObject({
      data,
    });
    expect(device.people?.contacts).toEqual(friends);
    // The app knows that the account's earlier chats are not on this device.
    expect(accountVault.chatsSince()).toBeGreaterThan(0);
    accountVault.lock();
  },
);

test('if unlocking fails, the user reads the reason in their language', async () => {
  const { gate, accountVault } = createDevice();
  expect(await gate.unlock(' ')).toEqual({ error: 'Enter 6-digit PIN or password', haptic: null });
  expect(await gate.unlock('secret')).toEqual({ error: 'No vault found on this device', haptic: 'warning' });
  await accountVault.createAndLockVault(RECOVERY_PHRASE, 'ann', 'Ann', 'secret');
  expect(await gate.unlock('wrong')).toEqual({ error: 'Incorrect password', haptic: 'warning', isWrongPassword: true });
  setLocale('zh');
  expect(await gate.unlock('wrong')).toMatchObject({ error: '密码错误' });
  expect(await gate.unlockWithBiometric()).toEqual({ error: null, haptic: null });
  expect(await gate.unlock(' secret ')).toMatchObject({ data: { nickname: 'Ann' } });
  accountVault.lock();
});

test('an account that moves to this device keeps its recovery phrase, picture, blocked people and password', async () => {
  const { gate, installAccount, device, accountVault, steps } = createDevice();
  const passwords = { password: 'paper boat', confirmPassword: 'paper boat' };
  await gate.createAccount({ ...passwords, quorId: 'tmp', nickname: '' });
  steps.length = 0;
  const history = readBackupPayload({
    did: 'cal',
    nickname: 'Cal',
    contacts: [bob],
    account: { mnemonic: RECOVERY_PHRASE, quorId: '@Cal', avatarEmoji: '🦊', blocked: [{ did: 'x' }] },
  })!;
  const arriving = { secret: RECOVERY_PHRASE, password: 'the one of Cal', history, isAgreed: true };
  expect(await installAccount(arriving)).toMatchObject({ sameDid: false });
  expect(steps).toEqual(['clear', 'history of cal', 'keys of Cal']);
  expect(device).toMatchObject({
    people: { contacts: [bob], blocked: [{ did: 'x' }] },
    profile: { nickname: 'Cal', avatarEmoji: '🦊' },
  });
  expect(isDeviceTransferPending()).toBe(true);
  accountVault.lock();
  const there = { mnemonic: RECOVERY_PHRASE, quorId: 'cal', nickname: 'Cal' };
  expect(await gate.unlock('paper boat')).toHaveProperty('error');
  expect(await gate.unlock('the one of Cal')).toMatchObject({ data: there });
  accountVault.lock();
});
