/** Tests sending, showing and finding photos, files and voice notes. */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright';
import { expect, onTestFinished, test } from 'vitest';
import { appIn } from './appInPage';
import { attach, befriend, openThread } from './steps';
import { startAppForFile } from './testApp';

/**
 * All tests share these three users, and what one test sends stays in the chats. Later tests count
 * on it: the expected file lists and the totals in the gallery include files from earlier tests,
 * so adding or removing a file here changes numbers further down.
 */
const app = await startAppForFile();
const [ada, ben] = await app.twoUsers();
const cal = await app.newUser('cal_m');
await befriend(ada, cal);
// Use a window that is wide enough to show the list of chats beside the conversation.
await ada.page.setViewportSize({ width: 1_280, height: 800 });
/**
 * Needs the wide window set above, because the row of another chat must be in reach while a
 * conversation is open.
 */
const goTo = (name: string) => ada.page.locator('[data-row]', { hasText: name }).first().click();
await goTo(ben.name);
await openThread(ben.page, ada.name);
/**
 * A screenshot serves as a genuine PNG picture, which the app can decode and convert.
 */
const photo = await ada.page.screenshot();

/**
 * The content equals the name, so a test can tell from a downloaded file whether it is the right
 * one.
 */
const textFile = (name: string) => ({ name, mimeType: 'text/plain', buffer: Buffer.from(name) });
/** The names of the text files in the open chat, in order. */
const filesAt = (page: Page) =>
  page
    .getByRole('log')
    .evaluate((log) =>
      [...log.querySelectorAll('button')].flatMap((button) => button.textContent.match(/^\S+?\.txt/)?.[0] ?? []),
    );
/**
 * Counts the messages in the open chat that still say they are waiting or uploading. Zero means
 * that no upload is pending there.
 */
const sends = (page: Page) =>
  page
    .getByRole('log')
    .getByText(/^(Waiting to send|Uploading)/)
    .count();

test('photos and a file can be sent, opened and saved', async () => {
  const picture = (name: string) => ({ name: `${name}.png`, mimeType: 'image/png', buffer: photo });
  await attach(ada.page, 'Photos', ['beach', 'dunes', 'pier'].map(picture));
  await attach(ada.page, 'Encrypted File', textFile('list.txt'));
  // The pictures were attached as PNG but arrive with names ending in ".jpg", because the app
  // converts photos before sending.
  for (const name of ['pier.jpg', 'dunes.jpg', 'beach.jpg']) await ben.page.getByRole('img', { name }).waitFor();
  await ben.page.getByRole('img', { name: 'beach.jpg' }).click();
  const viewer = ben.page.getByRole('dialog', { name: 'beach.jpg' });
  // Waiting for the download begins before the click. In the other order, a fast download could
  // happen before anyone listens.
  const [saved] = await Promise.all([
    ben.page.waitForEvent('download'),
    viewer.getByRole('button', { name: 'Save' }).click(),
  ]);
  expect(saved.suggestedFilename()).toBe('beach.jpg');
  await ben.page.keyboard.press('Escape');
  await viewer.waitFor({ state: 'detached' });
  // Tapping a file downloads it at once, whereas a photo first opens in a viewer.
  const [file] = await Promise.all([
    ben.page.waitForEvent('download'),
    ben.page.getByRole('button', { name: /list\.txt/ }).click(),
  ]);
  expect(await readFile(await file.path(), 'utf8')).toBe('list.txt');
});

/** Simulates dragging files onto an element. Returns whether the app has handled the events `dragenter`, `dragover` and `drop`. */
const drop = (page: Page, onto: string, names: string[]) =>
  page.evaluate(
    ({ onto, names }) => {
      const dataTransfer = new DataTransfer();
      for (const name of names) dataTransfer.items.add(new File([name], name, { type: 'text/plain' }));
      const target = document.querySelector(onto)!;
      // `dispatchEvent` returns false if a listener has called `preventDefault`. The negation
      // makes that true, so `[false, true, true]` means that the app handled all but `dragenter`.
      return ['dragenter', 'dragover', 'drop'].map(
        (type) => !target.dispatchEvent(new DragEvent(type, { bubbles: true, cancelable: true, dataTransfer })),
      );
    },
    { onto, names },
  );

