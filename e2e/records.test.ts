/** Tests diagnostics and security logs, which help users to find faults without revealing private data. */
import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import type { Locator, Page } from 'playwright';
import { expect, onTestFinished, test } from 'vitest';
import { startGateway } from '../server/gateway';
import { buildInviteUrl } from '../src/foundation/contactInput';
import type { SheetName } from '../src/foundation/sheets';
import { appIn } from './appInPage';
import { makeAccount, openSettings, signOut, unlock } from './steps';
import { startAppForFile } from './testApp';
import { changePhone, phoneCalls, putIntoPhone } from './testPhone';

const app = await startAppForFile();

async function openDiagnostics(page: Page): Promise<Locator> {
  await openSettings(page, 'Diagnostics');
  await page.getByRole('button', { name: 'Network and channel status' }).click();
  return page.getByRole('dialog', { name: 'Diagnostics' });
}

/** Opens a sheet directly, by changing the app's state. */
async function openSheet(page: Page, name: SheetName): Promise<Locator> {
  // Replaces the whole list of open sheets instead of adding to it, so a sheet that was open
  // before does not stay beside the new one.
  await (await appIn(page)).evaluate(({ store }, name) => store.set('openSheets', [{ id: 1, name, about: {} }]), name);
  // Matches a dialog of any name, so only one may be open at a time. Playwright looks it up anew
  // at each use, which is why `log` in the security log test still works after the sheet has been
  // closed and opened again.
  return page.getByRole('dialog');
}

