/**
 * The page is closed before each single write to the disk. Account and contacts must survive, and a signed-out device must not contain
 * readable data.
 */
import { expect, test, vi } from 'vitest';
import { deviceSettings } from '../device/deviceSettings';
import { isContactListDue } from '../foundation/pendingDeviceTransfer';
import type { Contact } from '../foundation/records';
import { BLOCKLIST_KEY, blockPeer, saveBlocklist } from '../messaging/contacts/blocklist';
import { readBackupPayload } from '../messaging/stored/backupStore';
import { ProfileStore } from '../messaging/stored/profileStore';
import { generate12Words } from './seedDerivation';
import { type Page, setUpTestDevices } from './testing/testDevices';

const person = (letter: string, name: string): Contact => ({ did: `did:quor:${letter.repeat(32)}`, name });
const [bob, cal, dee] = [person('b', 'Bob'), person('c', 'Cal'), person('d', 'Dee')];

const { newDevice } = setUpTestDevices();

let handles = 0;
const now = () => Date.now();
const add = (page: Page, ...friends: Contact[]) => page.setFriends((all) => [...all, ...friends]);

/** Ann has the friends Bob and Cal, and has blocked Dee. The contact list at the gateway only contains Bob. */
async function createAnn() {
  const device = newDevice();
  const [phrase, quorId] = [generate12Words(), `ann_${++handles}`];
  const page = await device.start();
  await page.installAccount({ secret: phrase, quorId, password: 'first one', isNew: true });
  page.enter();
  await add(page, bob);
  await page.online();
  await add(page, cal, dee);
  await page.setFriends((all) => all.filter(({ did }) => did !== dee.did));
  saveBlocklist(blockPeer([], dee.did, dee.name));
  await page.chat();
  return { device, phrase, quorId, page };
}
type Ann = Awaited<ReturnType<typeof createAnn>>;

const byWords = (page: Page, { phrase, quorId }: Ann, password: string) =>
  page.installAccount({ secret: phrase, quorId, password, isNewPassword: true });

async function expectAll(page: Page, what: string) {
  expect(await page.friends(), what).toEqual(['Bob', 'Cal']);
  expect(page.blocked(), what).toEqual(['Dee']);
}

const endings: [
  what: string,
  passwords: string[],
  prepare: (page: Page, ann: Ann) => Promise<unknown>,
  act: (page: Page, ann: Ann) => Promise<unknown>,
][] = [
  ['signing out', ['first one'], async () => {}, (page) => page.signOut()],
  ['signing in', ['first one'], (page) => page.signOut(), (page) => page.unlock('first one')],
  [
    'installing the account again with a new password, after signing out',
    ['first one', 'another'],
    (page) => page.signOut(),
    (page, ann) => byWords(page, ann, 'another'),
  ],
  [
    'installing the account again with a new password, while signed in',
    ['first one', 'another'],
    async () => {},
    (page, ann) => byWords(page, ann, 'another'),
  ],
];

test.each(endings)(
  'no contacts are lost if the page is closed while the user signs in or out, or installs the account again: %s',
  async (_what, passwords, prepare, act) => {
    for (let writes = 0; ; writes++) {
      const ann = await createAnn();
      const { device } = ann;
      let page = await device.start();
      await prepare(page, ann);
      page = await device.start(writes);
      await act(page, ann).catch(() => {});
      const isOver = !page.isDead();

      const what = `ended before write ${writes + 1}`;
      page = await device.start();
      if (page.did()) await expectAll(page, what);
      else expect(await device.remnants(), what).toEqual([]);
      let opened = '';
      for (const password of passwords)
        if (
          await page.unlock(password).then(
            () => true,
            () => false,
          )
        )
          opened = password;
      expect(passwords, what).toContain(opened);
      await expectAll(page, what);
      expect(await page.online(), what).toBe(true);

      // On another device, handle and password must restore all contacts.
      const other = await newDevice().start();
      const restored = await other.gateActions.restore({
        text: '',
        quorId: ann.quorId,
        nickname: '',
        password: opened,
        confirmPassword: '',
      });
      expect(restored, what).toHaveProperty('data');
      other.enter();
      await other.online();
      await expectAll(other, what);
      if (isOver) break;
      expect(writes).toBeLessThan(40);
    }
  },
);

test('if the storage does not respond and the user restores the account by recovery phrase with a new password, the chats are kept', async () => {
  const ann = await createAnn();
  // The user sees the sign-in screen, because the storage did not respond.
  let page = await ann.device.start(undefined, { running: () => null });
  await byWords(page, ann, 'another');
  page = await ann.device.start();
  expect(await ann.device.remnants()).toContain('halvex_history_v1:test');
  await expectAll(page, 'by words');
  await page.unlock('another');
  await expect(page.unlock('first one')).rejects.toThrow('Incorrect password');
});

