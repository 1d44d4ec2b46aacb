/*
 * Acts in the friend's chat with the helpers from `steps`, then looks either for a notice or for a
 * new row. Cases that check a row take a fresh name from `newName` while acting and read the same
 * name back in `isDone`. No other name may be chosen in between, or the check would look for the
 * wrong row.
 */
import { attach, inMessageMenu, message, openThread, share, write } from '../steps';
import { newName } from './newName';
import { COPY_FAILED_TEXT, DISK_FULL_TEXT, hasRow, press, type Tasks } from './task';

/** What users do in a conversation, as test cases for `refusals.test.ts`. */
export const chatTasks: Tasks = {
  'write a message': {
    async act(page, { friend }) {
      await openThread(page, friend.name);
      await write(page, newName.choose());
    },
    without: 'disk',
    refusal: DISK_FULL_TEXT,
    isDone: (page) => hasRow(page, newName.get()),
  },
  'unsend a message': {
    async prepare(page, { friend }) {
      await openThread(page, friend.name);
      await write(page, 'too early');
    },
    async act(page) {
      // Every run writes the same text, so `last()` picks the message that `prepare` has just
      // written.
      await message(page, 'too early').last().click({ button: 'right' });
      await press(page, 'Unsend');
    },
    done: 'Unsent',
    without: 'disk',
    refusal: 'Others will no longer see it once this reaches them',
  },
  'copy a message': {
    async act(page, { friend }) {
      await openThread(page, friend.name);
      // A message "tea?" has to be in this chat already, as nothing in this case writes it.
      await inMessageMenu(page, 'tea?', 'Copy');
    },
    done: 'Copied',
    without: 'clipboard',
    refusal: COPY_FAILED_TEXT,
  },
  'forward a message': {
    async act(page, { friend, group }) {
      await openThread(page, friend.name);
      await inMessageMenu(page, 'tea?', 'Forward');
      // The search is limited to the dialog, because the group's name can also stand in the list
      // of chats.
      await page.getByRole('dialog').getByText(group).click();
    },
    done: 'Forwarded',
    without: 'disk',
    refusal: 'Forward failed',
  },
  'send a photo': {
    async act(page, { friend }) {
      await openThread(page, friend.name);
      await attach(page, 'Photos', {
        name: `${newName.choose()}.png`,
        mimeType: 'image/png',
        buffer: await page.screenshot(),
      });
    },
    without: 'disk',
    refusal: DISK_FULL_TEXT,
    // `get` returns the name without ".png", so the check looks for the part that the photo's file
    // name begins with.
    isDone: (page) => hasRow(page, newName.get()),
  },
  'record a voice note': {
    async act(page, { friend }) {
      await openThread(page, friend.name);
      await page.getByRole('button', { name: /^Hold to/ }).press('Enter');
    },
    without: 'microphone',
    refusal: 'Cannot access the microphone',
  },
  'share a location': {
    async act(page, { friend }) {
      await openThread(page, friend.name);
      await share(page, 'Share Location');
      // The composer has a "Send" button too, so the click is limited to the confirmation.
      await page.getByRole('alertdialog').getByRole('button', { name: 'Send' }).click();
    },
    without: 'place',
    refusal: 'Location failed (please allow location access)',
  },
  'schedule a message': {
    async act(page, { friend }) {
      await openThread(page, friend.name);
      await page.getByLabel('Message…').fill('Happy birthday!');
      // Playwright matches names by substring unless `exact` is set. The right click opens the
      // choice to schedule, where a plain click would be the ordinary way to send.
      await page.getByRole('button', { name: 'Send', exact: true }).click({ button: 'right' });
      await press(page, 'Schedule');
    },
    done: 'Added to schedule queue',
    without: 'disk',
    refusal: DISK_FULL_TEXT,
  },
};
