/** Tests sending the user's location, and contact cards. */
import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import { readFields } from '../src/foundation/readers';
import { appIn } from './appInPage';
import { befriend, leaveThread, openThread, rowsOf, share, write } from './steps';
import { startAppForFile } from './testApp';

/** Ben is a friend of Ada and of Cal, who don't know each other. */
const app = await startAppForFile();
/**
 * Both tests use these three people, and the second goes on with the chats that the first has left
 * open.
 */
const [[ada, ben], cal] = await Promise.all([app.twoUsers(), app.newUser('cal_m')]);
await befriend(ben, cal);

const bubbles = (page: Page) => page.locator('[data-bubble]').allInnerTexts();

test('a location is sent to the chat in which the user shared it, even if another chat is open when the location is found', async () => {
  const { context, page } = ben;
  await context.grantPermissions(['geolocation'], { origin: app.origin });
  await context.setGeolocation({ latitude: 31.2304, longitude: 121.4737, accuracy: 12.6 });
  await page.evaluate(() => {
    const { geolocation } = navigator;
    // Holds back the search for the location until the test dispatches 'found', so there is time
    // to change the chat. `bind` is needed because the browser's function only works when it is
    // called on its `geolocation` object.
    const find = geolocation.getCurrentPosition.bind(geolocation);
    geolocation.getCurrentPosition = (...args) => addEventListener('found', () => find(...args), { once: true });
  });
  await openThread(page, ada.name);
  await share(page, 'Share Location');
  await page.getByRole('alertdialog').getByRole('button', { name: 'Send' }).click();
  await page.getByText('Finding your location…').waitFor();
  // The location is still being looked for when Ben leaves Ada's chat and opens Cal's.
  await leaveThread(page);
  await openThread(page, cal.name);
  await page.evaluate(() => dispatchEvent(new Event('found')));

  await openThread(ada.page, ben.name);
  // The coordinates are shown with five decimals, so 31.2304 becomes 31.23040, and the accuracy of
  // 12.6 is rounded to 13 metres.
  await ada.page.getByText('31.23040, 121.47370 · ±13m').waitFor();
  await write(page, 'where are you?');
  await openThread(cal.page, ben.name);
  await expect.poll(() => rowsOf(cal.page)).toEqual(['where are you?']);
  // Ben wrote this text after Ada had received the location. A single bubble shows that the
  // location did not go to the chat that was open when it was found.
  expect(await bubbles(cal.page)).toHaveLength(1);

  await ada.page.getByRole('button', { name: 'Open in maps' }).click();
  const maps = ada.page.getByRole('dialog', { name: 'Open with' });
  await maps.getByRole('button', { name: /^Amap/ }).click();
  const web = maps.getByRole('link', { name: /^Amap did not open/ });
  // The link has the longitude first and the latitude second, the other way round than the text in
  // the chat.
  expect(await web.getAttribute('href')).toContain('position=121.4737,31.2304');
  await ada.page.keyboard.press('Escape');
  await maps.waitFor({ state: 'detached' });
});

test('a person whose contact card was shared learns nothing of it until the receiver of the card sends them a friend request', async () => {
  await leaveThread(ben.page);
  await openThread(ben.page, ada.name);
  await share(ada.page, 'Contact Card');
  // Ben passes Ada's card on to Cal, so Cal gets it from somebody other than Ada.
  await ben.page.getByRole('log').getByText('did:quor:').click({ button: 'right' });
  await ben.page.getByRole('button', { name: 'Forward' }).click();
  await ben.page.getByRole('dialog').getByRole('button', { name: cal.name }).click();

  const [adasDid, calsDid] = await Promise.all(
    [ada, cal].map(async ({ page }) => (await appIn(page)).evaluate(({ store }) => store.get().myIdentity!.did)),
  );
  // The types of all envelopes that Cal has sent to Ada, as seen by the gateway. Frames without a
  // readable envelope have no recipient and drop out.
  const heard = () =>
    app.gateway.frames.flatMap(({ did, data }) => {
      const { recipient_did, type } = readFields(data.envelope) ?? {};
      return did === calsDid && recipient_did === adasDid ? [type] : [];
    });
  // Only Cal's latest frame about presence counts, since the question is whether it mentions Ada.
  const seen = () =>
    app.gateway.frames.findLast(({ did, action }) => did === calsDid && /presence/i.test(action))?.data;
  const ask = cal.page.getByRole('button', { name: 'Add friend' });
  // Once this button is visible, the card has arrived. Without this wait, the two checks for
  // silence would pass before anything could have been sent.
  await ask.waitFor();
  expect(heard()).toEqual([]);
  expect(JSON.stringify(seen())).not.toContain(adasDid);
  await ask.click();
  await cal.page.getByRole('heading', { name: ada.name }).waitFor();
  await expect.poll(heard).toContain('FRIEND_REQUEST');
  // After the request, Cal's app may ask about Ada's presence, so her `did` must now turn up in
  // the same kind of frame that lacked it before.
  await expect.poll(() => JSON.stringify(seen())).toContain(adasDid);
  await cal.page.getByLabel('Message…').pressSequentially('Hello Ada');
  await cal.page.keyboard.press('Enter');
  // Ada leaves Ben's chat so that her main screen can show the words that came from Cal.
  await leaveThread(ada.page);
  await ada.page.getByRole('main').getByText('Hello Ada').waitFor();
});
