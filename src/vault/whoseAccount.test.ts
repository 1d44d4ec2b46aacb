/** An account on this device must not be replaced by another one without a question, not even if both have the same handle. */
import { expect, test, vi } from 'vitest';
import type { AccountHost } from './accountServices';
import { deriveKeys, generate12Words } from './seedDerivation';
import { type Page, setUpTestDevices } from './testing/testDevices';

const TEST_CHAT_STORAGE_KEY = 'halvex_history_v1:test';

const { newDevice } = setUpTestDevices();

/**
 * Counts up across all tests in this file, so that no two accounts from signUp have the same
 * handle.
 */
let handles = 0;

/** Creates an account with chats. Returns its recovery phrase and its private key. */
async function signUp({ isByKey = false, isOnline = true } = {}) {
  const words = generate12Words();
  // Derived from the phrase, so both secrets belong to one account, and a test can sign up with
  // one of them and still know the other.
  const key = (await deriveKeys(words)).quorSeedHex;
  const [device, quorId] = [newDevice(), `kim_${++handles}`];
  const page = await device.start();
  await page.installAccount({ secret: isByKey ? key : words, quorId, password: 'first one', isNew: true });
  page.enter();
  if (isOnline) await page.online();
  await page.chat();
  return { device, words, key, quorId };
}
type Kim = Awaited<ReturnType<typeof signUp>>;
/**
 * Reports that no session is running. For wayIn this matters when a private key and a new password
 * meet a vault with the phrase: with a running session the vault would stay without a question.
 */
const isLocked: Partial<AccountHost> = { running: () => null };
const loseLocalStorage = () => localStorage.clear();

/**
 * Generates a new phrase on each call, so the code brings a different account even though the
 * handle is the same.
 */
const scanCode = (page: Page, quorId: string) =>
  page.accountMigration.applyMigration({
    payload: { mnemonic: generate12Words(), quorId, nickname: 'Kim' },
    vaultPassphrase: 'whatever',
  });

/**
 * `wayBack` is what the question must say about the account on the device. It depends on how that
 * account was made and on what is left of it.
 */
const others: [what: string, kind: Parameters<typeof signUp>[0], prepare: (page: Page) => unknown, wayBack: string][] =
  [
    ['the account on the device was made from a recovery phrase', {}, () => {}, 'handle'],
    ['no gateway has the recovery phrase of the account on the device yet', { isOnline: false }, () => {}, 'words'],
    ['the account on the device was made from a private key', { isByKey: true }, () => {}, 'key'],
    ['the browser has lost the vault of the account on the device', {}, loseLocalStorage, 'secret'],
    ['the account on the device is signed out', { isByKey: true }, (page) => page.signOut(), 'key'],
  ];
test.each(others)(
  'if another account has the same handle, it replaces the account on the device only if the user agrees: %s',
  async (...row) => {
    const [, kind, prepare, wayBack] = row;
    const { device, quorId } = await signUp(kind);
    // The preparation gets a page of its own. The page under test starts afterwards and finds its
    // result.
    await prepare(await device.start());
    // Taken after the preparation, so that what a sign-out or a lost vault removes isn't blamed on
    // the scan.
    const before = await device.remnants();
    const mayReplace = vi.fn(async () => false);
    const page = await device.start(undefined, { mayReplace });
    expect(await scanCode(page, quorId)).toBe(null);
    // Comparing the whole list of calls also proves that the question came exactly once.
    expect(mayReplace.mock.calls).toEqual([[expect.objectContaining({ wayBack }), quorId]]);
    expect(await device.remnants()).toEqual(before);
  },
);

/**
 * `secretOf` picks the secret to enter from what signUp returned. Accounts made from a key are
 * entered by key, so no vault with a phrase is at stake and wayIn has no reason to ask.
 */
const own: [what: string, prepare: () => unknown, secretOf: (kim: Kim) => string, kind?: { isByKey: boolean }][] = [
  ['the user enters the recovery phrase', () => {}, ({ words }) => words],
  ['the user enters the private key', () => {}, ({ key }) => key, { isByKey: true }],
  ['the user enters the recovery phrase after the browser has lost the vault', loseLocalStorage, ({ words }) => words],
  [
    'the user enters the private key after the browser has lost the vault',
    loseLocalStorage,
    ({ key }) => key,
    { isByKey: true },
  ],
];
test.each(own)(
  'if a user installs their own account again, its chats stay and the user is not asked: %s',
  async (...row) => {
    const [, prepare, secretOf, kind] = row;
    const kim = await signUp(kind);
    await kim.device.start();
    // Runs between two starts, so the next page begins without the vault in the rows that lose it.
    prepare();
    // Would refuse if asked, so a needless question would also stop the installation.
    const mayReplace = vi.fn(async () => false);
    let page = await kim.device.start(undefined, { ...isLocked, mayReplace });
    await page.installAccount({ secret: secretOf(kim), quorId: kim.quorId, password: 'another' });
    expect(mayReplace).not.toHaveBeenCalled();
    expect(await kim.device.remnants()).toContain(TEST_CHAT_STORAGE_KEY);
    page = await kim.device.start();
    // The new password opens the vault and the old one no longer does: the account stayed, but its
    // vault was locked anew.
    await page.accountVault.unlockVault('another');
    await expect(page.accountVault.unlockVault('first one')).rejects.toThrow('Incorrect password');
  },
);

test('the user is asked before a private key replaces a vault that contains the recovery phrase', async () => {
  const { device, key, quorId } = await signUp();
  const mayReplace = vi.fn(async () => false);
  const page = await device.start(undefined, { ...isLocked, mayReplace });
  const account = { secret: key, quorId };
  // With a password that doesn't open the old vault, the phrase in it would be lost. wayIn
  // therefore demands a question, and the refusal makes the result null.
  expect(await page.installAccount({ ...account, password: 'another' })).toBe(null);
  expect(mayReplace).toHaveBeenCalledOnce();
  // The right password opens the old vault, so the new vault gets the recovery phrase from it.
  expect(await page.installAccount({ ...account, password: 'first one' })).toMatchObject({ sameDid: true });
  // The phrase was not entered here, just the key, so these 12 words can only come from the old
  // vault. A second question would have been refused, and the installation would have returned
  // null again.
  expect(page.accountVault.getUnlockedData()?.mnemonic.split(' ')).toHaveLength(12);
});
