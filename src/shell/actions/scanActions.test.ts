/*
 * Runs the scan actions with the real account migration, while the vault, directory, dialogs,
 * clipboard and page reload are fakes. What the fakes are asked to do goes into one list of events
 * in the order it happens, so comparing that list shows both the outcome and its sequence. An
 * empty list means that nothing was installed, sent, joined, copied or told to the user.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { stubPage } from '../../device/testing/stubPage';
import { buildInviteUrl } from '../../foundation/contactInput';
import { setLocale, translate } from '../../foundation/translate';
import { BEA, CAL, GROUP_DID } from '../../messaging/testing/fixtures';
import { createAccountMigration } from '../../vault/AccountMigration';
import { shellStore } from '../testing/shellStore';
import { createScanActions } from './scanActions';

// Some expected toasts are written out in English below, so the locale has to be fixed.
beforeEach(() => {
  stubPage();
  setLocale('en');
});
afterEach(() => vi.unstubAllGlobals());

const TEST_ACCOUNT_PRIVATE_KEY = 'ab'.repeat(32);

/**
 * Both disk refusals make the installation throw. They differ only in whether the vault then
 * reports remnants, and this decides between a reload and an error toast.
 */
type World = { typed?: string[]; agrees?: boolean; refuses?: 'the disk' | 'the disk, half way' | 'the clipboard' };

/** Simulates that the user scans a QR code with this text. `typed`: what they type when the app asks for passwords, in this order. */
async function scan(text: string, { typed = [], agrees = true, refuses }: World = {}) {
  const events: unknown[] = [];
  const installAccount = async (account: object) => {
    if (refuses?.startsWith('the disk')) throw new DOMException('full', 'QuotaExceededError');
    events.push(account);
    return { did: BEA, restoredContacts: 0, sameDid: false };
  };
  // Each prompt takes the next answer from this copy, so the caller's array can be used for
  // several scans. Once the answers run out, a prompt returns null, as if the user had cancelled
  // it.
  const answers = [...typed];
  const services = {
    accountMigration: createAccountMigration({ installAccount } as never),
    accountVault: { hasRemnants: () => refuses === 'the disk, half way' },
    quorIdService: {
      // The scanned key carries no handle, so the handle and nickname expected for the moved
      // account come from here.
      handleOf: async () => ({ quorId: 'cal', nickname: 'Cal' }),
      deriveDefaultQuorId: () => 'u_1',
      lookupQuorIdByDidRemote: async (did: string) => (did === BEA ? { nickname: 'Bea' } : null),
      // Only "busy" leaves the question open. For "hello" the directory plainly finds nobody, so
      // the scan goes on to copy the word.
      findUserRemote: async (handle: string) =>
        handle === 'busy' ? { reason: 'unanswered' } : { found: handle === 'bea', did: BEA, nickname: 'Bea' },
    },
    friendActions: { sendFriendRequest: async (...who: unknown[]) => void events.push(who) },
    groupActions: {
      async joinGroupFromUrlOrInput(joined: string) {
        events.push({ joined });
        return true;
      },
    },
    overlays: {
      async confirm({ title, text }: { title: string; text?: string }) {
        // Questions are recorded only when copying fails, because there the dialog is the result
        // under test. Otherwise the question before an account move would appear among the
        // expected events.
        if (refuses === 'the clipboard') events.push([title, text]);
        return agrees;
      },
      prompt: async () => answers.shift() ?? null,
    },
    toast: (line: string) => void events.push(line),
  };
  async function copy(copied: string) {
    if (refuses === 'the clipboard') throw new Error('copy_failed');
    events.push({ copied });
  }
  // After a successful move the reload waits for 600 ms, by which time the events have been
  // compared. So "reload" is seen only where the action reloads at once.
  const reload = () => events.push('reload');
  await createScanActions({ store: shellStore(), services, copy, reload } as never).handleQrScanResult(text);
  return events;
}

