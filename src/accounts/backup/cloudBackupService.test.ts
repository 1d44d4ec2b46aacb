import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { stubPage } from '../../device/testing/stubPage';
import { sha256Hex, utf8 } from '../../foundation/bytes';
import { MAX_BACKUP_BYTES_HEADER } from '../../foundation/gatewayRequests';
import { BEA, ME, message, person, T } from '../../messaging/testing/fixtures';
import { getLastBackupMeta } from './cloudBackupMeta';
import { createCloudBackupService } from './cloudBackupService';
import { backupDevice } from './testing/backupDevice';

const BACKUP_PASSWORD = 'a secret';

beforeEach(() => {
  stubPage();
  vi.stubGlobal('document', new EventTarget());
});
afterEach(() => vi.unstubAllGlobals());

const TEST_GATEWAY_MAX_BACKUP_BYTES = 100_000;

/** A fake gateway that stores one backup. With `lose`, its response to an upload gets lost. `most` is the size limit that it announces. */
function gatewayFor() {
  let kept = '';
  const gateway = { lose: false, most: 0, uploads: 0, during: () => {}, answer: (text: string): BodyInit => text };
  const fetch = async (_: string, { method, body }: RequestInit = {}): Promise<Response> => {
    const head = gateway.most ? { [MAX_BACKUP_BYTES_HEADER]: String(gateway.most) } : undefined;
    if (method === 'POST') {
      gateway.uploads++;
      const sent = await (body as Blob).text();
      if (sent.length > TEST_GATEWAY_MAX_BACKUP_BYTES) return new Response(null, { status: 413 });
      kept = sent;
      if (gateway.lose) throw new TypeError('Failed to fetch');
      return Response.json({ cid: sha256Hex(kept) });
    }
    if (!kept) return new Response(null, { status: 404, headers: head });
    if (method === 'GET') gateway.during();
    const headers = { ETag: `"${sha256Hex(kept).slice(0, 16)}"`, ...head };
    return new Response(method === 'GET' ? gateway.answer(kept) : null, { headers });
  };
  return Object.assign(gateway, { fetch });
}

test("the app asks before it replaces another device's cloud backup, but not before it repeats an upload whose response was lost", async () => {
  const gateway = gatewayFor();
  const deviceWith = async (count: number) => {
    const rows = Array.from({ length: count }, (_, i) => message(T + i));
    const device = await backupDevice([person(BEA, 'Bea')], rows);
    return { ...device, cloud: createCloudBackupService(device, { fetch: gateway.fetch, kv: device.kv }) };
  };
  const asked: number[] = [];
  const refuse = async (count: number) => {
    asked.push(count);
    return false;
  };
  const [old, next] = [await deviceWith(3), await deviceWith(1)];
  gateway.lose = true;
  expect(await old.cloud.backup(BACKUP_PASSWORD, refuse)).toBe('unreachable');
  gateway.lose = false;
  expect(await old.cloud.backup(BACKUP_PASSWORD, refuse)).toBe('saved');
  expect(asked).toEqual([]);

  expect(await next.cloud.backup(BACKUP_PASSWORD, refuse)).toBe('kept');
  expect(asked).toEqual([1]);
  expect(await next.cloud.restore('another')).toBe('wrong password');
  expect(await next.cloud.restore(BACKUP_PASSWORD)).toEqual({ messages: 2, contacts: 0 });
  expect(await next.cloud.backup(BACKUP_PASSWORD, refuse)).toBe('saved');
});

test('a cloud backup counts as failed if the response has no backup id, such as the login page of a hotel network', async () => {
  const device = await backupDevice([person(BEA, 'Bea')], [message(T)]);
  const fetch = async (_: string, { method }: RequestInit = {}) =>
    method === 'HEAD' ? new Response(null, { status: 404 }) : new Response('<html>Welcome to our hotel</html>');
  const cloud = createCloudBackupService(device, { fetch, kv: device.kv });
  expect(await cloud.backup(BACKUP_PASSWORD, async () => true)).toBe('unreachable');
  expect(getLastBackupMeta(ME)).toBeNull();
});

