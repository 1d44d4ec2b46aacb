/*
 * Checks the steps of an update on a phone and in a browser. The phone tests keep the real
 * `createApkUpdater` between the steps and a fake bridge, so they see the exact calls that would
 * reach the device; they emit its events by hand and read the result through `stepOf`. The browser
 * test supplies its own download and reload, and decides itself when a build arrives and with what
 * result.
 */
import { expect, test, vi } from 'vitest';
import { createFakeNativeBridge } from '../device/testing/fakeNativeBridge';
import { createApkUpdater } from './apkUpdater';
import { createUpdateSteps } from './updateSteps';
import { readVersionRecord } from './versionRecord';

/**
 * Two characters times 32 make the 64 hexadecimal digits of a SHA-256 hash. Upper case here, and
 * the blanks around it in `release`, exercise the clean-up before the hash goes to the phone.
 */
const digest = 'AB'.repeat(32);
const release = readVersionRecord({
  version: '3',
  apkUrl: 'https://halvex.example/app.apk',
  apkSha256: ` ${digest}\n`,
})!;

/**
 * Entries in `answers` replace the default permission, and an `Error` as the answer makes that
 * call fail. The browser half of the dependencies does nothing here.
 */
function phone(answers = {}) {
  const native = createFakeNativeBridge({ 'ApkUpdater.canInstallUnknownApps': { canInstall: true }, ...answers });
  const opened: string[] = [];
  const apk = createApkUpdater(native, (url) => void opened.push(url));
  const steps = createUpdateSteps({ apk, fetchNewBuild: async () => false, reload() {} });
  return { native, opened, ...steps };
}
/** The packages that the phone was told to download and install. */
const downloads = ({ calls }: ReturnType<typeof phone>['native']) =>
  calls.filter(([operation]) => operation === 'ApkUpdater.downloadAndInstall').map(([, download]) => download);

test('the phone gets the hash by which it checks an update, and after a retry it reports each event of the download only once', async () => {
  const { native, updateInApp, download, stepOf, subscribe } = phone();
  await updateInApp(release);
  expect(downloads(native)).toEqual([{ url: release.apkUrl, expectedSha256: digest.toLowerCase() }]);
  native.emit('ApkUpdater.downloadError', { error: 'the line broke' });
  expect(stepOf(release)).toEqual({ phase: 'error', text: 'the line broke' });

  // The retry must detach the listeners of the first attempt. If they stayed, each event below
  // would be reported twice.
  download(release);
  // Subscribed after the download began, so the two expected calls are the progress and the
  // completion, not the start.
  const told = vi.fn();
  subscribe(told);
  const progress = { percent: 40, bytesRead: 4, totalBytes: 10 };
  native.emit('ApkUpdater.downloadProgress', progress);
  expect(stepOf(release)).toEqual({ phase: 'downloading', progress });
  native.emit('ApkUpdater.downloadComplete', {});
  expect(stepOf(release)).toEqual({ phase: 'completed' });
  expect(told).toHaveBeenCalledTimes(2);
  // The spread makes another object, and the step belongs to the accepted record alone.
  expect(stepOf({ ...release, version: '4' })).toEqual({ phase: 'idle' });
});

test('a download that is reported late as failed does not hide the progress of the next attempt', async () => {
  const { native, download, stepOf } = phone({ 'ApkUpdater.downloadAndInstall': new Error('the line broke') });
  // The first attempt fails asynchronously, so its error handler runs after the second attempt has
  // begun. Stopping the first attempt makes that handler keep quiet.
  download(release);
  native.answers['ApkUpdater.downloadAndInstall'] = undefined;
  download(release);
  // Pending promise callbacks run before a timer does, so the late failure has had its chance to
  // do harm.
  await new Promise((done) => setTimeout(done));
  expect(stepOf(release).phase).toBe('downloading');
});

