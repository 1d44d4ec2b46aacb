/** What the app notes about itself and the account, for somebody who looks for a fault and asks others for help. */
import type { Locator, Page } from 'playwright';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { buildInviteUrl } from '../src/foundation/contactInput';
import type { SheetName } from '../src/foundation/sheets';
import { appIn } from './appInPage';
import { openSettings, register, signOut, unlock } from './steps';
import { type Person, startTestApp, type TestApp } from './testApp';

let app: TestApp;
beforeEach(async () => {
  app = await startTestApp();
});
afterEach(() => app?.stop());

const didOf = async ({ page }: Person) => (await appIn(page)).evaluate(({ store }) => store.get().myIdentity!.did);

async function openDiagnostics(page: Page): Promise<Locator> {
  await openSettings(page, 'Diagnostics');
  await page.getByRole('button', { name: 'Network and channel status' }).click();
  return page.getByRole('dialog', { name: 'Diagnostics' });
}

/** As the screens of features open them. */
async function openSheet(page: Page, name: SheetName): Promise<Locator> {
  await (await appIn(page)).evaluate(({ store }, name) => store.set('openSheets', [{ id: 1, name, about: {} }]), name);
  return page.getByRole('dialog');
}

test('a report finds the fault, quotes nobody, and leaves the page by the clipboard alone', async () => {
  const [ada, ben] = await app.twoUsers();
  const { page, context } = ada;
  await context.grantPermissions(['clipboard-read', 'clipboard-write']);
  const did = await didOf(ben);
  const invite = buildInviteUrl(app.origin, did, ben.name, ben.name);
  const lines: string[] = [];
  page.on('console', (line) => lines.push(line.text()));
  await page.reload();
  await page.getByRole('heading', { name: /^Chats/ }).waitFor();
  // Whatever the page fetches for later has come.
  await expect.poll(() => page.evaluate(async () => Boolean(await caches.match('/kept-build')))).toBe(true);
  const sheet = await openDiagnostics(page);
  await sheet.getByText('QuorTelemetry engine initialized').waitFor();
  const requests: string[] = [];
  page.on('request', (request) => requests.push(request.url()));

  await page.evaluate(
    `setTimeout(() =>\n JSON.parse('code 4711 blue heron'))\n//# sourceURL=${app.origin}/assets/broken-Dx81saQ2.js`,
  );
  await page.evaluate(
    ([did, invite]) => {
      void Promise.reject(new Error(`no session with ${did}`));
      dispatchEvent(new ErrorEvent('error', { message: 'Script error.', filename: invite, lineno: 7, colno: 8 }));
    },
    [did, invite] as const,
  );
  await sheet.getByText('Uncaught: SyntaxError: Unexpected token … is not valid JSON').waitFor();
  await sheet.getByText('broken-Dx81saQ2.js:2:').waitFor();
  await sheet.getByText('Unhandled Promise Rejection: no session with …').waitFor();
  await sheet.getByText('Uncaught: Script error.').waitFor();
  await sheet.getByRole('button', { name: 'Copy diagnostics report' }).click();
  await sheet.getByRole('img', { name: 'Copied' }).waitFor();
  const report = await page.evaluate(() => navigator.clipboard.readText());
  expect(Object.keys(JSON.parse(report))).toEqual([
    'reportGeneratedAt',
    'system',
    'performanceMetrics',
    'recentDiagnosticEvents',
  ]);
  expect(report).toContain('broken-Dx81saQ2.js');
  const host = new URL(app.origin).host;
  for (const secret of ['4711', 'heron', did, did.slice('did:quor:'.length), ben.name, host])
    for (const text of [report, await sheet.innerText()]) expect(text).not.toContain(secret);
  expect(requests).toEqual([]);
  const boot = lines.find((line) => line.includes('gateway boot'));
  expect(boot).toBeDefined();
  expect(boot).not.toMatch(/host|href|pathname/);

  await sheet.getByRole('img', { name: 'Copied' }).waitFor({ state: 'detached' });
  await page.evaluate(() => {
    navigator.clipboard.writeText = () => Promise.reject(new Error('refused'));
    document.execCommand = () => false;
  });
  await sheet.getByRole('button', { name: 'Copy diagnostics report' }).click();
  await page.getByText('Copy failed').waitFor();
  expect(await sheet.getByRole('img', { name: 'Copied' }).count()).toBe(0);
});

