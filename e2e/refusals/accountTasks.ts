/*
 * Drives three settings screens and the cache button through the visible controls, and pairs each
 * action with the refusal it should survive. The `without` strings are beginnings of the names
 * that `installRefusals` checks, so 'settings' covers a write to any localStorage key. Where
 * `isDone` is given, success is read from what the page has stored.
 */
import { openSettings } from '../steps';
import { DISK_FULL_TEXT, isStored, press, type Tasks } from './task';

/** What users do in the Me tab, as test cases for `refusals.test.ts`. */
export const accountTasks: Tasks = {
  'lock the app': {
    // Remove the app lock that an earlier run of this test has set.
    prepare: (page) =>
      page.evaluate((key) => {
        localStorage.removeItem(key);
        // Browsers send `storage` events only to other documents, so removing the key goes
        // unnoticed in this page. The event is sent by hand to tell listeners here.
        dispatchEvent(new StorageEvent('storage', { key }));
      }, 'halvex_app_lock_v1'),
    async act(page) {
      await openSettings(page, 'App lock');
      await page.getByLabel('New PIN, 4–6 digits').fill('2468');
      await press(page, 'Turn on app lock');
    },
    without: 'settings',
    refusal: DISK_FULL_TEXT,
    isDone: (page) => isStored(page, 'halvex_app_lock_v1', 'hash'),
  },
  'turn on notifications': {
    async act(page) {
      await openSettings(page, 'Notifications');
      await press(page, 'Turn on notifications');
    },
    done: 'Turn off notifications',
    without: 'gateway GET /push',
    refusal: 'Gateway did not provide a VAPID public key',
  },
  'back up at the gateway': {
    async act(page) {
      await openSettings(page, 'Chat backup');
      // The pattern fixes only the start of the button's name, so any text after the title may
      // change.
      await page.getByRole('button', { name: /^End-to-End Encrypted Cloud Backup/ }).click();
      await page.getByLabel('Enter encryption password').fill('long enough');
      await page.getByLabel('Confirm encryption password').fill('long enough');
      await press(page, 'Create Encrypted Backup');
    },
    done: 'Encrypted cloud backup completed successfully',
    without: 'gateway POST /backup/upload',
    refusal: 'Cloud backup failed — try again later',
    isDone: (page) => isStored(page, 'halvex_cloud_backup_meta_v1', 'did'),
  },
  'clear the cache': {
    async act(page) {
      await openSettings(page, 'Storage and cache');
      await press(page, 'Clear media cache');
    },
    without: 'gateway HEAD /blobs',
    refusal: 'stayed: sent by you, or perhaps no longer available',
  },
};