test('a phone that may not install packages asks the user to allow it before an update', async () => {
  // A failed permission query counts as "not allowed", so the user is asked and nothing is
  // downloaded yet.
  const { native, updateInApp, grantAndDownload, stepOf } = phone({ 'ApkUpdater.canInstallUnknownApps': new Error() });
  await updateInApp(release);
  expect([stepOf(release), downloads(native)]).toEqual([{ phase: 'perm_nudge' }, []]);
  await grantAndDownload(release);
  expect(native.calls.map(([operation]) => operation)).toContain('ApkUpdater.openInstallPermissionSettings');
  // The query would still fail, yet the download starts, because `grantAndDownload` doesn't repeat
  // it.
  expect(downloads(native)).toHaveLength(1);
});

test.each([
  ['an update without a hash', { apkSha256: '' }],
  ['an update with an incomplete hash', { apkSha256: 'ab'.repeat(16) }],
  ['an update over plain HTTP', { apkUrl: 'http://halvex.example/app.apk' }],
])('an update without a complete hash, or over plain HTTP, is not installed: %s', async (_what, flaw) => {
  const { native, updateInApp, stepOf } = phone();
  // Kept in a constant because `stepOf` needs the same object that was passed to the update.
  const flawed = { ...release, ...flaw };
  await updateInApp(flawed);
  await expect.poll(() => stepOf(flawed).phase).toBe('error');
  expect(downloads(native)).toEqual([]);
});

test('an update is downloaded in the browser only from an https address', async () => {
  // The failing bridge call forces the fallback that opens a page, so both ways are checked: of
  // three addresses, only the https one reaches either.
  const { native, opened, downloadInBrowser } = phone({ 'ApkUpdater.openBrowserDownload': new Error() });
  for (const apkUrl of ['javascript:alert(1)', 'http://halvex.example/app.apk', release.apkUrl])
    await downloadInBrowser({ ...release, apkUrl });
  expect(native.calls).toEqual([['ApkUpdater.openBrowserDownload', { url: release.apkUrl }]]);
  expect(opened).toEqual([release.apkUrl]);
});

test('an update is downloaded once, shows its progress, and reloads the page only if the user agrees', async () => {
  const asked: string[] = [];
  // `fetchNewBuild` below replaces both functions, so the test can report progress and end the
  // download when it likes.
  let arrive = (_isHere: boolean) => {};
  let tell = (_share: number) => {};
  let reloads = 0;
  const steps = createUpdateSteps({
    apk: createApkUpdater(createFakeNativeBridge({}), () => {}),
    fetchNewBuild: (build, onShare) => {
      asked.push(build);
      tell = onShare;
      return new Promise((resolve) => {
        arrive = resolve;
      });
    },
    reload: () => void reloads++,
  });
  const record = readVersionRecord({ version: '3', build: 'fern' })!;
  // A download in advance has no accepted record, so its progress leaves the step idle.
  void steps.fetchBuild(record);
  tell(0.2);
  expect(steps.stepOf(record)).toEqual({ phase: 'idle' });
  // Joins the running download instead of starting another. The step is set before the first
  // `await`, so the share of 0.4 is shown at once.
  const refused = steps.applyUpdate(
    record,
    async () => false,
    async () => {},
  );
  tell(0.4);
  expect(steps.stepOf(record)).toEqual({ phase: 'updating', share: 0.4 });
  arrive(true);
  await refused;
  expect([steps.stepOf(record), reloads]).toEqual([{ phase: 'idle' }, 0]);
  // If unsaved data cannot be stored, the update goes on all the same.
  await steps.applyUpdate(
    record,
    async () => true,
    () => Promise.reject(new Error('full')),
  );
  // The build had stayed after the refusal, so agreeing needs no second request. The rejected save
  // doesn't prevent the reload.
  expect([asked, reloads]).toEqual([['fern'], 1]);

  const other = { ...record, build: 'moss' };
  const failing = steps.applyUpdate(
    other,
    async () => true,
    async () => {},
  );
  arrive(false);
  await failing;
  expect([steps.stepOf(other).phase, reloads]).toEqual(['error', 1]);
  // A failed download is removed from the known builds, so asking again requests "moss" a second
  // time.
  void steps.fetchBuild(other);
  expect(asked).toEqual(['fern', 'moss', 'moss']);
});
