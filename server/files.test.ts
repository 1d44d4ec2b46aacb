/*
 * Runs a whole gateway for nearly every test and talks to it as an app would: uploads go over the
 * client's connection, while downloads, backups and the page go over HTTP. The tests move the
 * gateway's clock with `advance` and hold back or change its answers to uploads with
 * `switches.blobAnswers`. Many expected results follow from sums of file sizes against the quota
 * given to `runGateway`, so sizes and quotas have to be changed together.
 */
import { once } from 'node:events';
import { mkdirSync, writeFileSync } from 'node:fs';
import { request } from 'node:http';
import { join } from 'node:path';
import { brotliDecompressSync, gunzipSync } from 'node:zlib';
import { expect, test } from 'vitest';
import { MAX_BACKUP_BYTES_HEADER } from '../src/foundation/gatewayRequests';
import { UPLOAD_REFUSAL_TEXTS_IF_STORAGE_IS_FULL } from '../src/gateway/wire';
import { headerPolicy } from './contentPolicy';
import { createOutline } from './outline';
import { openFiles, runGateway, temporaryFolder } from './testing/runGateway';
import { connectTestClient, createTestIdentity, type TestClient } from './testing/testClient';

/**
 * A string is sent as it is, so that a test can send broken base64. Bytes are encoded first.
 */
const put = (client: TestClient, bytes: Buffer | string) =>
  client.send({ action: 'PutBlob', data: { data_b64: typeof bytes === 'string' ? bytes : bytes.toString('base64') } });

test('uploads are answered in order, stored once, and never shown as a web page', async () => {
  const gateway = await runGateway({ blobQuotaBytes: 800_000 });
  const client = await connectTestClient(gateway.origin);
  const page = Buffer.from('<script>alert(1)</script>');
  const whole = Buffer.alloc(768_016, 7);
  // The second `whole` is stored although two copies would need 1,536,032 of the 800,000 bytes, so
  // the same content counts once. The last file is too much: 768,016 + 25 + 40,000 = 808,041. The
  // three texts are no base64, base64 with a line break, and base64 with incomplete padding.
  const uploads = [whole, page, 'no base64!', 'QUJD\n', 'QQ=', Buffer.alloc(768_017), whole, Buffer.alloc(40_000)];
  for (const one of uploads) put(client, one);
  const answers = () => client.events.filter(({ event }) => event.startsWith('BLOB_'));
  await expect.poll(() => answers().length).toBe(uploads.length);
  // Answers carry no reference to their upload here, so only their order tells which is which.
  // `slice(5)` cuts off `BLOB_`.
  expect(answers().map(({ event }) => event.slice(5))).toEqual([
    ...['STORED', 'STORED', 'REJECTED', 'REJECTED', 'REJECTED', 'REJECTED', 'STORED', 'REJECTED'],
  ]);
  const { cid, sha256 } = answers()[1] as { cid: string; sha256: string };
  // A file is named by the hash of its content, which is why its answer may be cached as
  // immutable.
  expect(cid).toBe(sha256);

  const response = await fetch(`${gateway.origin}/blobs/${cid}`);
  expect(Buffer.from(await response.arrayBuffer())).toEqual(page);
  expect(Object.fromEntries(response.headers)).toMatchObject({
    'access-control-allow-origin': '*',
    'cache-control': expect.stringContaining('immutable'),
    'content-disposition': 'attachment',
    'content-security-policy': 'sandbox',
    'content-type': 'application/octet-stream',
    'x-content-type-options': 'nosniff',
  });
  // In turn: a name that is no hash, a well-formed hash of nothing stored, an encoded path out of
  // the folder, and the right hash in upper case.
  for (const name of ['local_1_abc', 'f'.repeat(64), '..%2f..%2fgateway.db', cid.toUpperCase()])
    expect((await fetch(`${gateway.origin}/blobs/${name}`)).status, name).toBe(404);
});