test('a diagnostics report names the error but no people or texts, and can only leave the page through the clipboard', async () => {
  // Use an account without friends, because the page would otherwise also send requests about them.
  const { page, context } = await app.newUser('cal_m');
  await context.grantPermissions(['clipboard-read', 'clipboard-write']);
  // The made-up ID ends in 32 digits, "1a2b" eight times. It is long and regular enough not to
  // turn up in a report by chance.
  const [did, name] = [`did:quor:${'1a2b'.repeat(8)}`, 'ben_k'] as const;
  const invite = buildInviteUrl(app.origin, did, name, name);
  const lines: string[] = [];
  // Listen before the reload, because the line about the gateway is written while the app starts
  // and is checked at the end.
  page.on('console', (line) => lines.push(line.text()));
  await page.reload();
  await page.getByRole('heading', { name: /^Chats/ }).waitFor();
  // Wait until the service worker has stored the app for offline use.
  await expect.poll(() => page.evaluate(async () => Boolean(await caches.match('/kept-build')))).toBe(true);
  const sheet = await openDiagnostics(page);
  await sheet.getByText('QuorTelemetry engine initialized').waitFor();
  const requests: string[] = [];
  // Record the page's requests, except those for the app's own files, for updates, and for changes by other devices.
  page.on('request', (request) => {
    // From here on, each request that the pattern does not exempt ends up in `requests` and fails
    // the check for an empty list below.
    if (!/\/(assets\/|version\.json|quorid\/vault\/people\?rev=\d+$)/.test(request.url())) requests.push(request.url());
  });
  // Copies the report and reads it back from the clipboard. The confirmation of an earlier copy
  // must be gone before the next call, or it would be taken for the new one.
  const copyReport = async () => {
    // Click and wait for the confirmation at the same time, because it disappears after a moment.
    await Promise.all([
      sheet.getByRole('img', { name: 'copied' }).waitFor(),
      sheet.getByRole('button', { name: 'Copy diagnostics report' }).click(),
    ]);
    return page.evaluate(() => navigator.clipboard.readText());
  };

  await page.evaluate(
    `setTimeout(() =>\n JSON.parse('a quokka, a heron'))\n//# sourceURL=${app.origin}/assets/broken-Dx81saQ2.js`,
  );
  await page.evaluate(
    ([did, invite]) => {
      // Nothing handles this rejection, so it reaches the page's handler with the ID in its
      // message. The event after it carries the invite link as its file name, which brings the
      // user's name and the host along.
      void Promise.reject(new Error(`no session with ${did}`));
      dispatchEvent(new ErrorEvent('error', { message: 'Script error.', filename: invite, lineno: 7, colno: 8 }));
    },
    [did, invite] as const,
  );
  await sheet.getByText('Uncaught: SyntaxError: Unexpected token … is not valid JSON').waitFor();
  await sheet.getByText('broken-Dx81saQ2.js:2:').waitFor();
  await sheet.getByText('Unhandled Promise Rejection: no session with …').waitFor();
  await sheet.getByText('Uncaught: Script error.').waitFor();
  const report = await copyReport();
  // Compares names and order, so a new field at the top of the report fails here.
  expect(Object.keys(JSON.parse(report))).toEqual([
    'reportGeneratedAt',
    'system',
    'performanceMetrics',
    'recentDiagnosticEvents',
  ]);
  expect(report).toContain('broken-Dx81saQ2.js');
  const host = new URL(app.origin).host;
  // The ID is searched without its prefix, so a prefix that is left over does no harm but the
  // digits do. Both the copied report and the visible sheet are checked, since either could be
  // shown to others.
  for (const secret of ['quokka', 'heron', did.slice('did:quor:'.length), name, host])
    for (const text of [report, await sheet.innerText()]) expect(text).not.toContain(secret);
  expect(requests).toEqual([]);
  const boot = lines.find((line) => line.includes('gateway boot'));
  // Make sure that the line was found at all before checking what it leaves out.
  expect(boot).toBeDefined();
  expect(boot).not.toMatch(/host|href|pathname/);

  // Check that the page stays responsive while it reports many errors.
  const answerMs = await page.evaluate(async () => {
    const field = document.body.appendChild(document.createElement('input'));
    const waits: number[] = [];
    // The 50 rounds from -49 to 0 raise no error and give the usual pace of this machine. The 50
    // rounds from 1 to 50 raise one error each.
    for (let i = -49; i <= 50; i++) {
      if (i > 0) void Promise.reject(new Error(`fault ${i}`));
      const startedAt = performance.now();
      field.value += 'x';
      // Waits for the next frame, so the measured time includes whatever keeps the page busy after
      // the input changes.
      await new Promise(requestAnimationFrame);
      waits.push(performance.now() - startedAt);
      await new Promise((next) => setTimeout(next, 4));
    }
    field.remove();
    // Takes the middle value of each half, entry 25 of 50 sorted times, so that a few slow frames
    // do not decide the result.
    return [waits.slice(0, 50), waits.slice(50)].map((some) => some.sort((a, b) => a - b)[25]!);
  });
  // The limit grows with the machine's own pace: if a quiet round takes 17 ms, a round with an
  // error may take up to 134 ms.
  expect(answerMs[1]).toBeLessThan(100 + 2 * answerMs[0]!);
  await sheet.getByText('fault 50').waitFor();
  // Of the 50 errors, the sheet lists 15, and the newest is among them. The report holds more
  // events than the sheet shows: 35.
  expect(await sheet.getByText(/fault \d+/).count()).toBe(15);
  // The confirmation of the first copy has to disappear first, because `copyReport` would accept
  // it as its own.
  await sheet.getByRole('img', { name: 'copied' }).waitFor({ state: 'detached' });
  expect(JSON.parse(await copyReport()).recentDiagnosticEvents).toHaveLength(35);

  await sheet.getByRole('img', { name: 'copied' }).waitFor({ state: 'detached' });
  // Blocks both the clipboard and the older copy command, so that the app has no other way to copy
  // and must admit the failure.
  await page.evaluate(() => {
    navigator.clipboard.writeText = () => Promise.reject(new Error('refused'));
    document.execCommand = () => false;
  });
  await sheet.getByRole('button', { name: 'Copy diagnostics report' }).click();
  await page.getByText('Copy failed').waitFor();
  // `count` does not wait, so this check is only useful after the failure message has appeared.
  expect(await sheet.getByRole('img', { name: 'copied' }).count()).toBe(0);
});

