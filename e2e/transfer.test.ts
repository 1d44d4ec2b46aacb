/** Tests moving an account to a new phone by file or by code, with its friends, groups and messages. */
import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import type { Did } from '../src/foundation/records';
import { decodeEnvelope } from '../src/protocol/messageEnvelope';
import { deriveDid } from '../src/vault/seedDerivation';
import { appIn } from './appInPage';
import {
  doubleClick,
  openRestore,
  openSettings,
  passOnboarding,
  passWelcome,
  reload,
  revealWords,
  signOut,
  signUp,
  TEST_ACCOUNT_PASSWORD,
  unlock,
} from './steps';
import { type Person, startAppForFile } from './testApp';
import { putIntoPhone } from './testPhone';
import {
  answer,
  arrives,
  contentOf,
  exportFile,
  filePassword,
  readFile,
  TEST_TRANSFER_FILE_PASSWORD,
  typeAnswer,
  writeFile,
} from './transferFile';

/**
 * One app and one gateway serve the whole file, so accounts and recorded frames pile up from test
 * to test. The first test signs up `new_a`, whose DID the last test looks up at the gateway, so
 * keep their order.
 */
const app = await startAppForFile();

const chats = (page: Page) => page.getByRole('heading', { name: /^Chats/ });
/**
 * Picks the parts of an account that must survive a move, in a form that `toEqual` can compare
 * between two devices. Names are sorted, so the order of the contacts doesn't matter. The page
 * must already have an identity, or reading `did` throws.
 */
const stateOf = async (page: Page) =>
  (await appIn(page)).evaluate(({ store }) => {
    const { myIdentity, myQuorId, myAvatarPhoto, contacts, groups } = store.get();
    return {
      did: myIdentity!.did,
      nickname: myIdentity!.nickname,
      quorId: myQuorId,
      photo: myAvatarPhoto?.cid,
      friends: contacts.map(({ name }) => name).sort(),
      inviteLinks: groups.map(({ inviteLink }) => inviteLink?.token),
    };
  });
/**
 * Stored texts are envelopes, so they are decoded here, outside the page, to get what the user
 * typed. System rows are left out, and a conversation that doesn't exist yet gives an empty list,
 * which lets `expect.poll` begin before the first message is there.
 */
async function textsOf(page: Page, did: Did): Promise<string[]> {
  const rows = await (await appIn(page)).evaluate(({ store }, did) => store.get().conversations[did] ?? [], did);
  return rows.flatMap(({ text, isSystem }) => (isSystem ? [] : [decodeEnvelope(text).body]));
}
/**
 * Sends the texts one after another, waiting for each, because the tests compare the whole list in
 * order.
 */
const write = async ({ page }: Person, did: Did, ...bodies: string[]) =>
  (await appIn(page)).evaluate(
    async ({ services }, { did, bodies }) => {
      for (const body of bodies) await services.messageSender.send(did, { body });
    },
    { did, bodies },
  );

test('a new user sees the introduction once, must finish it after a reload, and must choose a display name', async () => {
  const { page } = await app.newDevice('new_a');
  await passWelcome(page);
  await page.getByLabel('QuorID Username').fill('new_a');
  await page.getByRole('button', { name: 'Next: name and password' }).click();
  await page.getByLabel('Local Password').fill(TEST_ACCOUNT_PASSWORD);
  await page.getByLabel('Confirm Password').fill(TEST_ACCOUNT_PASSWORD);
  await page.getByRole('button', { name: 'Complete Registration' }).click();
  const next = page.getByRole('button', { name: 'Next', exact: true });
  await doubleClick(next);
  await next.click();
  const name = page.getByLabel('Display name');
  // A name of this form is refused: Enter must bring up the request for an own nickname instead of
  // finishing the introduction.
  await name.fill('QuorUser-1a2b');
  await page.keyboard.press('Enter');
  await page.getByText('Pick your own nickname').waitFor();
  // The introduction is still unfinished here, so it must come back after this reload. Once it is
  // passed, the second reload below must not show it again.
  await page.reload();
  await passOnboarding(page);
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await reload(page);
  // This click succeeds only if nothing covers the page.
  await page.getByRole('button', { name: 'Me', exact: true }).click();
});

