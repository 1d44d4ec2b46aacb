/*
 * Follows account files from export to import on fake devices. `openDevice` runs the transfer
 * actions on stub services and records what they install, save and announce, and `packOf` writes a
 * file on one device for a test to read on another. The crypto is faked, but `readSecret` is
 * imported as it is, so the phrases must be valid ones. A file names the did of the device that
 * wrote it, while its account export opens as the account of `RECOVERY_PHRASE`.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { stubPage } from '../../device/testing/stubPage';
import { addTexts } from '../../foundation/texts/catalogs';
import { setLocale } from '../../foundation/translate';
import { BEA, CAL, ME, messagingStore, person } from '../../messaging/testing/fixtures';
import type { ArrivingAccount } from '../../vault/installAccount';
import { readSecret } from '../../vault/readSecret';
import { accountTexts } from './texts';
import { createTransferActions } from './transferActions';

const RECOVERY_PHRASE = 'test test test test test test test test test test test junk';
const OTHER_RECOVERY_PHRASE =
  'abandon abandon abandon abandon abandon abandon abandon abandon abandon abandon abandon about';
const TRANSFER_FILE_PASSWORD = 'over the hills';

beforeEach(() => {
  stubPage();
  setLocale('en');
  addTexts({ account: accountTexts });
});
afterEach(() => vi.unstubAllGlobals());

type Sealed = { password: string; text: string };

/** A fake crypto worker. Its "encryption" only stores the password next to the text. */
const crypto = {
  createBackup: async (password: string, file: Blob) => ({
    ciphertext: { password, text: await file.text() },
    salt: '',
    item_count: 0,
  }),
  async openBackup(password: string, { ciphertext }: { ciphertext: Sealed }) {
    // Stands in for failed decryption. The test with a wrong password expects the user to read
    // "Wrong password or damaged file" instead of this message.
    if (ciphertext.password !== password) throw new Error('decryption failure or authentication tag mismatch');
    return new Blob([ciphertext.text]);
  },
  createAccountExport: async () => ({ kind: 'account', ciphertext: '' }),
  // Yields the account of `RECOVERY_PHRASE` whatever phrase the file was written with. That is how
  // `packOf(OTHER_RECOVERY_PHRASE)` makes a file whose phrase and account disagree.
  async openAccountExport() {
    const keys = await readSecret(RECOVERY_PHRASE);
    return { did: keys!.did, nickname: 'Ada', seedHex: keys!.quorSeedHex };
  },
};

/** A test device. With `agrees`, its user answers every question with yes. */
function openDevice({ agrees = true, saves = true, isStarting = false, did = ME } = {}) {
  // The stubs below fill these three lists, and the tests read them after an action has ended.
  const installed: ArrivingAccount[] = [];
  const files: { name: string; content: Blob }[] = [];
  const toasts: string[] = [];
  const store = messagingStore({ myQuorId: 'ada_l', contacts: [person(BEA, 'Bea')] });
  // This did decides which accounts count as the device's own, and so whether an import asks for a
  // new password.
  store.set('myIdentity', (me) => me && { ...me, did });
  const services = {
    session: isStarting ? null : { crypto },
    features: { backups: {} },
    accountVault: {
      hasVault: () => true,
      // Differs from the store's `ada_l`, so the first import test can tell which handle went into
      // the file.
      getVaultHints: () => ({ quorId: 'tmp_one' }),
      accountInVault: () => ({ quorId: 'tmp_one', wayBack: 'handle' }),
    },
    contactStore: { loadKnown: async () => ({ contacts: store.get().contacts, verified: {} }) },
    historyStore: {
      loadContacts: async () => store.get().contacts,
      loadConversations: async () => ({}),
      loadVerified: async () => ({}),
    },
    stateSaver: { save: async () => {}, saveOrFail: async () => {} },
    profileStore: { load: () => ({ avatarEmoji: '🦊' }) },
    unheard: { warning: async () => '' },
    overlays: { confirm: async () => agrees, prompt: async () => 'paper boat' },
    toast: (text: string) => toasts.push(text),
    sessionRunner: { stop: async () => {} },
    // The result has no `lacksHistory`, so the toast is the text chosen for the kind of import.
    async installAccount(account: ArrivingAccount) {
      installed.push(account);
      return { did, sameDid: false, restoredContacts: 1 };
    },
  };
  const actions = createTransferActions({
    store,
    services: services as never,
    reload: () => toasts.push('reload'),
    // Returning false stands for a user who cancels saving. `writeFile` then answers that nothing
    // was saved.
    async save(name, _type, content) {
      if (saves) files.push({ name, content: content as Blob });
      return saves;
    },
  });
  const read = (file: Blob, password = TRANSFER_FILE_PASSWORD) => actions.readFile(file, password);
  const write = (secret = RECOVERY_PHRASE) =>
    actions.writeFile(TRANSFER_FILE_PASSWORD, { secret, includeHistory: false });
  return { read, write, installed, files, toasts };
}

