/*
 * Each case drives the profile screen in `act` and reads the result back from the app's store in
 * `isDone`. The name and handle cases share state through `newName`: `act` calls `choose()`, and
 * `isDone` compares the store with `get()`, so the action has to come first. The photo and handle
 * cases also have a `prepare`, which brings about the situation that the action needs.
 */
import { appIn } from '../appInPage';
import { TEST_ACCOUNT_PASSWORD } from '../steps';
import { newName } from './newName';
import { DISK_FULL_TEXT, press, type Tasks } from './task';

/** How users change their own profile, as test cases for `refusals.test.ts`. */
export const profileTasks: Tasks = {
  'change the display name': {
    async act(page) {
      await press(page, 'Me');
      await page.getByRole('button', { name: /^Display name/ }).click();
      await page.getByLabel('Display name').fill(newName.choose());
      await press(page, 'Save');
    },
    without: 'settings',
    refusal: DISK_FULL_TEXT,
    // The function given to `evaluate` runs in the browser and cannot see the test's variables, so
    // the chosen name is passed in as an argument.
    isDone: async (page) =>
      (await appIn(page)).evaluate(({ store }, name) => store.get().myIdentity?.nickname === name, newName.get()),
  },
  'change the profile photo': {
    prepare: async (page) =>
      (await appIn(page)).evaluate(({ store, services }) => {
        services.profileStore.save({ avatarEmoji: '🙂' });
        // `isDone` only asks whether there is a photo, so one left over from before would count as
        // success.
        store.set('myAvatarPhoto', null);
      }),
    async act(page) {
      await press(page, 'Me');
      // The promise is created before the click and awaited after it. Awaiting it here would
      // block, because only the click opens the chooser.
      const chooser = page.waitForEvent('filechooser');
      await page.getByRole('button', { name: /tap to change your photo/i }).click();
      // A screenshot of the page is a valid PNG, so the case needs no picture file of its own.
      await (await chooser).setFiles({ name: 'a.png', mimeType: 'image/png', buffer: await page.screenshot() });
    },
    without: 'disk',
    refusal: DISK_FULL_TEXT,
    isDone: async (page) => (await appIn(page)).evaluate(({ store }) => store.get().myAvatarPhoto !== null),
  },
  'choose another handle after a conflict': {
    prepare: async (page) =>
      (await appIn(page)).evaluate(({ store }) => {
        // The event names the handle that the user has at this moment, so the app asks for another
        // one.
        const detail = { quorId: store.get().myQuorId };
        dispatchEvent(new CustomEvent('quorid:conflict', { detail }));
      }),
    async act(page) {
      const question = page.getByRole('alertdialog');
      await question.getByRole('textbox').fill(newName.choose());
      await press(page, 'Save');
      await question.locator('input[type=password]').fill(TEST_ACCOUNT_PASSWORD);
      await page.keyboard.press('Enter');
    },
    without: 'settings',
    refusal: DISK_FULL_TEXT,
    isDone: async (page) =>
      (await appIn(page)).evaluate(({ store }, name) => store.get().myQuorId === name, newName.get()),
  },
};
