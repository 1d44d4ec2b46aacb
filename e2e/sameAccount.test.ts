/** Tests one account on a phone and a laptop, which are used in turn for a week. */
import { expect, test } from 'vitest';
import { type CloudCopy, fetchCloudCopy } from '../src/vault/cloudCopy';
import { appIn } from './appInPage';
import { eventually } from './eventually';
import { answerCode, scanTransferCode, showTransferCode } from './sideBySide';
import {
  befriend,
  inMenuOf,
  leaveThread,
  openRestore,
  openThread,
  restoreByHandle,
  restoreByWords,
  signOut,
  TEST_ACCOUNT_PASSWORD,
  unlock,
  write,
} from './steps';
import { type Person, startAppForFile } from './testApp';

const app = await startAppForFile();

/** The friends and blocked people that this device shows. */
const peopleOn = async ({ page }: Pick<Person, 'page'>) =>
  (await appIn(page)).evaluate(({ store }) => {
    // The list is sorted, so two devices can be compared whatever order they store people in. A
    // muted friend `cal_m` appears as 'cal_m muted', and a blocked one as 'cal_m blocked'.
    const { contacts, blockedPeers } = store.get();
    const friends = contacts.filter(({ isAi }) => !isAi).map(({ name, muted }) => `${name}${muted ? ' muted' : ''}`);
    return [...friends, ...blockedPeers.map(({ name }) => `${name} blocked`)].sort();
  });

/**
 * Returns the handle first and the display name second; the expected lists below rely on this
 * order.
 */
const namesOn = async ({ page }: Pick<Person, 'page'>) =>
  (await appIn(page)).evaluate(({ store }) => [store.get().myQuorId, store.get().myIdentity?.nickname]);

/**
 * Takes only the part like 'monday: hello' out of each stored text, whatever surrounds it, and
 * skips messages without such a part. Duplicates are kept, so a message that was delivered twice
 * makes a comparison with the expected list fail.
 */
const textsIn = async ({ page }: Pick<Person, 'page'>, isSelf: boolean) =>
  (await appIn(page)).evaluate(
    ({ store }, isSelf) =>
      Object.values(store.get().conversations)
        .flat()
        .filter((message) => !message.isSystem && message.isSelf === isSelf)
        .flatMap(({ text }) => /[a-z]+day: [a-z ]+/.exec(text) ?? [])
        .sort(),
    isSelf,
  );

test('a phone and a laptop with the same account show the same friends, and lose no message when they are used in turn', async () => {
  const [[laptop, ben], cal, dee] = await Promise.all([app.twoUsers(), app.newUser('cal_m'), app.newUser('dee_o')]);
  // The phone has no account yet. It gets the laptop user's name because it will soon hold the
  // same account.
  const phone = { ...(await app.newDevice('phone')), name: laptop.name };
  // `said` and `heard` collect, over the whole week, what the account has written and what Ben has
  // answered. They are in order of time, so they are compared through `toSorted()`, which leaves
  // them unchanged.
  const said: string[] = [];
  const heard: string[] = [];
  /** Sends a message from this device. The friend's answer must arrive on this device, too. */
  async function talk(device: Person, day: string) {
    await openThread(device.page, ben.name);
    await write(device.page, `${day}: hello`);
    said.push(`${day}: hello`);
    // Ben must have exactly the messages of all days so far, from whichever device they came: none
    // missing and none twice.
    await eventually(async () => expect(await textsIn(ben, false)).toEqual(said.toSorted()));
    await write(ben.page, `${day}: and you`);
    heard.push(`${day}: and you`);
    // Only today's answer is required here, because earlier ones may have gone to the other
    // device. The complete list is checked after the chats have been moved.
    await eventually(async () => expect(await textsIn(device, false)).toContain(`${day}: and you`));
    await leaveThread(device.page);
  }

  await openRestore(phone.page);
  await restoreByHandle(phone.page, laptop.name);
  // `talk` writes Ben's answers without opening a chat on his side, so this one has to stay open
  // until the end of the test.
  await openThread(ben.page, laptop.name);
  await talk(phone, 'monday');

  // The laptop is signed out while the phone changes the list of friends, so it has to catch up
  // when it is unlocked.
  await signOut(laptop.page);
  await befriend(phone, cal);
  await befriend(phone, dee);
  await inMenuOf(phone.page, ben.name, 'Mute');
  await inMenuOf(phone.page, dee.name, 'Block');
  await phone.page.getByRole('alertdialog').getByRole('button', { name: 'Block' }).click();
  // Waits until the block is visible, so that the snapshot in the next step contains it. Every
  // later comparison of friends uses that snapshot.
  await eventually(async () => expect(await peopleOn(phone)).toContain(`${dee.name} blocked`));
  const people = await peopleOn(phone);
  await talk(phone, 'tuesday');

  await unlock(laptop.page);
  await eventually(async () => expect(await peopleOn(laptop)).toEqual(people));
  await talk(laptop, 'wednesday');
  await talk(phone, 'thursday');

  // Now move the phone's chats to the laptop, which already has the account.
  await (await appIn(phone.page)).evaluate(({ store, services }, name) => {
    // The message is planned on the phone but falls due only five seconds later, around the time
    // when the chats move. Ben must still get it exactly once, whichever device sends it.
    const { did } = store.get().contacts.find((contact) => contact.name === name)!;
    return services.scheduledMessages.schedule(did, 'friday: later', Date.now() + 5_000);
  }, ben.name);
  await scanTransferCode(laptop.page, await showTransferCode(phone.page), 'correct horse');
  await answerCode(phone.page, 'Yes, send everything');
  await phone.page.getByText('The new device has stored everything.').waitFor();
  await laptop.page.getByRole('button', { name: 'Start using this device' }).click();
  await laptop.page.getByRole('heading', { name: /^Chats/ }).waitFor();
  // This message was scheduled and not sent through `talk`, so it has to be added to the expected
  // list by hand.
  said.push('friday: later');
  await eventually(async () => expect(await textsIn(ben, false)).toEqual(said.toSorted()));
  await talk(laptop, 'saturday');
  // The laptop must now have all five answers, including those of Monday, Tuesday and Thursday,
  // which arrived while the phone was in use. Its own side has six messages, because of the
  // scheduled one.
  expect(await textsIn(laptop, false)).toEqual(heard.toSorted());
  expect(await textsIn(laptop, true)).toEqual(said.toSorted());
  expect(await peopleOn(laptop)).toEqual(people);

  await phone.page.reload();
  // After the move, the phone does not simply go on with the account; the user has to ask for it.
  await phone.page.getByRole('button', { name: 'Use it here again' }).click();
  await talk(phone, 'sunday');
  expect(await peopleOn(phone)).toEqual(people);
});

