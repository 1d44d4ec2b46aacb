/*
 * Covers looking people up, copying handles and links, and sending things to a group or to
 * Moments. Most cases are judged by a notice; the drawing and the post are also looked up in what
 * the app holds. Where a sheet belongs to a group, the group's chat is opened first, because
 * `openSheet` is given only the sheet's name.
 */
import { openThread } from '../steps';
import { newName } from './newName';
import { COPY_FAILED_TEXT, DISK_FULL_TEXT, hasRow, isStored, openSheet, press, type Tasks } from './task';

/** What users do with friends and groups, as test cases for `refusals.test.ts`. */
export const peopleTasks: Tasks = {
  'search for a person': {
    async act(page) {
      await press(page, 'Add Friend');
      // Success here means that the gateway answered, so a handle that nobody has is enough, and
      // "User not found" is the expected reply.
      await page.getByLabel('Enter QuorID').fill('nobody_here');
    },
    done: 'User not found',
    without: 'gateway GET /quorid',
    refusal: 'This could not be checked. Try again in a moment',
  },
  'scan a QR code': {
    // Opening the scanner is the whole action, as the sheet itself asks for the camera.
    act: (page) => openSheet(page, 'scanner'),
    without: 'camera',
    refusal: 'Camera permission denied',
  },
  'copy the handle': {
    async act(page) {
      await press(page, 'Add Friend');
      await press(page, 'Copy QuorID');
    },
    done: 'Copied',
    without: 'clipboard',
    refusal: COPY_FAILED_TEXT,
  },
  'copy the invite link of a group': {
    async act(page, { group }) {
      await openThread(page, group);
      await openSheet(page, 'groupLink');
      await press(page, 'Copy invite link');
    },
    done: 'Copied',
    without: 'clipboard',
    refusal: COPY_FAILED_TEXT,
  },
  'send a whiteboard drawing': {
    async act(page, { group }) {
      await openThread(page, group);
      await openSheet(page, 'whiteboard');
      await press(page, '📤 Send snapshot to chat');
    },
    done: 'Whiteboard snapshot sent to chat',
    without: 'disk',
    refusal: DISK_FULL_TEXT,
    isDone: (page) => hasRow(page, 'whiteboard-'),
  },
  'publish a post': {
    async act(page) {
      await page.getByRole('navigation').getByRole('button', { name: 'Discover' }).click();
      await page
        .getByRole('main')
        .getByRole('button', { name: /^Moments/ })
        .click();
      await page.getByRole('button', { name: 'Post Moment' }).first().click();
      await page.getByPlaceholder('Share a moment').fill(newName.choose());
      await press(page, 'Post');
    },
    without: 'settings',
    refusal: 'This device has no room left, so nothing was posted',
    // Posts are kept in localStorage, which is why 'settings' is refused here and not 'disk'. The
    // unique text tells this post from earlier ones.
    isDone: (page) => isStored(page, 'halvex_moments_posts_v1', newName.get()),
  },
};
