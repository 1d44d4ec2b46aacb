/** Tests one account on several devices: which device receives messages, and what the Me tab says about the others. */
import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import { appIn } from './appInPage';
import {
  acceptFriend,
  askToBeFriend,
  befriend,
  leaveThread,
  makeGroup,
  message,
  openRestore,
  openSettings,
  openThread,
  restoreByHandle,
  write,
} from './steps';
import { startAppForFile } from './testApp';

const app = await startAppForFile();

const framesOf = (kind: string) => app.gateway.frames.filter(({ action }) => action === kind).length;
/** Number of new encrypted sessions that were announced to friends. An envelope that was sent again counts once. */
const resets = () => {
  const envelopes = app.gateway.frames.map(({ data }) => data.envelope as { type?: string } | undefined);
  return new Set(envelopes.flatMap((one) => (one?.type === 'SESSION_RESET' ? JSON.stringify(one) : []))).size;
};
/** The keys that each device has published. Every device has its own. */
const publishedKeys = () =>
  app.gateway.frames.flatMap(({ did, data }) =>
    data.bundle ? [`${did} ${(data.bundle as { prekey: string }).prekey}`] : [],
  );

test('messages go only to the device that the user has used last', async () => {
  const [[laptop, ben], cal] = await Promise.all([app.twoUsers(), app.newUser('cal_m')]);
  const name = laptop.name;
  const did = await (await appIn(laptop.page)).evaluate(({ store }) => store.get().myIdentity!.did);
  const [ofLaptop] = publishedKeys().filter((key) => key.startsWith(did));
  const fromLaptop = () => publishedKeys().filter((key) => key === ofLaptop).length;
  const phone = await app.newDevice('phone');
  await openRestore(phone.page);
  await restoreByHandle(phone.page, name);
  for (const { page } of [laptop, phone]) await page.getByText('Your account is online on 2 devices').waitFor();
  // The new device has told the friend's app that it begins a new encrypted session.
  await expect.poll(resets).toBe(1);
  await askToBeFriend(cal.page, name);
  await laptop.page.getByRole('dialog', { name: 'New friends' }).getByRole('button', { name: 'Close' }).click();
  await acceptFriend(phone.page, cal.name);
  await leaveThread(phone.page);

  await openThread(ben.page, name);
  const lastStatus = async () =>
    (await appIn(ben.page)).evaluate(({ store }, did) => store.get().conversations[did]!.at(-1)!.status, did);
  for (const device of [laptop, phone]) {
    await openThread(device.page, ben.name);
    await write(device.page, `from the ${device.name}`);
    await message(ben.page, `from the ${device.name}`).waitFor();
    const answers = Array.from({ length: 10 }, (_, i) => `${device.name} ${i}`);
    // Send these messages by the app's service, because the composer refuses so many messages in such a short time.
    await (await appIn(ben.page)).evaluate(
      async ({ services }, { did, answers }) => {
        for (const body of answers) await services.messageSender.send(did, { body });
      },
      { did, answers },
    );
    for (const body of answers) await message(device.page, body).waitFor();
    // The friend's app answers the device that it heard from last. So wait for this device's last receipt before using the other one.
    await expect.poll(lastStatus).toBe('read');
  }
  expect(resets()).toBe(1);

  await phone.page.close();
  const [published, logins] = [fromLaptop(), framesOf('Presence')];
  app.gateway.cut(did);
  await expect.poll(() => framesOf('Presence')).toBeGreaterThan(logins);
  await write(ben.page, 'copper kettle');
  await openThread(cal.page, name);
  await write(cal.page, 'a first word');
  phone.page = await phone.context.newPage();
  await phone.page.goto(app.origin);
  for (const [friend, text] of [
    [ben, 'copper kettle'],
    [cal, 'a first word'],
  ] as const) {
    await openThread(phone.page, friend.name);
    await message(phone.page, text).waitFor();
    await leaveThread(phone.page);
  }
  expect([resets(), fromLaptop()]).toEqual([1, published]);
  await phone.page.close();

  await laptop.page.getByRole('log').click();
  await write(ben.page, 'blue door');
  await message(laptop.page, 'blue door').waitFor();
  // The friend who was accepted on the phone is in the laptop's contact list, too.
  await leaveThread(laptop.page);
  await openThread(laptop.page, cal.name);
});