test('a transfer file brings the whole account to a new phone; after a wrong password, nothing changes there', async () => {
  const [ada, ben] = await app.twoUsers();
  const [me, friend] = [await stateOf(ada.page), await stateOf(ben.page)];
  // Gives the account a photo and a group, so that the move has more to carry than friends and
  // texts. The group's id is kept, because the new phone must later rename this same group.
  const group = await (await appIn(ada.page)).evaluate(async ({ store, services }, friend) => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 80, height: 80 });
    canvas.getContext('2d')!.fillRect(0, 0, 40, 80);
    const picture = await new Promise<Blob | null>((done) => canvas.toBlob(done));
    await services.profilePhoto.choose(new File([picture!], 'me.png', { type: 'image/png' }));
    await services.groupActions.handleCreateGroup('Trip', [friend]);
    services.threads.exitThreadView();
    return store.get().groups[0]!.id;
  }, friend.did);
  const lines = Array.from({ length: 24 }, (_, i) => `line ${i + 1}`);
  await write(ada, friend.did, ...lines);
  // The photo's `cid` may appear some time after the picture was chosen. Without this wait,
  // `before` could be recorded without a photo, and the comparisons on the new phones would prove
  // less.
  await expect.poll(async () => (await stateOf(ada.page)).photo).toBeTruthy();
  await openSettings(ada.page, 'Transfer & restore');

  // Export a transfer file without chats, and import it on the same device. This must not delete the chats there.
  const small = await writeFile(ada.page);
  await arrives(ada.page, () => readFile(ada.page, small));
  await expect.poll(() => textsOf(ada.page, friend.did)).toEqual(lines);
  await openSettings(ada.page, 'Transfer & restore');
  const file = await writeFile(ada.page, { history: true });
  const before = await stateOf(ada.page);
  // From here on the account lives only in `file`. The old device is closed before another one
  // takes over, so what the new phones show can't come from a page of Ada's that is still running.
  await ada.context.close();

  // On a phone that was never used, the first screen accepts the transfer file.
  const empty = await app.newDevice('empty');
  await openRestore(empty.page);
  // Starts to wait before the click, because an event that fires before anyone listens is lost.
  // The same order is needed for the download and the other file chooser below.
  const chooser = empty.page.waitForEvent('filechooser');
  await empty.page.getByRole('button', { name: /^Open a transfer file/ }).click();
  await (await chooser).setFiles({ name: 'pack.json', mimeType: 'application/json', buffer: file });
  await empty.page.getByLabel('Password of the file').fill('another password');
  await empty.page.getByLabel('Account password').fill(TEST_ACCOUNT_PASSWORD);
  await empty.page.keyboard.press('Enter');
  await empty.page.getByRole('alert').getByText('Wrong password or damaged file').waitFor();
  // Only the password of the file is typed again. The account password must still be in its field
  // after the failed attempt.
  await empty.page.getByLabel('Password of the file').fill(TEST_TRANSFER_FILE_PASSWORD);
  await empty.page.keyboard.press('Enter');
  await chats(empty.page).waitFor();
  await expect.poll(() => stateOf(empty.page)).toEqual(before);
  expect(await textsOf(empty.page, friend.did)).toEqual(lines);
  await empty.context.close();

  const phone = await app.newDevice('tmp_one');
  const { page } = phone;
  // The temporary account gets a different password from the account in the file. This shows which
  // of the two the app asks for during the import and which one unlocks the phone afterwards.
  await signUp(page, 'tmp_one', 'paper boat');
  const temporary = await stateOf(page);
  await openSettings(page, 'Transfer & restore');
  await readFile(page, file, 'another password');
  await page.getByRole('alert').getByText('Wrong password or damaged file').waitFor();
  expect(await stateOf(page)).toEqual(temporary);

  await arrives(page, async () => {
    await readFile(page, file);
    await typeAnswer(page, /^Password of the account that moves here/, TEST_ACCOUNT_PASSWORD);
  });
  await chats(page).waitFor();
  // The group's invite link appears only after the group's log was read, so retry.
  await expect.poll(() => stateOf(page)).toEqual(before);
  expect(await textsOf(page, friend.did)).toEqual(lines);
  // Ben still writes to the same DID, so this text arrives only if his app can reach the account
  // on its new phone.
  await write(ben, me.did, 'is that you?');
  await expect.poll(() => textsOf(page, friend.did)).toEqual([...lines, 'is that you?']);
  // A group without the `isProvisional` mark counts as whole. While the mark is there, its value
  // is returned and the poll goes on.
  await expect
    .poll(async () => (await appIn(page)).evaluate(({ store }) => store.get().groups[0]?.isProvisional ?? 'whole'))
    .toBe('whole');
  // Uses the id from the old phone. Ben must see the new name, so the moved account can still act
  // in the group and not just show it.
  await (await appIn(page)).evaluate(({ services }, id) => services.groupActions.handleRenameGroup(id, 'Alps'), group);
  await ben.page.getByRole('main').getByText('Alps', { exact: true }).waitFor();

  await signOut(page);
  await unlock(page);
  expect(await stateOf(page)).toMatchObject({ did: me.did, quorId: 'ada_l' });
  await openSettings(page, 'Transfer & restore');
  // The recovery words must have moved too: the DID derived from them has to be that of the moved
  // account, not of the temporary one.
  expect(await deriveDid(await revealWords(page))).toBe(me.did);
});