test("a cloud backup above the gateway's limit is refused, and is not even uploaded if the limit is known", async () => {
  const gateway = gatewayFor();
  const rows = Array.from({ length: 900 }, (_, i) => message(T + i, '你好'));
  const device = await backupDevice([person(BEA, 'Bea')], rows);
  const cloud = createCloudBackupService(device, { fetch: gateway.fetch, kv: device.kv });
  expect(await cloud.shareOfRoom()).toBe(0);
  expect(await cloud.backup(BACKUP_PASSWORD, async () => true)).toBe('too large');
  expect(gateway.uploads).toBe(1);
  gateway.most = TEST_GATEWAY_MAX_BACKUP_BYTES;
  expect(await cloud.shareOfRoom()).toBeGreaterThan(1);
  expect(await cloud.backup(BACKUP_PASSWORD, async () => true)).toBe('too large');
  expect(gateway.uploads).toBe(1);
  device.store.set('conversations', { [BEA]: rows.slice(0, 300) });
  const share = await cloud.shareOfRoom();
  expect(await cloud.backup(BACKUP_PASSWORD, async () => true)).toBe('saved');
  expect(share).toBeCloseTo((getLastBackupMeta(ME)?.sizeBytes ?? 0) / TEST_GATEWAY_MAX_BACKUP_BYTES, 2);
});

test('a cloud backup that arrives damaged, incomplete or endless changes nothing on the device', async () => {
  const gateway = gatewayFor();
  const old = await backupDevice([person(BEA, 'Bea')], [message(T)]);
  await createCloudBackupService(old, { fetch: gateway.fetch, kv: old.kv }).backup(BACKUP_PASSWORD, async () => true);
  const phone = await backupDevice();
  const cloud = createCloudBackupService(phone, {
    fetch: gateway.fetch,
    kv: phone.kv,
    mostBytes: TEST_GATEWAY_MAX_BACKUP_BYTES,
  });
  let sent = 0;
  const chunk = new Uint8Array(50_000).fill(0x41);
  const endless = () =>
    new ReadableStream({
      pull(stream) {
        sent += chunk.length;
        stream.enqueue(chunk);
      },
    });
  const half = (text: string) =>
    new ReadableStream({
      start: (stream) => stream.enqueue(utf8(text.slice(0, 200))),
      pull: (stream) => stream.error(new TypeError('network error')),
    });
  const answers: [what: string, answer: typeof gateway.answer, said: string][] = [
    ['nothing', () => '', 'wrong password'],
    ['a page', () => '<!doctype html>', 'wrong password'],
    ['the half of it', (text) => text.slice(0, -200), 'wrong password'],
    ['a line that breaks', half, 'unreachable'],
    ['no end', endless, 'wrong password'],
  ];
  for (const [what, answer, said] of answers) {
    gateway.answer = answer;
    expect(await cloud.restore(BACKUP_PASSWORD), what).toBe(said);
  }
  expect(sent).toBeLessThan(TEST_GATEWAY_MAX_BACKUP_BYTES + 10 * chunk.length);
  expect(phone.texts(BEA)).toEqual([]);
});

test('if the user signs out during a cloud backup or restore, nothing is stored or uploaded any more', async () => {
  const gateway = gatewayFor();
  const old = await backupDevice([person(BEA, 'Bea')], [message(T)]);
  await createCloudBackupService(old, { fetch: gateway.fetch, kv: old.kv }).backup(BACKUP_PASSWORD, async () => true);

  const phone = await backupDevice();
  gateway.during = () => {
    phone.services.session = null;
    phone.store.set('storedStateLoaded', false);
    phone.stores.forget();
  };
  await expect(
    createCloudBackupService(phone, { fetch: gateway.fetch, kv: phone.kv }).restore(BACKUP_PASSWORD),
  ).rejects.toThrow();
  expect(await phone.kv.getMany({ prefix: 'halvex_history_v1' })).toEqual(new Map());
  expect(await phone.kv.get('halvex_cloud_backup_mark_v1')).toBe(null);

  // In the second part of the test, the user signs out while the backup is being encrypted.
  const { store, services } = old;
  const leave = () => void Object.assign(services, { session: null });
  const features = { backups: { slow: { pack: () => void setTimeout(leave), takeIn: () => {} } } };
  Object.assign(services, { features });
  const cloud = createCloudBackupService({ store, services }, { fetch: gateway.fetch, kv: old.kv });
  await expect(cloud.backup(BACKUP_PASSWORD, async () => true)).rejects.toThrow();
  expect(gateway.uploads).toBe(1);
});
