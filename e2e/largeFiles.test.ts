/** Tests large files, which go directly from device to device. The gateway only forwards pieces and stores none. */
import { createHash } from 'node:crypto';
import { createReadStream, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright';
import { afterAll, expect, test } from 'vitest';
import { type AppInPage, appIn } from './appInPage';
import { attach, openThread } from './steps';
import { type Person, startAppForFile } from './testApp';

const app = await startAppForFile();
const [ada, ben] = await app.twoUsers();
await openThread(ada.page, ben.name);
await openThread(ben.page, ada.name);

const patternOf = (size: number) =>
  Buffer.alloc(
    size,
    Uint8Array.from({ length: 251 }, (_, i) => i),
  );
const hashOf = (size: number) => createHash('sha256').update(patternOf(size)).digest('hex');

const folder = mkdtempSync(join(tmpdir(), 'halvex-large-'));
afterAll(() => rmSync(folder, { recursive: true }));
/** Creates a file on the disk, because Playwright can pass large files only by their path. */
function fileOf(name: string, size: number): string {
  writeFileSync(join(folder, name), patternOf(size));
  return join(folder, name);
}

/**
 * Offers a file to the friend for a direct transfer, as if the user had confirmed the dialog about it. Allows small files, too, to save
 * time.
 */
const offer = async (page: Page, name: string, size: number) =>
  (await appIn(page)).evaluate(
    async ({ store, services }, { name, size }) => {
      const part = Uint8Array.from({ length: 251 * 256 }, (_, i) => i % 251);
      const bytes = new Blob(new Array(Math.ceil(size / part.length)).fill(part)).slice(0, size);
      await services.fileTransfers.offer(store.get().activeContactDid, new File([bytes], name));
    },
    { name, size },
  );

const card = (page: Page, name: string) => page.locator('[data-msg-id]', { hasText: name }).last();
const receive = (page: Page, name: string) =>
  card(page, name).getByRole('button', { name: 'Receive and save' }).click();

/** Waits until the file is received, opens it, and returns its hash. */
async function open(page: Page, name: string): Promise<string> {
  const button = card(page, name).getByRole('button', { name: 'Received · tap to open' });
  const [download] = await Promise.all([page.waitForEvent('download'), button.click()]);
  expect(download.suggestedFilename()).toBe(name);
  const hash = createHash('sha256');
  for await (const part of createReadStream(await download.path())) hash.update(part);
  return hash.digest('hex');
}

/** Slows down the sending of a file from this page, so that the test can interrupt it. Returns a function that restores the speed. */
async function readSlowly(page: Page, chunkMs: number) {
  const undo = await page.evaluateHandle((chunkMs) => {
    const { arrayBuffer } = Blob.prototype;
    Blob.prototype.arrayBuffer = async function () {
      await new Promise((done) => setTimeout(done, chunkMs));
      return arrayBuffer.call(this);
    };
    return () => {
      Blob.prototype.arrayBuffer = arrayBuffer;
    };
  }, chunkMs);
  return () => undo.evaluate((undo) => undo());
}

const storedChunks = (page: Page) =>
  page.evaluate(
    () =>
      new Promise<number>((done) => {
        const request = indexedDB.open('halvex-p2p-files-v1');
        request.onsuccess = () => {
          const database = request.result;
          const count = database.transaction('file_chunks').objectStore('file_chunks').count();
          count.onsuccess = () => {
            database.close();
            done(count.result);
          };
        };
      }),
  );

test("a document that is too large for the gateway goes directly to the friend's device, and arrives unchanged", async () => {
  await attach(ada.page, 'Encrypted File', fileOf('plan.pdf', 25_200_000));
  const dialog = ada.page.getByRole('dialog', { name: 'Send a large file' });
  await dialog.getByText('File size: 24.0 MB').waitFor();
  await dialog.getByRole('button', { name: 'Send' }).click();
  await dialog.waitFor({ state: 'detached' });
  await card(ada.page, 'plan.pdf').getByText(/Sent$/).waitFor();
  const readQuickly = await readSlowly(ada.page, 1_000);
  await receive(ben.page, 'plan.pdf');
  const isLinked = ({ store, services }: AppInPage) =>
    services.p2pDirectMesh.isDirectConnected(store.get().activeContactDid);
  await ada.page.waitForFunction(isLinked, await appIn(ada.page));
  await readQuickly();
  expect(await open(ben.page, 'plan.pdf')).toBe(hashOf(25_200_000));
  expect(app.gateway.frames.some(({ action }) => action === 'PutBlob')).toBe(false);
  // The gateway forwards parts of the file only until the two devices are connected directly.
  expect(app.gateway.frames.filter(({ action }) => action === 'Relay').length).toBeLessThan(385);

  // Deleting the message deletes the file from the device.
  const chunks = await storedChunks(ben.page);
  expect(chunks).toBe(385);
  await (await appIn(ben.page)).evaluate(({ store }) => {
    store.set('conversations', (all) => ({ ...all, [store.get().activeContactDid]: [] }));
  });
  await expect.poll(() => storedChunks(ben.page)).toBe(0);
});

const leads = ({ store }: AppInPage) => store.get().isCryptoLeader;

test('a large file can be sent and received in any tab, and the transfer continues when both users close their leading tabs', async () => {
  const secondOf = async ({ context }: Person, friend: string) => {
    const page = await context.newPage();
    await page.goto(app.origin);
    await page.getByRole('heading', { name: /^Chats/ }).waitFor();
    await openThread(page, friend);
    return page;
  };
  const [adas, bens] = await Promise.all([secondOf(ada, ben.name), secondOf(ben, ada.name)]);
  // Opening a tab makes it the leading one. Make the first tab of each user the leading one again.
  for (const page of [adas, bens]) await page.waitForFunction(leads, await appIn(page));
  for (const { page } of [ada, ben]) {
    await (await appIn(page)).evaluate(({ services }) => services.session!.crypto.stealLeadership());
    await page.waitForFunction(leads, await appIn(page));
  }
  await offer(adas, 'two-tabs.mp4', 6_000_000);
  await readSlowly(ada.page, 1_000);
  await receive(bens, 'two-tabs.mp4');
  await card(bens, 'two-tabs.mp4').getByRole('progressbar').waitFor();
  const former = [ada.page, ben.page];
  [ada.page, ben.page] = [adas, bens];
  await Promise.all(former.map((page) => page.close()));
  expect(await open(bens, 'two-tabs.mp4')).toBe(hashOf(6_000_000));
});

/**
 * Waits until the page has received more than `pieces` pieces of a file, and returns their number. With `pauses`, also pauses the transfer
 * at that moment, because a click on the button would come too late.
 */
async function watchTransfer(page: Page, pieces: number, { pauses = false } = {}) {
  const watch = await (await appIn(page)).evaluateHandle(
    ({ store, services }, { pieces, pauses }) => {
      const seen = new Promise<number>((done) => {
        const stop = store.subscribe(() => {
          const found = Object.values(store.get().fileTransfers).find(
            ({ status, currentChunk }) => status === 'transferring' && currentChunk > pieces,
          );
          if (!found) return;
          stop();
          if (pauses) services.fileTransfers.pauseTransfer(found.fileId);
          done(found.currentChunk);
        });
      });
      return { seen };
    },
    { pieces, pauses },
  );
  return () => watch.evaluate(({ seen }) => seen);
}

test('after both apps were reloaded, the file has to be offered again, but only the missing pieces are transferred', async () => {
  const size = 12_000_000;
  await offer(ada.page, 'again.mp4', size);
  await readSlowly(ada.page, 100);
  const paused = await watchTransfer(ben.page, 10, { pauses: true });
  await receive(ben.page, 'again.mp4');
  await paused();
  await card(ben.page, 'again.mp4').getByText('Paused').waitFor();
  await Promise.all([ada.page.reload(), ben.page.reload()]);
  await Promise.all([openThread(ada.page, ben.name), openThread(ben.page, ada.name)]);
  const old = card(ada.page, 'again.mp4');
  const chooser = ada.page.waitForEvent('filechooser');
  await old.getByRole('button', { name: 'Choose the file again' }).click();
  await (await chooser).setFiles(fileOf('again.mp4', size));
  await ada.page.getByRole('dialog').getByRole('button', { name: 'Send' }).click();
  await ben.page.locator('[data-msg-id]', { hasText: 'again.mp4' }).nth(1).waitFor();

  const begun = await watchTransfer(ben.page, -1);
  await receive(ben.page, 'again.mp4');
  expect(await begun()).toBeGreaterThan(10);
  expect(await open(ben.page, 'again.mp4')).toBe(hashOf(size));
});