test('of seven dropped files the first five are sent to the chat under the mouse; files dropped outside a chat are not sent', async () => {
  const names = Array.from({ length: 7 }, (_, i) => `note${i}.txt`);
  await drop(ada.page, '[role=log]', names);
  // Ada changes chats right after the drop, when files may still be uploading. They must go to Ben
  // nevertheless, not to the chat that is open when an upload ends.
  await goTo('cal_m');
  // Of note0 to note6, note0 to note4 arrive, in the order in which they were dropped.
  await expect.poll(() => filesAt(ben.page)).toEqual(['list.txt', ...names.slice(0, 5)]);
  // Outside a chat, the app still has to handle `dragover` and `drop`. Otherwise the browser would
  // open the file in place of the app.
  expect(await drop(ada.page, '[role=tablist], nav, h1', ['stray.txt'])).toEqual([false, true, true]);
  // Cal's chat is open here. It must contain neither the stray file nor any of Ben's.
  expect(await filesAt(ada.page)).toEqual([]);
  await goTo(ben.name);
  await expect.poll(() => filesAt(ada.page)).toEqual(['list.txt', ...names.slice(0, 5)]);
});

test('a pasted picture is sent, but cells copied from a spreadsheet are pasted as text', async () => {
  const paste = (types: string[]) =>
    ada.page.getByLabel('Message…').evaluate(
      (field, { types, png }) => {
        // Each clipboard holds a picture, and the list of types decides which texts lie beside it.
        // The result is true if the app took over the paste, and false if it left it to the
        // browser.
        const clipboardData = new DataTransfer();
        for (const type of types) clipboardData.setData(type, 'cells');
        // The picture comes into the page as base64 text and is turned back into bytes here.
        const bytes = Uint8Array.from(atob(png), (char) => char.charCodeAt(0));
        clipboardData.items.add(new File([bytes], 'pasted.png', { type: 'image/png' }));
        return !field.dispatchEvent(new ClipboardEvent('paste', { bubbles: true, cancelable: true, clipboardData }));
      },
      { types, png: photo.toString('base64') },
    );
  // A spreadsheet offers plain text, HTML and a picture of the same cells, so plain text has to
  // win.
  expect(await paste(['text/plain', 'text/html'])).toBe(false);
  // HTML without plain text is what a picture copied from a web page brings along, so here the
  // picture has to win.
  expect(await paste(['text/html'])).toBe(true);
  // A count of one shows that the first paste sent no picture.
  await expect.poll(() => ben.page.getByRole('img', { name: 'pasted.jpg' }).count()).toBe(1);
});