test('while new messages go to the user’s phone, the user’s other device says so at each of these chats, and shows none as unread', async () => {
  const eli = await app.newUser('eli_s');
  const fin = await app.newUser('fin_s');
  await befriend(eli, fin);
  await makeGroup(eli.page, 'Weekly', [fin.name]);
  await leaveThread(eli.page);
  // Store the latest list of friends in the gateway's copy of the account, because the new device reads it from there.
  await (await appIn(eli.page)).evaluate(({ services }) => services.accountCopy.sync());
  const before = resets();
  const phone = await app.newDevice('phone of eli_s');
  await openRestore(phone.page);
  await phone.page.getByText('private messages and calls come to this device').waitFor();
  await restoreByHandle(phone.page, eli.name);
  for (const { page } of [eli, phone])
    await page.getByText(/Private messages and calls reach only the one that you signed in on/).waitFor();
  await expect.poll(resets).toBe(before + 1);
  const row = (page: Page, name: string) => page.getByRole('main').getByRole('listitem').filter({ hasText: name });
  const goesOn = (name: string) => row(eli.page, name).getByText('More on your other device').waitFor();
  const unread = () => eli.page.getByRole('img', { name: /unread/ }).count();

  // The phone is offline, so the message waits at the gateway. Only the phone can decrypt it, so the user's other device shows "More on
  // your other device".
  await phone.page.close();
  await eli.page.getByText('Your account is online on 2 devices').waitFor({ state: 'detached' });
  await openThread(fin.page, eli.name);
  await write(fin.page, 'to the phone');
  phone.page = await phone.context.newPage();
  await phone.page.goto(app.origin);
  await row(phone.page, fin.name).getByText('to the phone').waitFor();
  await goesOn(fin.name);
  await eli.page.reload();
  await goesOn(fin.name);
  await leaveThread(fin.page);
  await openThread(fin.page, 'Weekly');
  await write(fin.page, 'to everybody');
  await goesOn('Weekly');
  expect(await unread()).toBe(0);

  // A friend's next message goes to the device from which the user has answered last.
  await leaveThread(fin.page);
  await openThread(fin.page, eli.name);
  for (const { name, page } of [eli, phone]) {
    await openThread(page, fin.name);
    await write(page, `from ${name}`);
    await message(fin.page, `from ${name}`).waitFor();
    await leaveThread(page);
    await write(fin.page, `to ${name}`);
    await row(page, fin.name).getByText(`to ${name}`).waitFor();
    // Wait until this device has sent everything, because friends send their next message to the device from which the last signal came.
    await fin.page.locator('[data-msg-id]').last().getByRole('img', { name: 'Delivered' }).waitFor();
  }
  await goesOn(fin.name);
});

test('a user whose online status is hidden stays hidden on a new device, and no friend sees that device come online', async () => {
  const [eve, fay] = await Promise.all([app.newUser('eve_p'), app.newUser('fay_w')]);
  await befriend(eve, fay);
  await openSettings(eve.page, 'Online status');
  await eve.page.getByRole('radio', { name: /^Hidden/ }).click();
  // Wait until the gateway's copy of the account says that the user's online status is hidden.
  await (await appIn(eve.page)).evaluate(({ services }) => services.accountCopy.followPeople());
  const friend = await appIn(fay.page);
  await fay.page.waitForFunction(({ store }) => !Object.keys(store.get().presenceByDid).length, friend);
  const seen = await friend.evaluateHandle(({ store }) => {
    const seen: string[] = [];
    store.subscribe(() => seen.push(...Object.values(store.get().presenceByDid)));
    return seen;
  });

  const phone = await app.newDevice('another phone');
  await openRestore(phone.page);
  await restoreByHandle(phone.page, eve.name);
  await openThread(phone.page, fay.name);
  await write(phone.page, 'only by my words');
  await openThread(fay.page, eve.name);
  await message(fay.page, 'only by my words').waitFor();
  expect(await seen.jsonValue()).toEqual([]);
  await leaveThread(phone.page);
  await openSettings(phone.page, 'Online status');
  await phone.page.getByRole('radio', { name: /^Hidden/, checked: true }).waitFor();
});