test('a handle, password or name that was changed on one device is valid on all, and the former handle and password no longer work', async () => {
  const [laptop, cal] = await Promise.all([app.newUser('eve_p'), app.newUser('fay_w')]);
  const [former, handle, password] = [laptop.name, 'eve_new', 'paper boat'];
  // Gives either the copy or a word that says why there is none, such as 'none' or 'wrong
  // password'. Waiting for the property `mnemonic` therefore means waiting for a real copy.
  const copyOf = (quorId: string, typed: string) => fetchCloudCopy({ httpBase: app.origin }, quorId, typed);
  await eventually(async () => expect(await copyOf(former, TEST_ACCOUNT_PASSWORD)).toHaveProperty('mnemonic'));
  const { mnemonic } = (await copyOf(former, TEST_ACCOUNT_PASSWORD)) as CloudCopy;
  const phone = await app.newDevice('phone');
  await openRestore(phone.page);
  // Restoring by words also sets a new password and a new handle, and this is the change that the
  // laptop has to learn of.
  await restoreByWords(phone.page, mnemonic, password, handle);
  // The display name is restored together with the list of friends.
  await eventually(async () => expect(await namesOn(phone)).toEqual([handle, former]));
  await befriend({ ...phone, name: former }, cal);
  await eventually(async () => expect(await copyOf(handle, password)).toHaveProperty('mnemonic'));
  // Both answers are fetched in the same attempt and must be right together: nothing is left under
  // the former handle, and the new handle refuses the former password.
  await eventually(async () =>
    expect([await copyOf(former, TEST_ACCOUNT_PASSWORD), await copyOf(handle, TEST_ACCOUNT_PASSWORD)]).toEqual([
      'none',
      'wrong password',
    ]),
  );

  // The handle, the display name and then the only friend, as `namesOn` and `peopleOn` return them
  // one after the other. The display name is still the former handle, because only the handle was
  // changed.
  const shown = [handle, former, cal.name];
  // After a key press, the app treats the laptop as the device that the user is using.
  await laptop.page.keyboard.press('Shift');
  await eventually(async () => expect([...(await namesOn(laptop)), ...(await peopleOn(laptop))]).toEqual(shown));
  await signOut(laptop.page);
  // The laptop was last unlocked with the former password, so the user has to explain that the new
  // one was set elsewhere.
  await laptop.page.getByLabel('Local Password').fill(password);
  await laptop.page.getByRole('button', { name: 'Unlock Halvex' }).click();
  await laptop.page.getByRole('button', { name: 'I changed it on another device' }).click();
  await laptop.page.getByRole('heading', { name: /^Chats/ }).waitFor();
  expect([...(await namesOn(laptop)), ...(await peopleOn(laptop))]).toEqual(shown);

  await laptop.page.getByRole('button', { name: 'Me', exact: true }).click();
  await laptop.page.getByRole('button', { name: /^Display name/ }).click();
  await laptop.page.getByRole('textbox', { name: 'Display name' }).fill('Eve Peters');
  await laptop.page.keyboard.press('Enter');
  // An exact comparison: the new name must replace the old one in Cal's list, not appear as a
  // second friend.
  await eventually(async () => expect(await peopleOn(cal)).toEqual(['Eve Peters']));
  await phone.page.keyboard.press('Shift');
  await eventually(async () => expect(await namesOn(phone)).toEqual([handle, 'Eve Peters']));
});