test('a saved picture of a QR code restores the account, and friends who did not fit into the code are loaded from the gateway', async () => {
  const cal = await app.newUser('cal_m');
  const { page } = cal;
  const isCopied = await (await appIn(page)).evaluate(({ store, services }) => {
    // Makes 61 contacts, the first of them an unconfirmed stranger. The numbers 10 to 70 have two
    // digits each, so repeating them 16 times gives 32 digits and a different DID for each
    // contact.
    const friends = Array.from({ length: 61 }, (_, i) => ({
      did: `did:quor:${String(i + 10).repeat(16)}`,
      name: i ? `friend ${i}` : 'stranger',
      unconfirmed: !i || undefined,
    }));
    store.set('contacts', (all) => [...all, ...friends]);
    // The copy must be at the gateway before this device closes, since the code can't carry all
    // the friends.
    return services.accountCopy.sync();
  });
  expect(isCopied).toBe(true);
  await openSettings(page, 'Transfer & restore');
  await page.getByRole('checkbox', { name: /I understand the risk/ }).check();
  await page.getByLabel('Pairing password').fill('card password');
  await page.getByRole('button', { name: 'Show Migration QR' }).click();
  await page.getByLabel('Enter your local password').fill(TEST_ACCOUNT_PASSWORD);
  await page.keyboard.press('Enter');
  const card = page.getByRole('dialog', { name: 'Face-to-Face Migration' });
  const carried = Number((await card.getByText(/^✓ \d+ contact/).innerText()).match(/\d+/)![0]);
  expect(carried).toBeGreaterThanOrEqual(4);
  await card.getByText(`The code has room for ${carried} friends.`).waitFor();
  const download = page.waitForEvent('download');
  await card.getByRole('button', { name: /^Save the encrypted pass card/ }).click();
  const buffer = await contentOf(await download);
  await cal.context.close();

  const phone = await app.newDevice('tmp_two');
  await signUp(phone.page, 'tmp_two', 'paper boat');
  await openSettings(phone.page, 'Transfer & restore');
  await phone.page.getByRole('button', { name: 'Scan migrate QR' }).click();
  const chooser = phone.page.waitForEvent('filechooser');
  await phone.page.getByRole('button', { name: 'Select from Album' }).click();
  await (await chooser).setFiles({ name: 'card.png', mimeType: 'image/png', buffer });
  await phone.page.getByLabel('Enter the pairing password').fill('card password');
  await phone.page.keyboard.press('Enter');
  await phone.page.getByText('Migration beacon detected').waitFor();
  await phone.page.getByLabel('Password of the account that moves here').fill(TEST_ACCOUNT_PASSWORD);
  await arrives(phone.page, async () => {
    await phone.page.getByRole('button', { name: 'Import Mnemonic / Key' }).click();
    await answer(phone.page, 'OK');
  });
  await passOnboarding(phone.page);
  expect(await stateOf(phone.page)).toMatchObject({ quorId: 'cal_m', nickname: 'cal_m' });
  // 60 is the 61 added contacts without the stranger. The number is polled, because friends who
  // were not in the code arrive later.
  await expect.poll(async () => (await stateOf(phone.page)).friends.length).toBe(60);
  expect((await stateOf(phone.page)).friends).not.toContain('stranger');
});

