/** Tests the built gateway in a process of its own, as people run it on their servers. */
import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import pg from 'pg';
import { expect, onTestFinished, test } from 'vitest';
import { startGateway } from '../server/gateway';
import { projectRoot } from '../server/settings';
import { startPostgres } from '../server/testing/postgres';
import { connectTestClient, createTestIdentity, testEnvelope } from '../server/testing/testClient';
import { sharedBrowser } from './browser';

function temporaryFolder() {
  const folder = mkdtempSync(join(tmpdir(), 'halvex-e2e-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

/** Starts the gateway. Resolves when it prints its address, or when it ends. */
async function run(
  dataDir: string,
  // The gateway has to start from any working directory.
  [command, args, cwd] = [process.execPath, [join(projectRoot(), 'build/server/main.js')], tmpdir()],
  settings: Record<string, string> = {},
): Promise<{ child: ChildProcess; said: string; origin: string }> {
  const child = spawn(command, args, {
    cwd,
    env: { ...process.env, PORT: '0', HOST: '127.0.0.1', HALVEX_DATA: dataDir, ...settings },
  });
  onTestFinished(() => void child.kill('SIGKILL'));
  let said = '';
  const settled = new Promise<void>((resolve) => {
    for (const stream of [child.stdout, child.stderr])
      stream.on('data', (text) => {
        said += text;
        if (/localhost:\d+/.test(said)) resolve();
      });
    child.on('close', () => resolve());
  });
  await settled;
  return { child, said, origin: `http://127.0.0.1:${/localhost:(\d+)/.exec(said)?.[1]}` };
}

test('messages in mailboxes survive a killed gateway, and two gateways cannot use the same data folder', async () => {
  const dataDir = temporaryFolder();
  const first = await run(dataDir);
  expect((await fetch(first.origin)).headers.get('content-type')).toContain('text/html');
  const ann = await connectTestClient(first.origin);
  const bob = createTestIdentity();
  for (let i = 0; i < 50; i++) ann.relay(testEnvelope(ann.did, bob.did, { text: i }));
  await ann.receipt();
  expect((await run(dataDir)).said).toBe('Another Halvex uses this data directory.\n');
  first.child.kill('SIGKILL');
  await once(first.child, 'exit');

  const second = await run(dataDir);
  const client = await connectTestClient(second.origin, { identity: bob });
  await client.next('INCOMING_MESSAGE', ({ data }) => (data.envelope as { text?: unknown }).text === 49);
  expect(client.mail().map(({ envelope }) => (envelope as { text?: unknown }).text)).toEqual([...Array(50).keys()]);
  second.child.kill('SIGTERM');
  expect(await once(second.child, 'exit')).toEqual([0, null]);
  expect(await client.closed).toBe(1001);

  const path = join(dataDir, 'gateway.db');
  writeFileSync(path, readFileSync(path).fill(0, 6_000, 8_192));
  expect((await run(dataDir)).said).toMatch(/damaged.*\nPut back your last copy/);
});

test('several gateway processes share one port; one that dies is replaced, and all stop together', async ({ skip }) => {
  const postgres = await startPostgres();
  if (!postgres) return skip('PostgreSQL is not installed');
  onTestFinished(postgres.stop);
  const settings = { HALVEX_DATABASE: postgres.url, HALVEX_PROCESSES: '3' };
  const { child, origin } = await run(temporaryFolder(), undefined, settings);
  const said: string[] = [];
  child.stderr!.on('data', (text) => said.push(String(text)));
  const processes = () =>
    execFileSync('pgrep', ['-P', String(child.pid)], { encoding: 'utf8' })
      .trim()
      .split('\n');
  await expect.poll(() => processes().length).toBe(3);
  // The connections are distributed over all processes of the gateway in turn.
  const people = [];
  for (let i = 0; i < 6; i++) people.push(await connectTestClient(origin));
  for (const [i, one] of people.entries()) one.relay(testEnvelope(one.did, people[(i + 1) % 6]!.did));
  for (const one of people) await one.next('INCOMING_MESSAGE');

  const before = processes();
  process.kill(Number(before[0]), 'SIGKILL');
  await expect.poll(() => said.join()).toContain('another one takes its place');
  await expect.poll(() => processes().filter((pid) => !before.includes(pid)).length).toBe(1);
  const left = people.filter(({ socket }) => socket.readyState === 1);
  expect(left.length).toBeLessThan(people.length);
  child.kill('SIGTERM');
  expect(await once(child, 'exit')).toEqual([0, null]);
  expect(await Promise.all(left.map(({ closed }) => closed))).toEqual(left.map(() => 1001));
});

test('when the first gateway process is killed, the others close their connections and stop without an error', async ({
  skip,
}) => {
  const postgres = await startPostgres();
  if (!postgres) return skip('PostgreSQL is not installed');
  onTestFinished(postgres.stop);
  const settings = { HALVEX_DATABASE: postgres.url, HALVEX_PROCESSES: '2' };
  const { child, origin } = await run(temporaryFolder(), undefined, settings);
  let said = '';
  child.stderr!.on('data', (text) => {
    said += text;
  });
  const database = new pg.Client(postgres.url);
  await database.connect();
  await expect.poll(async () => (await database.query('SELECT name FROM gateways')).rowCount).toBe(2);
  await database.end();
  const people = [await connectTestClient(origin), await connectTestClient(origin)];
  child.kill('SIGKILL');
  expect(await Promise.all(people.map(({ closed }) => closed))).toEqual([1001, 1001]);
  // All processes of the gateway write to this stream, so it closes when the last one has ended.
  await once(child, 'close');
  expect(said).toBe('');
});

test('stopping npm also stops the gateway, which closes its connections first', async () => {
  const { child, origin } = await run(temporaryFolder(), ['npm', ['start'], projectRoot()]);
  const client = await connectTestClient(origin);
  child.kill('SIGTERM');
  expect(await client.closed).toBe(1001);
  await expect.poll(() => fetch(origin).then(Boolean, () => false)).toBe(false);
});

test('an uploaded HTML page is only downloaded, and its script never runs', async () => {
  const gateway = await startGateway();
  const context = await (await sharedBrowser()).newContext();
  onTestFinished(async () => {
    await context.close();
    await gateway.stop();
  });
  const client = await connectTestClient(gateway.origin);
  const html = '<!doctype html><title>ran</title><script>localStorage.ran = 1; document.title = "ran"</script>';
  client.send({ action: 'PutBlob', data: { data_b64: Buffer.from(html).toString('base64') } });
  const address = `${gateway.origin}/blobs/${(await client.next('BLOB_STORED')).cid}`;

  const page = await context.newPage();
  const opened = page.waitForEvent('download');
  await page.goto(address).catch(() => {});
  expect((await opened).url()).toBe(address);
  // An iframe on one of the gateway's own pages also downloads the uploaded page instead of showing it.
  await page.goto(`${gateway.origin}/security.html`);
  const framed = page.waitForEvent('download');
  await page.evaluate((src) => {
    const frame = document.createElement('iframe');
    frame.src = src;
    document.body.append(frame);
  }, address);
  await framed;
  expect(await page.evaluate(() => localStorage.getItem('ran'))).toBeNull();
});