/**
 * Reads the log straight from storage, which the tabs of one browser context share. Null means
 * that there is no entry under this key, while an empty list means that a log was stored and then
 * cleared. The checks below rely on this difference.
 */
const stored = (page: Page) =>
  page.evaluate(() => JSON.parse(localStorage.getItem('halvex_audit_events_v1') ?? 'null') as { type: string }[]);

test('both tabs show the same security log; it survives signing out, but another account on this device cannot see it', async () => {
  const { page, context } = await app.newUser('ada_l');
  await page.evaluate(() => {
    // Event 0 is the newest, and each further one is a second older. Odd numbers have a Chinese
    // summary and even ones an English one, while the detail is Chinese in all of them.
    const event = (i: number) => ({
      ...{ id: `evt_${i}`, type: 'backup_created', timestamp: Date.now() - i * 1_000 },
      ...{ summary: i % 2 ? '完成安全云备份' : 'Created E2EE Cloud Backup', detail: `${i} 条聊天记录` },
    });
    localStorage.setItem('halvex_audit_events_v1', JSON.stringify(Array.from({ length: 160 }, (_, i) => event(i))));
  });
  const other = await context.newPage();
  await other.goto(app.origin);
  await other.getByRole('heading', { name: /^Chats/ }).waitFor();
  const [log, otherLog] = await Promise.all([openSheet(page, 'auditLog'), openSheet(other, 'auditLog')]);
  // The sheet shows the newest 100 of the 160 events, numbers 0 to 99. So the last row is number
  // 99, and its stored Chinese detail appears in English.
  for (const sheet of [log, otherLog]) await sheet.getByText('99 messages', { exact: true }).waitFor();
  expect(await log.getByRole('listitem').count()).toBe(100);
  expect(await log.innerText()).not.toMatch(/\p{Script=Han}/u);
  // The security log can also be scrolled with the keyboard.
  const rows = log.getByRole('list');
  await rows.press('ArrowDown');
  await expect.poll(() => rows.evaluate((list) => list.parentElement!.scrollTop)).toBeGreaterThan(0);
  // The button that opens the question has the same name as the one that confirms it, so the
  // answer is looked up inside the question only. Waiting until the question is gone keeps the
  // next step from running too early.
  const clear = async (answer: string) => {
    await log.getByRole('button', { name: 'Clear Records' }).click();
    await page.getByRole('alertdialog').getByRole('button', { name: answer }).click();
    await page.getByRole('alertdialog').waitFor({ state: 'detached' });
  };
  await clear('Cancel');
  expect(await log.getByRole('listitem').count()).toBe(100);
  await clear('Clear Records');
  // The second tab has to empty its list as well, without a reload.
  for (const sheet of [log, otherLog]) {
    await sheet.getByText('No security activities recorded').waitFor();
    await sheet.getByRole('button', { name: 'Close' }).click();
    await sheet.waitFor({ state: 'detached' });
  }
  expect(await stored(other)).toEqual([]);

  const sheet = await openSheet(page, 'cloudBackup');
  await sheet.getByLabel('Enter encryption password').fill('open sesame');
  await sheet.getByLabel('Confirm encryption password').fill('open sesame');
  // Cuts off both tabs, because they share the context. A backup that fails must not leave an
  // entry that says it was created, so the stored log is still empty afterwards.
  await context.setOffline(true);
  await sheet.getByRole('button', { name: 'Create Encrypted Backup' }).click();
  await sheet.getByText('Cloud backup failed').waitFor();
  expect(await stored(page)).toEqual([]);
  await context.setOffline(false);
  await sheet.getByRole('button', { name: 'Create Encrypted Backup' }).click();
  await sheet.getByText('Encrypted cloud backup completed successfully').waitFor();
  await sheet.getByRole('button', { name: 'Close' }).click();
  // Restoring in the second tab shows that both tabs write to one log: its entry has to come
  // before the one from the first tab, not replace it.
  const restore = await openSheet(other, 'cloudBackup');
  await restore.getByRole('radio', { name: /Restore/ }).click();
  await restore.getByLabel('Enter decryption password').fill('open sesame');
  await restore.getByRole('button', { name: 'Decrypt & Restore' }).click();
  await restore.waitFor({ state: 'detached' });
  // The other tab has added the newest entry of the security log.
  await expect
    .poll(async () => (await stored(page)).map(({ type }) => type))
    .toEqual(['backup_restored', 'backup_created']);

  await signOut(page);
  await unlock(page);
  await openSheet(page, 'auditLog');
  await log.getByText('Restored E2EE Cloud Backup').waitFor();
  await log.getByText('Created E2EE Cloud Backup').waitFor();
  // The entries about backups do not belong under this tab. It is empty although the user has just
  // signed out and unlocked the app, so neither step adds an entry here.
  await log.getByRole('tab', { name: 'Login & Lock' }).click();
  await log.getByText('No security activities recorded').waitFor();
  await log.getByRole('button', { name: 'Close' }).click();

  await signOut(page);
  await page.getByRole('button', { name: 'Switch account or restore' }).click();
  await page.getByRole('button', { name: /new/i }).first().click();
  await makeAccount(page, 'gus_n');
  await page.getByRole('alertdialog').getByRole('button').last().click();
  await page.getByRole('heading', { name: /^Chats/ }).waitFor();
  // Null, not an empty list: the new account finds nothing under this key, not even a cleared log
  // of the former user.
  expect(await stored(page)).toBe(null);
});