test('if a user’s quota for files is full, files that nobody requested for 90 days are deleted, and no others', async () => {
  // Three files fill this quota although each has only 100 bytes, so small files count for far
  // more than their size.
  const gateway = await runGateway({ blobQuotaBytes: 3 * 16_384 });
  const [ann, bob] = [await connectTestClient(gateway.origin), await connectTestClient(gateway.origin)];
  const days = (count: number) => gateway.advance(count * 86_400_000);
  const save = async (client: TestClient, letter: string) => {
    put(client, Buffer.alloc(100, letter));
    // If no `BLOB_STORED` comes, `next` rejects, and the refusal is awaited instead. The caller
    // gets the file's id or the reason for the refusal.
    const answer = await client.next('BLOB_STORED').catch(() => client.next('BLOB_REJECTED'));
    return 'cid' in answer ? answer.cid : answer.reason;
  };
  const isThere = async (cid: string) => (await fetch(`${gateway.origin}/blobs/${cid}`)).ok;

  const others = await save(bob, 'o');
  const [profile, oldest, old] = [await save(ann, 'a'), await save(ann, 'b'), await save(ann, 'c')];
  days(80);
  // These requests count as use. On day 100, `profile` and `old` were last requested 20 days ago,
  // but `oldest` never in 100 days.
  expect([await isThere(profile), await isThere(old)]).toEqual([true, true]);
  days(20);
  // Ann's quota is full with three files, so this upload makes the gateway look for old ones.
  // Bob's file is just as old as `oldest` but stays, because his quota has room.
  const fresh = await save(ann, 'd');
  expect(await Promise.all([profile, oldest, old, fresh, others].map(isThere))).toEqual([
    true,
    false,
    true,
    true,
    true,
  ]);
  // Ann's three remaining files were all requested or stored within 90 days, so nothing can make
  // room for a fourth.
  put(ann, Buffer.alloc(100, 'e'));
  expect(await ann.next('BLOB_REJECTED')).toMatchObject({ reason: UPLOAD_REFUSAL_TEXTS_IF_STORAGE_IS_FULL.ofSender });
});

test('uploading over many connections at the same time does not exceed the quota for files', async () => {
  const gateway = await runGateway({ blobQuotaBytes: 3 * 16_384 });
  const identity = createTestIdentity();
  const lines = await Promise.all(Array.from({ length: 8 }, () => connectTestClient(gateway.origin, { identity })));
  // Each line uploads different bytes. Equal files would be stored once and never reach the quota.
  lines.forEach((line, i) => void put(line, Buffer.alloc(100, i + 1)));
  const answers = () => lines.flatMap(({ events }) => events.filter(({ event }) => event.startsWith('BLOB_')));
  await expect.poll(() => answers().length).toBe(lines.length);
  expect(answers().filter(({ event }) => event === 'BLOB_STORED')).toHaveLength(3);
});

test('twenty connections of one user can upload a file at the same time without being closed', async () => {
  const gateway = await runGateway();
  const identity = createTestIdentity();
  const lines = await Promise.all(Array.from({ length: 20 }, () => connectTestClient(gateway.origin, { identity })));
  let answer = () => {};
  const after = new Promise<void>((resolve) => {
    answer = resolve;
  });
  // One entry for each upload, so that all twenty answers are held back until `answer` is called.
  gateway.switches.blobAnswers = lines.map(() => ({ after }));
  // 1,125,000 bytes are 1,500,000 characters of base64, so the twenty connections send 30,000,000
  // characters in all.
  const large = Buffer.alloc(1_125_000);
  await Promise.all(
    lines.map((line) => {
      put(line, large);
      return line.receipt();
    }),
  );
  // Whether the files are stored does not matter here. The test has passed once every connection
  // got its receipt while the answers were held back.
  answer();
});

test('if too many uploads of a user wait in the memory of the gateway, it closes a connection', async () => {
  const gateway = await runGateway();
  const identity = createTestIdentity();
  const lines = await Promise.all(Array.from({ length: 5 }, () => connectTestClient(gateway.origin, { identity })));
  const firstCut = Promise.race(lines.map(({ closed }) => closed));
  // There are 45 uploads, so 50 entries hold back every answer until the first connection is
  // closed.
  gateway.switches.blobAnswers = Array.from({ length: 50 }, () => ({ after: firstCut }));
  const large = Buffer.alloc(768_000);
  // 45 uploads of 1,024,000 characters each make 46,080,000, compared with the 30,000,000 that the
  // test before this one expects to be accepted. Waiting for `firstCut` is the check itself:
  // without a closed connection the test runs out of time.
  for (let i = 0; i < 9; i++) for (const line of lines) put(line, large);
  await firstCut;
});