const dialogOf = (page: Page) => page.getByRole('dialog', { name: 'Sync across your devices' });
async function openPairing(page: Page) {
  await page.getByRole('button', { name: 'Scan to sync devices' }).click();
  await dialogOf(page)
    .getByRole('tab', { name: /^Pair a new device/ })
    .click();
}
const pairedOf = (page: Page) => dialogOf(page).getByRole('listitem').getByRole('strong').allInnerTexts();

test('all signed-in devices are listed, and a device that was logged out does not return to the list; two devices can be paired by an invite', async () => {
  const { page, context } = await app.newUser('dee_o');
  await page.evaluate(() => {
    const old = {
      deviceId: 'dev_old',
      deviceName: 'Old tablet',
      platform: 'ios',
      lastActiveAt: Date.now() - 5_400_000,
    };
    localStorage.setItem('halvex_paired_devices_v1', JSON.stringify([old]));
  });
  const other = await context.newPage();
  await other.goto(app.origin);
  for (const one of [page, other]) {
    await openSettings(one, 'Devices and security');
    await one.getByRole('button', { name: 'Logged-in Devices' }).click();
  }
  const rows = (one: Page) => one.getByRole('dialog', { name: 'Logged-in Devices' }).getByRole('listitem');
  await expect
    .poll(() => rows(page).allInnerTexts())
    .toEqual([expect.stringContaining('Current Device'), expect.stringMatching(/Old tablet[\s\S]*1 h ago/)]);
  for (const answer of ['Cancel', 'Log Out']) {
    await expect.poll(() => rows(other).count()).toBe(2);
    await rows(page).getByRole('button').click();
    await page.getByRole('alertdialog').getByRole('button', { name: answer }).click();
  }
  for (const one of [page, other]) {
    await expect.poll(() => rows(one).count()).toBe(1);
    await one.getByRole('button', { name: 'Close' }).click();
    await openPairing(one);
    await dialogOf(one)
      .getByText(/^Demonstration: .* do not wipe an old phone/)
      .waitFor();
  }

  const code = (one: Page) =>
    dialogOf(one)
      .getByRole('status')
      .filter({ hasText: /^\d{6}$/ });
  for (let round = 0; round < 2; round++) {
    await dialogOf(page).getByRole('button', { name: 'Create pairing invite' }).click();
    const invite = await dialogOf(page).locator('code').innerText();
    await dialogOf(other)
      .getByRole('radio', { name: /^Computer or new device/ })
      .click();
    const field = dialogOf(other).getByLabel('Enter or paste the invite from the phone');
    await field.fill(invite.replace(/exp=\d+/, `exp=${Date.now() - 60_000}`));
    await dialogOf(other).getByRole('button', { name: 'Join' }).click();
    await dialogOf(other).getByText('This pairing invite has expired').waitFor();
    await field.fill(invite);
    await dialogOf(other).getByRole('button', { name: 'Join' }).click();
    await expect.poll(() => code(page).innerText()).toBe(await code(other).innerText());
    const before = await pairedOf(other);
    await dialogOf(page).getByRole('button', { name: 'Codes match, confirm' }).click();
    expect(await pairedOf(other)).toEqual(before);
    await dialogOf(other).getByRole('button', { name: 'Codes match, confirm' }).click();
    await expect.poll(async () => (await pairedOf(page)).length).toBe(before.length + 1);
    await expect.poll(async () => (await pairedOf(other)).length).toBe(before.length + 1);

    for (const one of [page, other]) {
      for (let left = before.length; left >= 0; left--)
        await dialogOf(one).getByRole('button', { name: 'Remove this device' }).first().click();
      await dialogOf(one).getByRole('button', { name: 'Done' }).click();
      await openPairing(one);
      expect(await pairedOf(one)).toEqual([]);
    }
  }
});