/**
 * The state of a phone without problems, on which the tests change single values. The maker and
 * brand decide which guide the app offers, here the one for Xiaomi and Redmi.
 */
const healthy = {
  ...{ running: false, wsConnected: true, lastPongAt: 0, dozeIntervalSec: 0, unexpectedKillCount: 0 },
  ...{ batteryWhitelisted: true, exactAlarmAllowed: true, manufacturer: 'Xiaomi', brand: 'Redmi' },
};

test('if the phone refuses to start the background service, the app tries again later; if the phone stopped it, the app explains how to prevent that', async () => {
  const { page } = await app.newUser('dee_o');
  // Set up the simulated phone before the reload, so that the app already meets it when it starts.
  await putIntoPhone(page, { health: healthy, refused: ['start'] });
  await page.reload();
  await openSettings(page, 'Notifications');
  const service = page.getByRole('switch', { name: 'Background Keep-Alive Channel' });
  // Two quick clicks must not turn into a start followed by a stop. The check further down that
  // "stop" was not called covers this.
  await service.dblclick();
  await page.getByText('The phone did not start the service').waitFor();
  await service.click();
  await expect.poll(() => phoneCalls(page)).toContain('start');
  await expect.poll(() => service.getAttribute('aria-checked')).toBe('false');
  await page.getByText('Stopped', { exact: true }).waitFor();
  expect(await phoneCalls(page)).not.toContain('stop');
  // The switch is off because the phone refused, not because the user wanted it. So the stored
  // wish must not be "0", or the app would not try again after the next start.
  expect(await page.evaluate(() => localStorage.getItem('halvex_keep_alive_enabled_v1'))).not.toBe('0');

  // This phone no longer refuses, but reports that it has stopped the service three times.
  await putIntoPhone(page, { health: { ...healthy, unexpectedKillCount: 3 } });
  await page.evaluate(() => localStorage.setItem('halvex_locale_v1', 'zh'));
  // Finds the settings by position, because the names on the page are Chinese after the reload.
  // The switch has to be on without a click from the test: the app itself has started the service
  // again.
  const open = async () => {
    await page.reload();
    await page.getByRole('navigation').getByRole('button').last().click();
    await page.getByRole('button', { name: /^通知/ }).click();
    await page.getByRole('switch', { name: '后台保活通道', checked: true }).waitFor();
  };
  await open();
  expect(await phoneCalls(page)).toContain('start');
  const wizard = page.getByRole('button', { name: '小米 / 红米 (HyperOS / MIUI) 保活向导' });
  const alert = page.getByText(/^检测到后台曾被系统终止 \d 次/);
  await alert.waitFor();
  expect(await alert.innerText()).toContain(' 3 次');
  expect(await wizard.getAttribute('aria-expanded')).toBe('true');
  // Dismissing the notice has to be remembered across the reload in `open`. The phone still
  // reports three stops then, but these are known, so the notice stays away and the guide stays
  // folded.
  await page.getByRole('button', { name: '知道了' }).click();
  await alert.waitFor({ state: 'detached' });
  await open();
  expect(await wizard.getAttribute('aria-expanded')).toBe('false');
  expect(await alert.count()).toBe(0);
  // A fourth stop is more than the three that the user has dismissed, so the notice returns. The
  // refresh button is enough for this, without a reload.
  await changePhone(page, { unexpectedKillCount: 4 });
  await page.getByRole('button', { name: '刷新' }).click();
  await alert.waitFor();
  expect(await wizard.getAttribute('aria-expanded')).toBe('true');
});

