/** Tests scanning QR codes with a fake camera, which films a picture from a file. */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Browser, chromium, type Page } from 'playwright';
import encodeQR from 'qr';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { launchOptions } from '../scripts/chromium.mjs';
import { buildInviteUrl } from '../src/foundation/contactInput';
import { fetchCloudCopy } from '../src/vault/cloudCopy';
import { appIn } from './appInPage';
import { acceptFriend, openRestore, openSafetyNumber, openThread, TEST_ACCOUNT_PASSWORD } from './steps';
import { startTestApp, type TestApp } from './testApp';

/**
 * Every picture is written to the same file in this folder, because the browser gets the path only
 * once, when it starts.
 */
const folder = mkdtempSync(join(tmpdir(), 'camera-'));
const film = join(folder, 'seen.y4m');
const [CAMERA_WIDTH, CAMERA_HEIGHT] = [640, 480];

/** Writes a video for the fake camera, which shows this QR code. It contains only brightness, and no colours. */
function holdUp(text: string, { whiteOnBlack = false } = {}): void {
  const rows = encodeQR(text, 'raw', { ecc: 'medium', border: 4 });
  // Whole pixels for each square of the code, so that all squares are equally large. With 41 rows,
  // border included, a square has 11 pixels and the code covers 451 of the 480 lines.
  const size = Math.floor(CAMERA_HEIGHT / rows.length);
  // The 80 pixels on the left centre a square of 480 in a width of 640. Points outside the code
  // have no entry and count as light. `y` may be a fraction, which the rounding removes: with
  // squares of 11 pixels, pixel 7050 has x = 10 and y = 11.02, so it lies in row 1 but left of the
  // code, and is light.
  const isDark = (x: number, y: number) => rows[Math.floor(y / size)]?.[Math.floor((x - 80) / size)] ?? false;
  const [dark, light] = whiteOnBlack ? [235, 16] : [16, 235];
  const luma = Buffer.from(
    Array.from({ length: CAMERA_WIDTH * CAMERA_HEIGHT }, (_, i) =>
      isDark(i % CAMERA_WIDTH, i / CAMERA_WIDTH) ? dark : light,
    ),
  );
  // In this format each of the two colour planes has a quarter as many values as the picture has
  // pixels, so together they fill half: 153,600 bytes for 307,200 pixels. The value 128 means no
  // colour.
  const frame = Buffer.concat([Buffer.from('FRAME\n'), luma, Buffer.alloc((CAMERA_WIDTH * CAMERA_HEIGHT) / 2, 128)]);
  const head = Buffer.from(`YUV4MPEG2 W${CAMERA_WIDTH} H${CAMERA_HEIGHT} F20:1 Ip A1:1 C420jpeg\n`);
  // Twenty equal frames at 20 frames per second make one second of film.
  writeFileSync(film, Buffer.concat([head, ...Array.from({ length: 20 }, () => frame)]));
}

let browser: Browser;
let app: TestApp;
beforeAll(async () => {
  // Gives the camera a readable film from the start; each test step overwrites it before it opens
  // the scanner.
  holdUp('nothing yet');
  const { args = [], ...options } = launchOptions();
  // The usual arguments are kept and the film is added to them; passing only the new one would
  // drop the others.
  browser = await chromium.launch({ ...options, args: [...args, `--use-file-for-fake-video-capture=${film}`] });
  app = await startTestApp({}, browser);
});
afterAll(async () => {
  // If the setup failed halfway, `app` or `browser` is undefined. The question marks let the rest
  // of the cleanup go on and delete the folder.
  await app?.stop();
  await browser?.close();
  rmSync(folder, { recursive: true });
});

const didOf = async (page: Page) => (await appIn(page)).evaluate(({ store }) => store.get().myIdentity!.did);

test('scanning a QR code can add a friend, verify a safety number, and sign in on this device', async () => {
  const [cal, dee] = await Promise.all([app.newUser('cal_m'), app.newUser('dee_o')]);
  // This code is light on a dark ground, so the scanner has to read inverted codes, too. The two
  // codes below have the usual colours.
  holdUp(buildInviteUrl(app.origin, await didOf(dee.page), 'Dee', dee.name), { whiteOnBlack: true });
  await cal.page.getByRole('button', { name: 'Scan QR Code' }).click();
  await cal.page.getByRole('dialog', { name: 'New friends' }).getByText('Waiting for acceptance').waitFor();
  await cal.page.getByRole('button', { name: 'Close' }).click();
  await acceptFriend(dee.page, cal.name);

  const theirs = await openSafetyNumber(dee.page);
  // The film must show Dee's number before Cal presses 'Scan to compare', or the camera would
  // still show the invitation.
  holdUp(`hv-sn:v1:${theirs.replaceAll(' ', '')}`);
  await openThread(cal.page, dee.name);
  await openSafetyNumber(cal.page);
  await cal.page.getByRole('button', { name: 'Scan to compare' }).click();
  await cal.page.getByRole('button', { name: 'Confirm match' }).click();
  await cal.page.getByRole('dialog').getByRole('button', { name: 'Verified' }).waitFor();

  const { page } = await app.newDevice('cal_m');
  const copy = await fetchCloudCopy({ httpBase: app.origin }, cal.name, TEST_ACCOUNT_PASSWORD);
  // A text instead of a copy is the reason for the failure, so it becomes the error message. After
  // this check, `copy` is known to have a `mnemonic`.
  if (typeof copy === 'string') throw new Error(copy);
  holdUp(copy.mnemonic);
  await openRestore(page);
  await page.getByRole('button', { name: /^Scan/ }).click();
  await page.getByLabel('Password for all your devices').fill(TEST_ACCOUNT_PASSWORD);
  await page.getByLabel('Confirm Password').fill(TEST_ACCOUNT_PASSWORD);
  await page.getByRole('button', { name: 'Confirm & Enter' }).click();
  await page.getByRole('heading', { name: /^Chats/ }).waitFor();
  // The same `did` on both devices shows that the scanned words have restored Cal's account and
  // not created a new one.
  expect(await didOf(page)).toBe(await didOf(cal.page));
});