async function packOf(secret?: string): Promise<Blob> {
  const device = openDevice();
  await device.write(secret);
  return device.files[0]!.content;
}

test('importing an account transfer file brings the recovery phrase, handle and avatar, and the user types the account password', async () => {
  // The file was written under `ME`. On a phone with `CAL` it does not claim to be the open
  // account, so the first yes also covers the replacement and `isAgreed` is true.
  const phone = openDevice({ did: CAL });
  await phone.read(await packOf());
  expect(phone.installed).toMatchObject([
    {
      secret: RECOVERY_PHRASE,
      quorId: 'ada_l',
      password: 'paper boat',
      isAgreed: true,
      history: { contacts: [{ did: BEA }], account: { avatarEmoji: '🦊' } },
    },
  ]);
  // The file has no messages, so the notice leaves out chat history. It must come before the
  // reload, which would otherwise remove it unread.
  expect(phone.toasts).toEqual([expect.stringMatching(/^Restored number \w+ and friends/), 'reload']);
});

test('a file that contains an account changes nothing on this device if it cannot be opened or the user declines to import it', async () => {
  const pack = await packOf();
  const phone = openDevice();
  expect(await phone.read(pack, 'another one')).toEqual({ error: 'Wrong password or damaged file' });
  // A password of 5 characters gets its own answer, not the one for a wrong password.
  expect(await phone.read(pack, 'short')).toEqual({ error: 'Enter the password used when exporting' });
  // The first text is JSON that breaks off, the second is valid JSON that is no known kind of
  // file. Each has its own error.
  expect(await phone.read(new Blob(['{"ki']))).toEqual({ error: 'File content is not a valid backup' });
  expect(await phone.read(new Blob(['{}']))).toHaveProperty('error', expect.stringContaining('Unrecognized file'));
  // Declining is not a failure, so the answer has neither a notice nor an error.
  expect(await openDevice({ agrees: false }).read(pack)).toEqual({});
  expect([phone.installed, phone.toasts]).toEqual([[], []]);
});

test('a recovery phrase in an account transfer file is ignored if it belongs to another account than the file', async () => {
  const phone = openDevice();
  await phone.read(await packOf(OTHER_RECOVERY_PHRASE));
  // Instead of the foreign phrase, the account's own key is installed: 0x and 64 hex digits, which
  // are 32 bytes.
  expect(phone.installed[0]?.secret).toMatch(/^0x[0-9a-f]{64}$/);
});

test('importing a transfer file of the account that is open on this device does not change the account password', async () => {
  // The phone already holds the account that the file brings and has a vault, so `passwordFor`
  // returns undefined without asking. If it asked, the password would be "paper boat".
  const phone = openDevice({ did: (await readSecret(RECOVERY_PHRASE))!.did });
  await phone.read(await packOf());
  expect(phone.installed[0]).toHaveProperty('password', undefined);
});

test('exporting an account transfer file reports no success if the user cancelled saving or the app is still starting', async () => {
  expect(await openDevice({ saves: false }).write()).toEqual({ notice: 'The file was not saved.' });
  // Without a session, `writeFile` refuses before it encrypts or saves anything.
  expect(await openDevice({ isStarting: true }).write()).toEqual({ error: 'Export failed' });
  // The same export with nothing in its way, which shows that the two answers above come from the
  // changed options.
  expect(await openDevice().write()).toHaveProperty('notice', expect.stringContaining('downloaded'));
});