test('while everything fails, the newest of it shows and the page answers at once', async () => {
  const { page } = await app.newUser('ada_l');
  const sheet = await openDiagnostics(page);
  await sheet.getByText('QuorTelemetry engine initialized').waitFor();
  const waits = await page.evaluate(async () => {
    const field = document.body.appendChild(document.createElement('input'));
    const waits: number[] = [];
    for (let i = 1; i <= 50; i++) {
      void Promise.reject(new Error(`fault ${i}`));
      const startedAt = performance.now();
      field.value += 'x';
      await new Promise(requestAnimationFrame);
      waits.push(performance.now() - startedAt);
      await new Promise((next) => setTimeout(next, 4));
    }
    field.remove();
    return waits.sort((a, b) => a - b);
  });
  expect(waits[25]).toBeLessThan(100);
  await sheet.getByText('fault 50').waitFor();
  expect(await sheet.getByText(/fault \d+/).count()).toBe(15);
});

const stored = (page: Page) =>
  page.evaluate(() => JSON.parse(localStorage.getItem('halvex_audit_events_v1') ?? 'null') as { type: string }[]);

test('the log of security events holds what happened in both tabs, and is handed to nobody else', async () => {
  const ada = await app.newUser('ada_l');
  const { page, context } = ada;
  const other = await context.newPage();
  await other.goto(app.origin);
  await other.getByRole('heading', { name: /^Chats/ }).waitFor();
  const openCloud = async (tab: Page) => {
    await tab.getByRole('button', { name: 'Me', exact: true }).click();
    await tab.getByRole('button', { name: /^End-to-End Encrypted Cloud Backup/ }).click();
    return tab.getByRole('dialog');
  };
  const sheet = await openCloud(page);
  await sheet.getByLabel('Enter encryption password').fill('open sesame');
  await sheet.getByLabel('Confirm encryption password').fill('open sesame');
  await context.setOffline(true);
  await sheet.getByRole('button', { name: 'Create Encrypted Backup' }).click();
  await sheet.getByText('Cloud backup failed').waitFor();
  expect(await stored(page)).toBe(null);
  await context.setOffline(false);
  await sheet.getByRole('button', { name: 'Create Encrypted Backup' }).click();
  await sheet.getByText('Encrypted cloud backup completed successfully').waitFor();
  await sheet.getByRole('button', { name: 'Close' }).click();
  const restore = await openCloud(other);
  await restore.getByRole('radio', { name: /Restore/ }).click();
  await restore.getByLabel('Enter decryption password').fill('open sesame');
  await restore.getByRole('button', { name: 'Decrypt & Restore' }).click();
  await restore.waitFor({ state: 'detached' });
  const events = ['backup_restored', 'backup_created'];
  expect((await stored(page)).map(({ type }) => type)).toEqual(events);

  await signOut(page);
  await unlock(page);
  const log = await openSheet(page, 'auditLog');
  await log.getByText('Restored E2EE Cloud Backup').waitFor();
  await log.getByText('Created E2EE Cloud Backup').waitFor();
  await log.getByRole('tab', { name: 'Login & Lock' }).click();
  await log.getByText('No security activities recorded').waitFor();
  await log.getByRole('button', { name: 'Close' }).click();

  await signOut(page);
  await page.getByRole('button', { name: 'Switch account or restore' }).click();
  await page.getByRole('button', { name: /new/i }).first().click();
  await register(page, 'gus_n');
  await page.getByRole('alertdialog').getByRole('button').last().click();
  await page.getByRole('heading', { name: /^Chats/ }).waitFor();
  expect(await stored(page)).toBe(null);
});

test('clearing the log asks first, and then empties it in both tabs', async () => {
  const { page, context } = await app.newUser('ada_l');
  await page.evaluate(() => {
    const event = (i: number) => ({
      ...{ id: `evt_${i}`, type: 'backup_created', timestamp: Date.now() - i * 1_000 },
      ...{ summary: i % 2 ? '完成安全云备份' : 'Created E2EE Cloud Backup', detail: `${i} 条聊天记录` },
    });
    localStorage.setItem('halvex_audit_events_v1', JSON.stringify(Array.from({ length: 160 }, (_, i) => event(i))));
  });
  const other = await context.newPage();
  await other.goto(app.origin);
  await other.getByRole('heading', { name: /^Chats/ }).waitFor();
  const [log, otherLog] = await Promise.all([page, other].map((tab) => openSheet(tab, 'auditLog')));
  await Promise.all([log, otherLog].map((sheet) => sheet!.getByText('99 messages').waitFor()));
  expect(await log!.getByRole('listitem').count()).toBe(100);
  expect(await log!.innerText()).not.toMatch(/\p{Script=Han}/u);
  const clear = async (answer: string) => {
    await log!.getByRole('button', { name: 'Clear Records' }).click();
    await page.getByRole('alertdialog').getByRole('button', { name: answer }).click();
    await page.getByRole('alertdialog').waitFor({ state: 'detached' });
  };
  await clear('Cancel');
  expect(await log!.getByRole('listitem').count()).toBe(100);
  await clear('Clear Records');
  await log!.getByText('No security activities recorded').waitFor();
  await otherLog!.getByText('No security activities recorded').waitFor();
  expect(await stored(other)).toEqual([]);
});