test('a test can delay, repeat and replace the answer to an upload', async () => {
  const gateway = await runGateway();
  const client = await connectTestClient(gateway.origin);
  // Each upload uses up one entry, in order. `repeat: 1` means one answer more than usual, so the
  // second upload is answered twice.
  gateway.switches.blobAnswers = [{ instead: { event: 'RATE_LIMITED' } }, { repeat: 1, delayMs: 5 }];
  put(client, Buffer.from('a'));
  put(client, Buffer.from('b'));
  await client.next('RATE_LIMITED');
  expect(await client.next('BLOB_STORED')).toEqual(await client.next('BLOB_STORED'));
});

test('only its owner can read and replace a backup', async () => {
  const dataDir = temporaryFolder();
  const gateway = await runGateway({ dataDir, backupBytes: 300_000 });
  const ann = await connectTestClient(gateway.origin);
  const eve = await connectTestClient(gateway.origin);
  // In base64, 200,000 bytes become 266,668 characters, which fit into the 300,000 allowed. The
  // 400,000 bytes used below become 533,336 and do not.
  const backup = (n: number, size = 200_000) => ({
    did: ann.did,
    timestamp: n,
    messageCount: 1,
    envelopeB64: Buffer.alloc(size, n).toString('base64'),
  });
  // `did` is Ann's unless given, so a call by Eve sends Eve's token with Ann's name.
  const upload = async (by: TestClient, body: object | string, did = ann.did) =>
    (await by.post('/backup/upload', body, { 'X-Quor-Did': did })).status;
  const latest = async (by: TestClient, did = ann.did) => {
    const headers = { Authorization: `Bearer ${by.token}`, 'X-Quor-Did': did };
    const response = await fetch(`${gateway.origin}/backup/latest?did=${encodeURIComponent(did)}`, { headers });
    return response.ok ? response.json() : response.status;
  };

  expect(await latest(ann)).toBe(404);
  expect(await upload(ann, backup(1))).toBe(200);
  // All five requests start while this list is built and run at the same time. None of them may
  // touch the first backup, which is checked afterwards.
  const refused: [what: string, status: number, got: Promise<number>][] = [
    ['a token of somebody else', 401, upload(eve, backup(2))],
    ['somebody else in the body', 401, upload(eve, backup(2), eve.did)],
    ['too much', 413, upload(ann, backup(2, 400_000))],
    ['half of it', 400, upload(ann, JSON.stringify(backup(2)).slice(0, -9))],
    ['nothing in it', 400, upload(ann, { did: ann.did })],
  ];
  for (const [what, status, got] of refused) expect(await got, what).toBe(status);
  // The gateway refuses this upload, and still reads all of it. Browsers see the refusal only after they have sent everything.
  const headers = { Authorization: `Bearer ${ann.token}`, 'X-Quor-Did': ann.did };
  const huge = request(`${gateway.origin}/backup/upload`, { method: 'POST', headers });
  // The answer has to be read even though nobody needs it, or its data would stay in the stream.
  huge.on('response', (answer) => answer.resume());
  await once(huge.end(JSON.stringify(backup(2, 20_000_000))), 'finish');
  expect(await latest(eve)).toBe(401);
  expect(await latest(ann)).toEqual(backup(1));
  // `slice(9)` cuts off `did:quor:`, leaving the name of Ann's folder.
  const kept = async () => (await (await openFiles(dataDir)).list(`backups/${ann.did.slice(9)}`)).length;
  for (const n of [3, 4, 5, 6]) expect(await upload(ann, backup(n, 50_000))).toBe(200);
  expect(await latest(ann)).toEqual(backup(6, 50_000));
  // Four backups of 66,668 characters would fit into 300,000, so the number of backups is limited
  // to three as well.
  expect(await kept()).toBe(3);
  // One backup may use all of a person's space for backups. The gateway tells the app in advance how large a backup can be.
  expect(await upload(ann, backup(7))).toBe(200);
  expect(await latest(ann)).toEqual(backup(7));
  // The new backup of 266,668 characters and even one of the small ones would make 333,336, so all
  // older ones had to go.
  expect(await kept()).toBe(1);
  for (const who of [ann, eve]) {
    const headers = { Authorization: `Bearer ${who.token}`, 'X-Quor-Did': who.did };
    // Eve has no backup, but she is told the limit too, since she needs it before her first
    // upload.
    const head = await fetch(`${gateway.origin}/backup/latest?did=${who.did}`, { method: 'HEAD', headers });
    expect(head.headers.get(MAX_BACKUP_BYTES_HEADER)).toBe('300000');
  }
});