test('a transfer file needs the password even if the vault is open, and the app says so if the phone did not save the file', async () => {
  const { page, context } = await app.newUser('dee_o');
  await putIntoPhone(page, {});
  // The simulated phone exists only from the next load on. The simulated `saveAndShareFile`
  // answers with an empty object, which the app must not take for a saved file.
  await page.reload();
  await (await appIn(page)).evaluate(
    ({ services }, password) => services.gateActions.unlock(password),
    TEST_ACCOUNT_PASSWORD,
  );
  await openSettings(page, 'Transfer & restore');
  await exportFile(page);
  await page.getByRole('alert').getByText('Could not be saved.').waitFor();
  // The password must stay in its field after the failure, so that the user can try again without
  // typing it anew.
  expect(await filePassword(page).inputValue()).toBe(TEST_TRANSFER_FILE_PASSWORD);
  await context.close();
});

test('all friends are informed of the new phone, even if the connection breaks and the page closes after the first friend was informed', async () => {
  const names = ['ada_l', 'ben_k', 'cal_m', 'dee_o', 'eve_p', 'new_a'];
  const friends = await Promise.all(
    names.map(async (name) => {
      const { did } = (await (await fetch(`${app.origin}/quorid/${name}`)).json()) as { did: Did };
      return { did, name };
    }),
  );
  const fay = await app.newUser('fay_w');
  await (await appIn(fay.page)).evaluate(({ store }, friends) => store.set('contacts', friends), friends);
  await openSettings(fay.page, 'Transfer & restore');
  const file = await writeFile(fay.page);
  await fay.context.close();

  const { page, context } = await app.newDevice('tmp_six');
  await signUp(page, 'tmp_six');
  await openSettings(page, 'Transfer & restore');
  // Lists the recipient of each `SESSION_RESET` frame, with repeats, so that telling a friend
  // twice can be noticed. Frames of earlier tests are included, which is why the checks below
  // start from `before`.
  const told = () =>
    app.gateway.frames.flatMap(({ data }) => {
      const envelope = data.envelope as { type?: string; recipient_did: Did } | undefined;
      return envelope?.type === 'SESSION_RESET' ? envelope.recipient_did : [];
    });
  const before = told().length;
  // Cut the connection as soon as the first friend was told about the new phone. Closing the page instead could take so long that all
  // friends are told.
  async function cutAfterTheFirst() {
    await expect.poll(() => told().length, { interval: 5 }).toBeGreaterThan(before);
    // Connections are refused before the current ones are cut. In the other order, the page could
    // connect again at once and inform the remaining friends.
    app.gateway.switches.refuseConnections = true;
    app.gateway.cut();
  }
  // Not awaited yet: it has to watch the frames while the import below is running.
  const cut = cutAfterTheFirst();
  await arrives(page, async () => {
    await readFile(page, file);
    await typeAnswer(page, /^Password of the account that moves here/, TEST_ACCOUNT_PASSWORD);
  });
  await cut;
  await page.close();
  app.gateway.switches.refuseConnections = false;
  // Fewer than six notices prove that the work was really interrupted. Otherwise the rest of the
  // test would show nothing about resuming it.
  expect(told().length - before).toBeLessThan(friends.length);
  // A new page in the same context has the same browser storage, so the app must find out from
  // there which friends it still has to inform.
  const next = await context.newPage();
  await next.goto(app.origin);
  // Only the friend who was being told about the new phone when the connection broke may be told twice.
  await expect.poll(() => new Set(told().slice(before))).toEqual(new Set(friends.map(({ did }) => did)));
  expect(told().length - before).toBeLessThanOrEqual(friends.length + 1);
});