test('if the device has no space for the list of blocked people, signing in fails, and signing in again restores that list', async () => {
  const ann = await createAnn();
  await (await ann.device.start()).signOut();
  let page = await ann.device.start();
  const { setItem } = localStorage;
  localStorage.setItem = (key, value) => {
    if (key === BLOCKLIST_KEY) throw new DOMException('full', 'QuotaExceededError');
    setItem(key, value);
  };
  await expect(page.unlock('first one')).rejects.toThrow();
  page = await ann.device.start();
  expect(page.did()).toBe(null);
  await page.unlock('first one');
  await expectAll(page, 'with room again');
});

test('if the page is closed while everything is being erased, the next start of the app erases the rest', async () => {
  for (let writes = 1; ; writes++) {
    const { device } = await createAnn();
    const page = await device.start(writes);
    await page.erase();
    const isOver = !page.isDead();
    const next = await device.start();
    const what = `ended before write ${writes + 1}`;
    expect([next.accountVault.hasVault(), next.accountVault.hasRemnants()], what).toEqual([false, false]);
    expect(await device.remnants(), what).toEqual([]);
    if (isOver) break;
    expect(writes).toBeLessThan(40);
  }
});

test('a new name and picture reach all devices, even if the user had not entered the password since the page was loaded', async () => {
  const ann = await createAnn();
  const avatarRef = { type: 'media_v1', cid: 'c', mime: 'image/jpeg', size: 1, name: 'a', key: 'k', iv: 'i' } as const;
  let page = await ann.device.start();
  const rename = (nickname: string) => {
    ProfileStore.choose({ avatarRef, nickname });
    page.accountVault.rename(nickname);
  };
  rename('Ann Miller');
  await page.online();
  const mine = () => [ProfileStore.load().nickname, ProfileStore.load().avatarRef?.cid];

  const phone = newDevice();
  page = await phone.start();
  const typed = { text: '', quorId: ann.quorId, nickname: '', password: 'first one', confirmPassword: 'first one' };
  expect(await page.gateActions.restore(typed)).toHaveProperty('data');
  page.enter();
  // Friends are not told about the new device before the contact list has arrived.
  expect(isContactListDue()).toBe(true);
  await page.online();
  expect([mine(), isContactListDue()]).toEqual([['Ann Miller', 'c'], false]);
  // The user chooses the first name while the clock is a day ahead, and the second one after the clock was corrected.
  const clock = vi.spyOn(Date, 'now').mockReturnValue(now() + 86_400_000);
  rename('Ann Jones');
  clock.mockRestore();
  await page.online();
  rename('Ann Smith');
  await page.online();
  await page.signOut();
  await page.unlock('first one');
  expect(mine()).toEqual(['Ann Smith', 'c']);

  page = await ann.device.start();
  await page.online();
  expect(mine()).toEqual(['Ann Smith', 'c']);
  page = await newDevice().start();
  await byWords(page, ann, 'another');
  page.enter();
  await page.online();
  expect(mine()).toEqual(['Ann Smith', 'c']);
});

test('after an interrupted installation, the app knows whether chats are missing, and installing the account again adds them', async () => {
  const TEST_CHAT_STORAGE_KEY = 'halvex_history_v1:test';
  const history = readBackupPayload({
    contacts: [bob],
    conversations: { [bob.did]: [{ id: 1_700_000_000_000, senderDid: bob.did, text: 'hello' }] },
  })!;
  const account = { secret: generate12Words(), quorId: `eve_${++handles}`, password: 'second one', history };
  for (let writes = 0; ; writes++) {
    const device = newDevice();
    const what = `ended before write ${writes + 1}`;
    const open = async (writesLeft?: number) => {
      const page: Page = await device.start(writesLeft, {
        async restoreHistory() {
          await page.chat();
          return { messages: 1, contacts: 0 };
        },
      });
      return page;
    };
    let page = await open();
    await page.installAccount({ secret: generate12Words(), quorId: 'tmp', password: 'first one', isNew: true });
    page = await open(writes);
    await page.installAccount({ ...account, isAgreed: true }).catch(() => {});
    const isOver = !page.isDead();

    page = await open();
    if (page.accountVault.getVaultHints()?.quorId !== 'tmp') {
      // The introduction to the app is not shown again.
      expect(deviceSettings.isWelcomed.get(), what).toBe(true);
      if (!page.did()) await page.unlock('second one');
      const hasChats = (await device.remnants()).includes(TEST_CHAT_STORAGE_KEY);
      expect(page.accountVault.lacksHistory(), what).toBe(!hasChats);
      // After the user has set a new password, the app still knows that older chats are missing on this device.
      await page.installAccount({ secret: account.secret, quorId: account.quorId, password: 'third one' });
      expect(page.accountVault.lacksHistory(), what).toBe(!hasChats);
    }
    await page.installAccount({ ...account, isAgreed: true });
    expect(await device.remnants(), what).toContain(TEST_CHAT_STORAGE_KEY);
    expect([page.accountVault.lacksHistory(), page.accountVault.chatsSince()], what).toEqual([false, 0]);
    if (isOver) break;
    expect(writes).toBeLessThan(60);
  }
});