test('long texts in an uploaded JSON object are shortened in the same way, however the upload is split into chunks', () => {
  // The escaped quote, the backslashes and the characters of two and three bytes are there to be
  // cut in the middle by small chunks. Chunks of 10,000 bytes hold the whole text at once.
  const text = JSON.stringify({ a: 'x"\\', did: 'd', long: 'y'.repeat(5_000), n: [1, { é: '€' }], end: '\\' });
  for (const size of [1, 2, 3, 7, 100, 10_000]) {
    const outline = createOutline();
    const bytes = Buffer.from(text);
    for (let i = 0; i < bytes.length; i += size) outline.add(bytes.subarray(i, i + size));
    expect(outline.read(), String(size)).toEqual({ ...JSON.parse(text), long: 'y'.repeat(200) });
  }
});

test('the page is served compressed and with its security policy, and missing files give an error', async () => {
  const appDir = temporaryFolder();
  const script = 'export const fern = 1;\n'.repeat(100);
  mkdirSync(join(appDir, 'assets'));
  writeFileSync(join(appDir, 'index.html'), '<!doctype html><title>Halvex</title>');
  writeFileSync(join(appDir, 'assets', 'main-1a2b.js'), script);
  // This file exists, so a 404 for it below means that it is withheld, not that it is absent.
  writeFileSync(join(appDir, '.env'), 'secret');
  const gateway = await runGateway({ appDir, packBest: true });
  const ask = (path: string, headers: Record<string, string> = {}, method = 'GET') =>
    new Promise<{ status?: number; headers: NodeJS.Dict<string | string[]>; body: Buffer }>((resolve) => {
      // `fetch` would unpack the body and resolve `..` in the path before sending it. `request`
      // does neither, so the test sees the packed bytes and the gateway gets the path as written.
      request(gateway.origin + path, { method, headers }, async (response) => {
        const body = Buffer.concat(await response.toArray());
        resolve({ status: response.statusCode, headers: response.headers, body });
      }).end();
    });

  const index = await ask('/?source=pwa');
  expect(index.headers).toMatchObject({ 'cache-control': 'no-cache', 'content-security-policy': headerPolicy });
  expect(index.body.toString()).toContain('Halvex');
  // A browser that sends back the tag of its copy is told that nothing has changed.
  expect((await ask('/', { 'If-None-Match': String(index.headers.etag) })).status).toBe(304);
  const path = '/assets/main-1a2b.js';
  const packed = await ask(path, { 'Accept-Encoding': 'gzip' });
  expect(packed.headers).toMatchObject({
    'content-encoding': 'gzip',
    'cache-control': expect.stringContaining('immutable'),
  });
  expect(gunzipSync(packed.body).toString()).toBe(script);
  // The brotli version may not be ready at the first request, so the test asks until it is served.
  await expect
    .poll(async () => (await ask(path, { 'Accept-Encoding': 'gzip, br' })).headers['content-encoding'])
    .toBe('br');
  expect(brotliDecompressSync((await ask(path, { 'Accept-Encoding': 'br' })).body).toString()).toBe(script);
  expect(await ask(path, {}, 'HEAD')).toMatchObject({ status: 200, body: Buffer.alloc(0) });
  // `/chat` gets no index page in place of an error, and `/assets` is a folder.
  for (const missing of [
    '/assets/gone.js',
    '/chat',
    '/.env',
    '/%2e%2e/package.json',
    '/assets',
    '/assets/../.env',
    '//x',
  ])
    expect((await ask(missing)).status, missing).toBe(404);
  // A lone percent sign cannot be decoded, so the request itself is wrong and not just its target.
  expect((await ask('/%')).status).toBe(400);
  expect(await ask('/quorid/register', {}, 'OPTIONS')).toMatchObject({
    status: 204,
    headers: { 'access-control-allow-headers': 'Content-Type, Authorization, X-Quor-Did, Accept' },
  });
});