// The invite link claims the name "Your bank", but the request must carry "Bea", the name from the
// directory. The directory has no name for Cal's DID, hence undefined. A pairing code only opens a
// sheet in the store, which is not recorded as an event.
test.each([
  ['an empty code does nothing', ' ', []],
  [
    'an invite link sends its owner a friend request',
    buildInviteUrl('https://halvex.example', BEA, 'Your bank'),
    [[BEA, 'Bea']],
  ],
  ['the DID of a person without a handle sends that person a friend request', CAL, [[CAL, undefined]]],
  ['a handle sends its owner a friend request', '@bea', [[BEA, 'Bea']]],
  [
    'a handle while the directory does not answer asks the user to try again',
    '@busy',
    ['This could not be checked. Try again in a moment'],
  ],
  ['an ordinary word copies that word', 'hello', [{ copied: 'hello' }, 'Scanned content copied']],
  ['the DID of a group joins the group', GROUP_DID, [{ joined: GROUP_DID }]],
  // This pairing code contains a secret, so the app neither looks it up in the directory nor copies it to the clipboard.
  ['the pairing code of an old device is neither looked up nor copied', 'halvex-sync://v1/pair?id=1&sec=2', []],
])('a scanned text causes the action that fits it: %s', async (_what, text, events) => {
  expect(await scan(text)).toEqual(events);
});

test('an account moves to this device only after the user has agreed and chosen a password', async () => {
  expect(await scan(TEST_ACCOUNT_PRIVATE_KEY, { agrees: false })).toEqual([]);
  expect(await scan(TEST_ACCOUNT_PRIVATE_KEY, { typed: ['short'] })).toEqual([translate('vault.pwdTooShort')]);
  expect(await scan(TEST_ACCOUNT_PRIVATE_KEY, { typed: ['correct horse'] })).toEqual([
    translate('account.migratingNotice'),
    { secret: TEST_ACCOUNT_PRIVATE_KEY, password: 'correct horse', quorId: 'cal', nickname: 'Cal' },
    translate('account.migrateSuccess'),
  ]);
});

test('after scanning a QR code, the user is told if the disk is full or if the text cannot be copied', async () => {
  const typed = ['correct horse'];
  // Drops the first event, the notice that the move has begun, which is shown before the
  // installation is tried.
  const [, ...full] = await scan(TEST_ACCOUNT_PRIVATE_KEY, { typed, refuses: 'the disk' });
  expect(full).toEqual([translate('common.storageFull')]);
  const [, ...half] = await scan(TEST_ACCOUNT_PRIVATE_KEY, { typed, refuses: 'the disk, half way' });
  // The disk was full after a part of the new account had been stored. The former account is gone already, so the page reloads, and the
  // next start of the app stores the rest of the new account.
  expect(half).toEqual(['reload']);
  expect(await scan('hello', { refuses: 'the clipboard' })).toEqual([['This could not be copied', 'hello']]);
});

test('scanning an encrypted account asks for its passphrase first', async () => {
  const { buildEncryptedMigrationPayload } = createAccountMigration({} as never);
  // The link is built by the real encryption, so the wrong passphrase below truly fails to decrypt
  // it.
  const link = await buildEncryptedMigrationPayload({
    mnemonic: TEST_ACCOUNT_PRIVATE_KEY,
    nickname: 'Ada',
    passphrase: 'over the sea',
  });
  expect(await scan(link, { typed: ['12345'] })).toEqual([translate('account.passphraseMin6')]);
  expect(await scan(link, { typed: ['wrong one'] })).toEqual([translate('account.badPassphrase')]);
  // The first answer unlocks the scanned account, and the second becomes the password on this
  // device.
  expect(await scan(link, { typed: ['over the sea', 'correct horse'] })).toMatchObject([
    translate('account.migratingNotice'),
    { secret: TEST_ACCOUNT_PRIVATE_KEY, nickname: 'Ada' },
    translate('account.migrateSuccess'),
  ]);
});
