/*
 * Runs the QR code scanner in a real browser, with a fake camera or a chosen photo, and checks
 * what reaches `onScan`. Each test has its own React root, and a further `show` changes the
 * properties of the scanner already on the page. Scanning goes on in the background, so the tests
 * poll for its results.
 */
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { setLocale } from '../../foundation/translate';
import { createOverlays, OverlayRoot, QrScannerModal } from '..';
import { drawCode, showToCamera } from '../testing/fakeCamera';

const INVITE_LINK = `https://halvex.example/?chatWith=did%3Aquor%3A${'5f'.repeat(16)}&name=Ada&quorId=ada_l`;

let root: Root;
const overlays = createOverlays();
const scanned = vi.fn();
const closed = vi.fn();
beforeEach(() => {
  setLocale('en');
  root = createRoot(document.body.appendChild(document.createElement('div')));
});
afterEach(() => {
  root.unmount();
  document.body.replaceChildren();
  vi.clearAllMocks();
});

/**
 * Properties that are left out return to their defaults: `show({ accepts })` after `show({
 * accepts, isLocked: true })` unlocks the app again.
 */
function show({
  isOpen = true,
  isLocked = false,
  accepts = undefined as ((text: string) => boolean) | undefined,
} = {}) {
  root.render(
    <OverlayRoot overlays={overlays} lock={isLocked && <button type="button">Unlock</button>}>
      {isOpen && <QrScannerModal onScan={scanned} onClose={closed} accepts={accepts} />}
    </OverlayRoot>,
  );
}

/** Gives the QR code scanner a picture, as if the user had chosen it from the phone's album. */
async function choose(picture: HTMLCanvasElement) {
  const content = await new Promise<Blob>((done) => picture.toBlob((blob) => done(blob!), 'image/jpeg', 0.85));
  // The `files` of an input must be a `FileList`, which has no constructor, so a `DataTransfer`
  // builds one.
  const files = new DataTransfer();
  files.items.add(new File([content], 'photo.jpg', { type: 'image/jpeg' }));
  // Stands in for the next `click()` on an input, which would open the file dialog. Setting
  // `files` from a script fires no event, so `change` is dispatched by hand.
  vi.spyOn(HTMLInputElement.prototype, 'click').mockImplementationOnce(function (this: HTMLInputElement) {
    this.files = files.files;
    this.dispatchEvent(new Event('change'));
  });
  await page.getByRole('button', { name: 'Select from Album' }).click();
}

// The invitation has 100 characters. The last text has 924, which are 24 plus 450 times two, so
// its QR code is much denser.
test.each([
  ['an invitation link', INVITE_LINK, false],
  ['a white code on black', INVITE_LINK, true],
  ['the long code that moves an account to another device', `halvex://migrate?v=2&ct=${'c4'.repeat(450)}`, false],
])('the scanner switches its camera off, and then reports the QR code once: %s', async (_what, text, whiteOnBlack) => {
  const camera = showToCamera(text, { whiteOnBlack });
  const wasWatching: boolean[] = [];
  // Notes the state of the camera during the callback itself. A check after the poll could not
  // tell which came first.
  scanned.mockImplementationOnce(() => wasWatching.push(camera.isWatching()));
  show();
  await expect.poll(() => scanned.mock.calls).toEqual([[text]]);
  expect(wasWatching).toEqual([false]);
  expect(closed).not.toHaveBeenCalled();
});

test('the camera stays off if the user closes the scanner before allowing the camera', async () => {
  let allow = () => {};
  const asked = new Promise<void>((answer) => {
    allow = answer;
  });
  const camera = showToCamera(INVITE_LINK, { asked });
  show();
  await userEvent.click(page.getByRole('button', { name: 'Close' }));
  await expect.poll(() => closed.mock.calls.length).toBe(1);
  show({ isOpen: false });
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
  allow();
  // Makes sure that the camera was really requested. Otherwise the next check would also pass if
  // nothing had ever asked for it.
  await expect.poll(camera.asks).toBe(1);
  expect(camera.isWatching()).toBe(false);
  expect(scanned).not.toHaveBeenCalled();
});

test('the scanner ignores QR codes that it is not looking for, and its camera is off while the app is locked', async () => {
  const camera = showToCamera('hello');
  const accepts = vi.fn((text: string) => text !== 'hello');
  show({ accepts });
  // A second call shows that the scanner goes on reading frames after it has refused a code.
  await expect.poll(() => accepts.mock.calls.length).toBeGreaterThan(1);
  show({ accepts, isLocked: true });
  await expect.poll(camera.isWatching).toBe(false);
  // The scanner opens the camera anew after unlocking, and only then meets this code.
  showToCamera(INVITE_LINK);
  show({ accepts });
  await expect.poll(() => scanned.mock.calls).toEqual([[INVITE_LINK]]);
});

test('nothing is scanned while a dialog covers the scanner', async () => {
  const camera = showToCamera('hello');
  const accepts = vi.fn((text: string) => text !== 'hello');
  show({ accepts });
  await expect.poll(() => accepts.mock.calls.length).toBeGreaterThan(1);
  // Copies the calls at the moment of the answer, because `scanned.mock.calls` grows as soon as
  // the scanner is uncovered.
  const scannedByTheAnswer = overlays.confirm({ title: 'Answer?' }).then(() => [...scanned.mock.calls]);
  await expect.element(page.getByRole('alertdialog')).toBeVisible();
  await expect.poll(camera.isWatching).toBe(false);
  showToCamera(INVITE_LINK);
  await userEvent.click(page.getByRole('button', { name: 'OK' }));
  expect(await scannedByTheAnswer).toEqual([]);
  await expect.poll(() => scanned.mock.calls).toEqual([[INVITE_LINK]]);
});

test('the scanner finds a small QR code in a large photo, and says if a photo contains none', async () => {
  navigator.mediaDevices.getUserMedia = async () => {
    throw new DOMException('', 'NotAllowedError');
  };
  show();
  await expect.element(page.getByText(/^Camera permission denied/)).toBeVisible();
  await choose(drawCode('', { width: 4000, height: 3000, side: 0 }));
  await expect.element(page.getByText('No valid QR code found in the image')).toBeVisible();
  // In the copy reduced to 1000 px, which `decodeQrFromImage` searches first, a code of 400 px in
  // a width of 4000 px has only 100 px left.
  await choose(drawCode(INVITE_LINK, { width: 4000, height: 3000, side: 400 }));
  await expect.poll(() => scanned.mock.calls).toEqual([[INVITE_LINK]]);
});