test('while the privacy shield hides a chat, the shield names the friend who will get a dropped file', async () => {
  const { page } = ada;
  // The browser's drag command takes paths of files on disk, so this test needs a real file. The
  // folder is removed even if the test fails.
  const folder = mkdtempSync(join(tmpdir(), 'halvex-drop-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const files = [join(folder, 'elsewhere.txt')];
  writeFileSync(files[0]!, 'elsewhere');
  // The position is measured while the field is still visible. The drag then goes to that point,
  // whatever covers it.
  const { x, y } = (await page.getByLabel('Message…').boundingBox())!;
  const devTools = await page.context().newCDPSession(page);
  // Unlike `drop` above, which picks its target element, this drag goes through the browser's own
  // input and reaches whatever is on top at that point. That is how the test shows that the shield
  // accepts the file.
  const drag = (type: 'dragEnter' | 'dragOver' | 'drop') =>
    devTools.send('Input.dispatchDragEvent', { type, x, y, data: { items: [], files, dragOperationsMask: 1 } });
  // The app takes this event as the window losing the focus, and covers the chat.
  await page.evaluate(() => void dispatchEvent(new Event('blur')));
  const shield = page.getByText('End-to-End Encrypted Session');
  await shield.waitFor();
  await drag('dragEnter');
  await drag('dragOver');
  await page.getByText('Drop to send').waitFor();
  expect(await page.getByText('Drop to send').locator('..').innerText()).toContain(ben.name);
  await drag('drop');
  // The drop must not uncover the chat. The shield is still required here, until the focus event
  // below lifts it.
  await shield.waitFor();
  await page.evaluate(() => void dispatchEvent(new Event('focus')));
  await expect.poll(async () => (await filesAt(ben.page)).at(-1)).toBe('elsewhere.txt');
});

test('a voice note reaches the friend for whom it was recorded, even if another chat opens meanwhile; sliding up or left cancels a recording', async () => {
  const { page } = ada;
  const talk = page.getByRole('button', { name: 'Hold to talk' });
  // Holds the button down and returns its position, from which the caller can slide. It waits
  // until the clock shows at least 0:01, so the recording is certain to have begun. The caller has
  // to release the mouse.
  const press = async () => {
    const { x, y } = (await talk.boundingBox())!;
    await page.mouse.move(x + 9, y + 9);
    await page.mouse.down();
    const card = page.getByText(/^Release to send/).locator('..');
    await card.getByText(/^0:(0[1-9]|[1-5]\d)$/).waitFor();
    return { x, y };
  };
  // The first round slides 90 pixels up, the second 90 pixels left. Each starts from the point
  // where the mouse was pressed.
  for (const [left, up] of [
    [0, 90],
    [90, 0],
  ] as const) {
    const { x, y } = await press();
    await page.mouse.move(x + 9 - left, y + 9 - up);
    await page.getByText('Release to cancel').waitFor();
    await page.mouse.up();
    await page.getByText('Release to cancel').waitFor({ state: 'detached' });
  }

  await press();
  // The mouse is holding the button, so the test can't click another chat. It opens one through
  // the app's services instead, choosing the first contact who isn't the current one.
  await (await appIn(page)).evaluate(({ store, services }) => {
    const { contacts, activeContactDid } = store.get();
    services.threads.openThread(contacts.find(({ did }) => did !== activeContactDid)!.did);
  });
  await page.mouse.up();
  const play = ben.page.getByRole('button', { name: 'Play', exact: true });
  await play.waitFor();
  // Ben has the note, and Cal's chat, which Ada has open now, shows none.
  expect([await play.count(), await page.getByRole('button', { name: 'Play', exact: true }).count()]).toEqual([1, 0]);

  const audio = ben.page.locator('audio');
  // The length is NaN until the audio has loaded, and can be Infinity for a recording whose file
  // states no length. Neither is less than 60, so this waits for a real length.
  await expect.poll(() => audio.evaluate((element: HTMLAudioElement) => element.duration)).toBeLessThan(60);
  await play.click();
  await expect.poll(() => audio.evaluate((element: HTMLAudioElement) => element.played.length)).toBeGreaterThan(0);
  // Ada goes back to Ben's chat, to which the next recording belongs.
  await goTo(ben.name);

  // An incoming call stops the recording. The voice note is kept, but is only sent when the user taps "Resend".
  await press();
  await (await appIn(ben.page)).evaluate(({ store, services }, name) => {
    void services.calls.startOutgoing(store.get().contacts.find((contact) => contact.name === name)!.did, 'audio');
  }, ada.name);
  await page.getByText('A call ended the recording').waitFor();
  // The recording has already ended, so letting go of the button must not send it. Ben's count is
  // still one afterwards.
  await page.mouse.up();
  await page.getByRole('button', { name: 'Decline' }).click();
  expect(await play.count()).toBe(1);
  await page.getByRole('button', { name: 'Resend' }).click();
  await expect.poll(() => play.count()).toBe(2);
});

test('a screen reader can record and cancel a voice note, although it presses and releases the button in the same moment', async () => {
  const play = ben.page.getByRole('button', { name: 'Play', exact: true });
  const before = await play.count();
  const press = (name: string) => ada.page.getByRole('button', { name, exact: true }).click();
  // Matches "1s" or "12s" but not "0s", so waiting for it means that at least a second has been
  // recorded.
  const recording = ada.page.getByText(/^[1-9]\d*s/);
  await press('Hold to talk');
  await recording.waitFor();
  await press('Cancel');
  await recording.waitFor({ state: 'detached' });
  // Pressing Enter starts the next recording, because the focus has returned to the microphone button.
  await ada.page.keyboard.press('Enter');
  await recording.waitFor();
  await press('Stop and send');
  // Two recordings were started, and just one arrives, because the first was cancelled.
  await expect.poll(() => play.count()).toBe(before + 1);
});

test('the gallery counts all shared files, and downloads a video only when it is tapped; the app lock covers an open picture', async () => {
  // The files go straight to the service, since a drop would take only five of them. All 38 photos
  // have the same content and differ in name, from p0 to p37.
  await (await appIn(ada.page)).evaluate(async ({ store, services }) => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 40, height: 30 });
    const png = await new Promise<Blob | null>((done) => canvas.toBlob(done));
    const photos = Array.from({ length: 38 }, (_, i) => new File([png!], `p${i}.png`, { type: 'image/png' }));
    const film = new File([new Uint8Array(900_000)], 'film.mp4', { type: 'video/mp4' });
    await services.attachments.send(store.get().activeContactDid, [...photos, film]);
  });
  await expect.poll(() => ben.page.getByRole('button', { name: /film\.mp4/ }).count()).toBe(1);
  await expect.poll(() => sends(ada.page)).toBe(0);

  const { page } = ben;
  await page.getByRole('button', { name: 'More', exact: true }).click();
  await page.getByRole('button', { name: 'Media & Files' }).click();
  const gallery = page.getByRole('dialog', { name: 'Media & Files' });
  // 43 is the sum of three photos and one pasted picture from earlier tests, plus 38 photos and
  // the film.
  await gallery.getByRole('tab', { name: /Photos & Videos\s*43/ }).waitFor();
  // Seven files: list.txt, five notes and elsewhere.txt. Voice notes are in neither number.
  await gallery.getByRole('tab', { name: /Files\s*7/ }).waitFor();
  await expect.poll(() => gallery.locator('img').count()).toBeGreaterThan(25);
  // The hashes of the video's pieces, by which the test recognises downloads of the video.
  const pieces = await (await appIn(page)).evaluate(({ store }) => {
    const messages = Object.values(store.get().conversations).flat();
    return messages.find(({ text }) => text.includes('film.mp4'))!.text.match(/[0-9a-f]{64}/g)!;
  });
  // A set counts a piece once, even if it is requested again.
  const fetched = new Set<string>();
  page.on('request', (request) => {
    for (const piece of pieces) if (request.url().includes(`/blobs/${piece}`)) fetched.add(piece);
  });
  await Promise.all([page.waitForEvent('download'), gallery.getByRole('button', { name: /film\.mp4/ }).click()]);
  // The tap fetches two pieces, which together hold the film.
  expect(fetched.size).toBe(2);

  await gallery.getByRole('button', { name: /^p37\.jpg/ }).click();
  const viewer = page.getByRole('dialog', { name: 'p37.jpg' });
  await viewer.getByRole('img').waitFor();
  const handle = await appIn(page);
  // Looks up which element lies at the centre of the window. The viewer is on top if it contains
  // that element, so this notices a cover that leaves the viewer itself in the page.
  const isOnTop = () =>
    viewer.evaluate((layer) => layer.contains(document.elementFromPoint(innerWidth / 2, innerHeight / 2)));
  expect(await isOnTop()).toBe(true);
  // The lock is set in the store, without the steps a user would take. The viewer stays open
  // beneath it, and its picture must be covered.
  await handle.evaluate(({ store }) => store.set('appLocked', true));
  await expect.poll(isOnTop).toBe(false);
  await handle.evaluate(({ store }) => store.set('appLocked', false));
  await page.keyboard.press('Escape');
  await viewer.waitFor({ state: 'detached' });
  await page.keyboard.press('Escape');
});
