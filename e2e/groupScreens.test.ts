/** Tests the life of a group on the screens of its members, from its creation to its end. */
import { expect, test } from 'vitest';
import { agreeToLink, befriend, leaveThread, makeGroup, message, openThread, register, write } from './steps';
import { type Person, startAppForFile } from './testApp';

/** Ada is a friend of Ben and of Cal, who don't know each other. */
const app = await startAppForFile();
const [[ada, ben], cal] = await Promise.all([app.twoUsers(), app.newUser('cal_m')]);
await befriend(ada, cal);

const info = ({ page }: Person) => page.getByRole('dialog', { name: 'Group info' });
const button = ({ page }: Person, name: string) => page.getByRole('button', { name, exact: true });
const agree = ({ page }: Person, name: string) => page.getByRole('alertdialog').getByRole('button', { name }).click();
const notice = ({ page }: Person, text: string) => page.getByRole('log').getByText(text).waitFor();

async function openInfo(person: Person) {
  await person.page.getByTitle('Group info').click();
  await info(person).waitFor();
}

test('a user creates a group of friends, in which members who are no friends can talk and mention each other', async () => {
  await makeGroup(ada.page, 'Lab 组', [ben.name, cal.name]);
  await write(ada.page, 'welcome');

  for (const person of [ben, cal]) {
    await openThread(person.page, 'Lab 组');
    await notice(person, 'ada_l invited you to join “Lab 组”');
    await message(person.page, 'welcome').waitFor();
  }
  await write(ben.page, 'hi all');
  // The names of strangers begin with "~", so that nobody can pose as a friend.
  await cal.page.getByRole('button', { name: '~ben_k', exact: true }).click();
  expect(await cal.page.getByLabel('Message…').inputValue()).toBe('@ben_k ');
  await leaveThread(ben.page);
  await cal.page.getByLabel('Message…').fill('@ben_k hello');
  await cal.page.keyboard.press('Enter');
  await ben.page.getByRole('main').getByText('[@Mentioned]').waitFor();
  await openThread(ben.page, 'Lab 组');
});

test("a new admin can use the admin's buttons immediately, and a member whom they mute cannot write", async () => {
  await openInfo(ben);
  await openInfo(ada);
  await button(ada, 'More: ben_k').click();
  await button(ada, 'Make admin').click();
  await button(ben, 'More: ~cal_m').click();
  await button(ben, 'Mute').click();
  await button(ben, '1 hour').click();
  await cal.page.getByLabel('You cannot send messages right now').waitFor();
  await button(ben, 'Unmute').click();
  await cal.page.getByLabel('Message…').waitFor();
});

test('a person without an account who opens an invite link is in the group after signing up', async () => {
  await ada.context.grantPermissions(['clipboard-read', 'clipboard-write']);
  await button(ada, 'Share group').click();
  // Click and wait for the confirmation at the same time, because it disappears after a moment.
  await Promise.all([button(ada, 'Copied').waitFor(), button(ada, 'Copy invite link').click()]);
  const link = await ada.page.evaluate(() => navigator.clipboard.readText());
  await ada.page.keyboard.press('Escape');

  const dan = await app.newDevice('dan_q', link);
  await register(dan.page, dan.name);
  await dan.page.getByRole('dialog').getByText('@ada_l').waitFor();
  await agreeToLink(dan.page);
  await write(dan.page, 'hello from dan');
  await message(cal.page, 'hello from dan').waitFor();
  // The invite's secret is no longer in the address, so a reload does not ask again whether to join the group.
  expect(dan.page.url()).toBe(`${app.origin}/`);
});

test('a member who is removed while typing keeps the text as a draft, and an owner who leaves hands the group over to another member', async () => {
  await cal.page.getByLabel('Message…').fill('I was about to say');
  await button(ada, 'More: cal_m').click();
  await button(ada, 'Remove cal_m').click();
  await agree(ada, 'Remove cal_m');
  await cal.page.getByText('You are no longer in this group — you cannot send messages').waitFor();
  await leaveThread(cal.page);
  await cal.page.getByRole('main').getByText('I was about to say').waitFor();

  await ada.page.keyboard.press('Escape');
  await info(ada).waitFor({ state: 'detached' });
  await button(ada, 'More').click();
  await button(ada, 'Leave group').click();
  await agree(ada, 'Leave group');
  await button(ben, 'Dissolve group').click();
  await agree(ben, 'Dissolve group');
  await ben.page.getByText('This group was dissolved — you cannot send messages').waitFor();
});
