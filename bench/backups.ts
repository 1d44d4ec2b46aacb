/** Measures how long a phone takes to back up a long history, and a new phone to restore it: as a file, and from the gateway. */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright';
import { appIn } from '../e2e/appInPage';
import { openRestore, openSettings, restoreByHandle } from '../e2e/steps';
import { startTestApp } from '../e2e/testApp';
import { buildAll } from '../scripts/build.mjs';
import { backUp, openCloud, restoreBackup } from './cloudBackup';
import { longestHalt, watchTasks } from './watchTasks';

/**
 * Together these make 100 × 1,000 = 100,000 messages, the number that the first reported line
 * names.
 */
const CHATS_IN_TEST_ACCOUNT = 100;
const MESSAGES_PER_TEST_CHAT = 1_000;
const TEST_BACKUP_PASSWORD = 'long enough';

type Report = (name: string, value: number, unit: string, target?: string) => void;

/**
 * Puts the history straight into the app's store, so no message has to be sent or decrypted. The
 * function runs inside the page and cannot see this module's constants, so the two counts are
 * passed in as an argument.
 */
const fill = async (page: Page) =>
  (await appIn(page)).evaluate(
    async ({ store, services }, [chats, messages]) => {
      // The history begins 30 days ago with one message per second, so the 1,000 messages of a
      // chat cover about 17 minutes and all lie in the past. Chats share the same series of ids;
      // only the did keeps them apart.
      const start = Date.now() - 86_400_000 * 30;
      const dids = Array.from({ length: chats! }, (_, i) => `did:quor:${String(i).padStart(32, '0')}`);
      const threads = dids.map((did, chat) => {
        const rows = Array.from({ length: messages! }, (_, i) => ({
          id: start + i * 1_000,
          sender: `Friend ${chat}`,
          senderDid: did,
          text: `A message of the usual length, as people write them on a phone: ${i}`,
          time: '08:00',
          isSelf: false,
        }));
        return [did, rows];
      });
      // These invented friends are marked as unconfirmed, so that the app sends nothing to them.
      const contacts = dids.map((did, i) => ({ did, name: `Friend ${i}`, unconfirmed: true }));
      // Both updates extend what the store already holds, so contacts and conversations from the
      // sign-up stay.
      store.set('contacts', (all) => [...all, ...contacts]);
      store.set('conversations', (all) => ({ ...all, ...Object.fromEntries(threads) }));
      await services.stateSaver.save();
    },
    [CHATS_IN_TEST_ACCOUNT, MESSAGES_PER_TEST_CHAT],
  );

/**
 * Returns a locator, which Playwright resolves again at each use, so it stays valid when the
 * section is redrawn. The cloud sheet is opened from this same section.
 */
async function openFiles(page: Page): Promise<Locator> {
  await openSettings(page, 'Chat backup');
  return page.locator('[data-settings-section]');
}

export default async function bench(report: Report): Promise<void> {
  await buildAll();
  const app = await startTestApp({ recordFrames: false });
  // The watcher starts before the clock, so installing it is not counted. `work` has to wait for
  // the visible end of its task, because the time stops as soon as it resolves: 12,400 ms are
  // reported as 12.4 s.
  const measured = async (what: string, page: Page, work: () => Promise<unknown>) => {
    await watchTasks(page);
    const startedAt = performance.now();
    await work();
    report(what, (performance.now() - startedAt) / 1_000, 's', '< 15');
    report('  longest halt of the page meanwhile', await longestHalt(page), 'ms', '< 500');
  };
  try {
    const ada = await app.newUser('ada_l');
    await fill(ada.page);
    // Give the app time to add all messages to the search index.
    await ada.page.waitForTimeout(5_000);

    const files = await openFiles(ada.page);
    await files.getByLabel('Backup password').fill(TEST_BACKUP_PASSWORD);
    await files.getByLabel('I have saved this password somewhere safe').check();
    // Start listening before the click, or the event could pass unnoticed. The promise is awaited
    // only after the measurement.
    const downloaded = ada.page.waitForEvent('download');
    await measured(`${CHATS_IN_TEST_ACCOUNT * MESSAGES_PER_TEST_CHAT} messages into a file`, ada.page, async () => {
      await files.getByRole('button', { name: 'Export chat backup' }).click();
      await files.getByText('Chat backup downloaded').waitFor();
    });
    // Copy the downloaded file, because the browser deletes its own copy when its context is closed.
    const file = join(mkdtempSync(join(tmpdir(), 'halvex-')), 'backup.json');
    await (await downloaded).saveAs(file);

    const cloud = await openCloud(ada.page);
    await measured('… to the gateway', ada.page, () => backUp(cloud));
    await ada.context.close();

    // Each restore gets a new device of its own, so the second cannot find messages that the first
    // brought back. Waiting for the chat list keeps the recovery of the account out of the
    // measured time.
    const phone = async () => {
      const device = await app.newDevice('phone');
      await openRestore(device.page);
      await restoreByHandle(device.page, ada.name);
      await device.page.getByRole('heading', { name: /^Chats/ }).waitFor();
      return device;
    };
    const first = await phone();
    const restoring = await openFiles(first.page);
    await restoring.getByLabel('Backup password').fill(TEST_BACKUP_PASSWORD);
    await measured('… out of the file', first.page, async () => {
      // As with the download, the listener must exist before the click that opens the chooser.
      const chooser = first.page.waitForEvent('filechooser');
      await restoring.getByRole('button', { name: 'Restore from file' }).click();
      await (await chooser).setFiles(file);
      await restoring.getByText('Chat history restored.').waitFor();
    });
    await first.context.close();

    const second = await phone();
    // Only the side effect matters here: `openCloud` needs the backup section to be open.
    await openFiles(second.page);
    const fetching = await openCloud(second.page);
    await measured('… back from the gateway', second.page, () => restoreBackup(fetching));
  } finally {
    await app.stop();
  }
}