/** Opens the network radar from the list of chats. */
async function openRadar(page: Page): Promise<Locator> {
  await page.getByRole('button', { name: 'Me', exact: true }).click();
  await page.getByRole('button', { name: /GeekLab/ }).click();
  await page
    .getByRole('dialog')
    .getByRole('button', { name: /^Network radar/ })
    .click();
  return page.getByRole('dialog', { name: 'Network radar' });
}

/** Counts animation frames and three-second timers from now on, to find out whether the network radar still runs. */
async function countRunning(page: Page): Promise<() => Promise<{ frames: number; timers: number }>> {
  // Call this after loading the page and before opening the radar: a reload discards the replaced
  // functions, and timers that already run are not counted.
  await page.evaluate(() => {
    const running = { frames: 0, timers: new Set<number>() };
    // Keeps the browser's own functions. Inside the replacements below, these names mean the kept
    // functions, because a method's name is not a variable in its own body. So the calls do not
    // loop.
    const { requestAnimationFrame, setInterval, clearInterval } = window;
    Object.assign(window, {
      running,
      requestAnimationFrame(step: FrameRequestCallback) {
        // Counts requests for a frame. An animation asks for the next frame in each step, so the
        // number rises as long as it runs.
        running.frames++;
        return requestAnimationFrame(step);
      },
      setInterval(run: () => void, ms: number) {
        const timer = setInterval(run, ms);
        // Keeps the timers themselves instead of a mere count, so that clearing one twice, or one
        // of another length, does not distort the result.
        if (ms === 3_000) running.timers.add(timer);
        return timer;
      },
      clearInterval(timer: number) {
        running.timers.delete(timer);
        clearInterval(timer);
      },
    });
  });
  // The counters stay in the page, and each call fetches their present values.
  return () =>
    page.evaluate(() => {
      const { frames, timers } = (window as unknown as { running: { frames: number; timers: Set<number> } }).running;
      return { frames, timers: timers.size };
    });
}

