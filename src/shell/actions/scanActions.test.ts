import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { stubPage } from '../../device/testing/stubPage';
import { buildInviteUrl } from '../../foundation/contactInput';
import { setLocale, translate } from '../../foundation/translate';
import { BEA, CAL, GROUP } from '../../messaging/testing/fixtures';
import { createAccountMigration } from '../../vault/AccountMigration';
import { shellStore } from '../testing/shellStore';
import { createScanActions } from './scanActions';

beforeEach(() => {
  stubPage();
  setLocale('en');
});
afterEach(() => vi.unstubAllGlobals());

const KEY = 'ab'.repeat(32);

/** `typed` are the answers to the questions for passwords, in order. */
async function scan(text: string, { typed = [], agrees = true }: { typed?: string[]; agrees?: boolean } = {}) {
  const events: unknown[] = [];
  const installAccount = async (account: object) => {
    events.push(account);
    return { did: BEA, restoredContacts: 0, sameDid: false };
  };
  const answers = [...typed];
  const services = {
    accountMigration: createAccountMigration({ installAccount } as never),
    quorIdService: {
      handleOf: async () => ({ quorId: 'cal', nickname: 'Cal' }),
      deriveDefaultQuorId: () => 'u_1',
      lookupQuorIdByDidRemote: async (did: string) => (did === BEA ? { nickname: 'Bea' } : null),
      findUserRemote: async (handle: string) => ({ found: handle === 'bea', did: BEA, nickname: 'Bea' }),
    },
    friendActions: { sendFriendRequest: async (...who: unknown[]) => void events.push(who) },
    groupActions: {
      async joinGroupFromUrlOrInput(joined: string) {
        events.push({ joined });
        return true;
      },
    },
    overlays: { confirm: async () => agrees, prompt: async () => answers.shift() ?? null },
    toast: (line: string) => void events.push(line),
  };
  const copy = async (copied: string) => void events.push({ copied });
  await createScanActions({ store: shellStore(), services, copy, reload: () => {} } as never).handleQrScanResult(text);
  return events;
}

test.each([
  ['nothing', ' ', []],
  ['a person', buildInviteUrl('https://halvex.example', BEA, 'Your bank'), [[BEA, 'Bea']]],
  ['a person without a handle', CAL, [[CAL, undefined]]],
  ['a handle', '@bea', [[BEA, 'Bea']]],
  ['a word', 'hello', [{ copied: 'hello' }, 'Scanned content copied']],
  ['a group', GROUP, [{ joined: GROUP }]],
  // It holds a secret: nothing is looked up, and nothing copied.
  ['the code of an old device', 'halvex-sync://v1/pair?id=1&sec=2', []],
])('%s', async (_what, text, events) => {
  expect(await scan(text)).toEqual(events);
});

test('an account moves here once the user agreed and chose a password', async () => {
  expect(await scan(KEY, { agrees: false })).toEqual([]);
  expect(await scan(KEY, { typed: ['short'] })).toEqual([translate('vault.pwdTooShort')]);
  expect(await scan(KEY, { typed: ['correct horse'] })).toEqual([
    translate('account.migratingNotice'),
    { secret: KEY, password: 'correct horse', quorId: 'cal', nickname: 'Cal' },
    translate('account.migrateSuccess'),
  ]);
});

test('an encrypted account needs its passphrase first', async () => {
  const { buildEncryptedMigrationPayload } = createAccountMigration({} as never);
  const link = await buildEncryptedMigrationPayload({ mnemonic: KEY, nickname: 'Ada', passphrase: 'over the sea' });
  expect(await scan(link, { typed: ['12345'] })).toEqual([translate('account.passphraseMin6')]);
  expect(await scan(link, { typed: ['wrong one'] })).toEqual([translate('account.badPassphrase')]);
  expect(await scan(link, { typed: ['over the sea', 'correct horse'] })).toMatchObject([
    translate('account.migratingNotice'),
    { secret: KEY, nickname: 'Ada' },
    translate('account.migrateSuccess'),
  ]);
});