test('developers can add only gateways that work, and closing the network radar stops its timers and animations', async () => {
  // The test counts the frames of the radar's animation, so the browser must not ask for reduced
  // motion.
  const { page } = await app.newUser('eve_p', { reducedMotion: 'no-preference' });
  const second = await startGateway({ host: '127.0.0.1' });
  // Accepts connections but does not answer, so a request to it hangs until its timeout. Port 0
  // lets the system pick a free port, which is known only once the server is listening.
  const silent = createServer(() => {}).listen(0, '127.0.0.1');
  // Registered before the first step that can fail, so both servers are closed even if the test
  // fails.
  onTestFinished(async () => {
    silent.close();
    await second.stop();
  });
  await once(silent, 'listening');
  const active = async () =>
    (await appIn(page)).evaluate(({ services }) => services.session!.gateway.getGatewayPool().getActiveWsUrl());
  const before = await active();

  await page.getByRole('button', { name: 'Me', exact: true }).click();
  const version = page.getByRole('button', { name: /^Halvex Vell/ });
  // Five clicks on the version come before the first visit to the radar. After the reload, the
  // radar is opened without repeating them.
  for (let i = 0; i < 5; i++) await version.click();
  await page.getByRole('button', { name: 'Chats' }).click();
  let radar = await openRadar(page);
  await radar.getByRole('tab', { name: 'Gateways (1)' }).click();
  const address = radar.getByLabel('Add a gateway of your own');
  const add = async (text: string) => {
    await address.fill(text);
    await address.press('Enter');
  };
  const requests: string[] = [];
  page.on('request', (request) => requests.push(request.url()));
  // Both outside addresses have to be turned down by their form alone, the first despite its
  // scheme and the second for lack of one, before a request is sent.
  const outside = () => requests.filter((url) => url.includes('example.com'));
  await add('http://example.com');
  await radar.getByText(/^Not a valid address/).waitFor();
  await add('example.com');
  await radar.getByText(/^The address must begin/).waitFor();
  expect(outside()).toEqual([]);

  // Shorten the app's next timeout of six seconds to 0.1 seconds.
  await page.evaluate(() => {
    const { timeout } = AbortSignal;
    AbortSignal.timeout = (ms) => {
      // Timeouts of other lengths pass unchanged. The first one of six seconds restores the
      // original function, so the later attempts with the working gateway get their full time.
      if (ms !== 6_000) return timeout.call(AbortSignal, ms);
      AbortSignal.timeout = timeout;
      return timeout.call(AbortSignal, 100);
    };
  });
  await add(`http://127.0.0.1:${(silent.address() as AddressInfo).port}`);
  await radar.getByText('Could not connect: Timed out (6s)').waitFor();
  const origin = `127.0.0.1:${second.port}`;
  // Adds the same gateway twice, with spaces around the address and a path behind it. Both are cut
  // off and the repetition is recognised, so the list shows the bare host and port once.
  for (let i = 0; i < 2; i++) {
    await add(` http://${origin}/x `);
    await radar.getByText(/^It works/).waitFor();
    await expect.poll(() => address.inputValue()).toBe('');
  }
  expect(await radar.getByText(origin, { exact: true }).count()).toBe(1);
  await radar.getByText(/Set as primary.* clears a gateway’s failures/).waitFor();

  await page.reload();
  await page.getByRole('heading', { name: /^Chats/ }).waitFor();
  // Start counting only now, because the reload above would have removed the counters.
  const running = await countRunning(page);
  radar = await openRadar(page);
  const { frames } = await running();
  // A few frames could come from opening the sheet. More than five further ones show that the
  // animation keeps running.
  await expect.poll(async () => (await running()).frames).toBeGreaterThan(frames + 5);
  expect((await running()).timers).toBe(1);
  // After a reload, the app has forgotten the gateway that the user only tested. Otherwise it might connect there when its own gateway
  // fails.
  await radar.getByRole('tab', { name: 'Gateways (1)' }).click();
  await radar.getByText(new URL(before).host, { exact: true }).waitFor();
  expect(await radar.getByText(origin, { exact: true }).count()).toBe(0);
  expect(await active()).toBe(before);
  await radar.getByRole('tab', { name: 'P2P / LAN (0)' }).click();
  await radar.getByText('Estimated from the number of links. Nothing is measured.').waitFor();
  await radar.getByText('Nearby discovery is not running in this version.').waitFor();
  // Go back to the radar before closing, so that the check covers closing the sheet from this tab.
  await radar.getByRole('tab', { name: 'Radar' }).click();
  await radar.getByRole('button', { name: 'Close' }).click();
  await radar.waitFor({ state: 'detached' });
  // Counts the frames requested within 300 ms. At 60 frames a second, a running animation would
  // ask for about 18. It is polled until it gives 0, because the closing itself may still need
  // some frames.
  const rest = async () => {
    const before = await running();
    await page.waitForTimeout(300);
    return (await running()).frames - before.frames;
  };
  await expect.poll(rest).toBe(0);
  expect((await running()).timers).toBe(0);
});
