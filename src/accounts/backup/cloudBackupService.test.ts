import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { stubPage } from '../../device/testing/stubPage';
import { sha256Hex } from '../../foundation/bytes';
import { BEA, message, person, T } from '../../messaging/testing/fixtures';
import { createCloudBackupService } from './cloudBackupService';
import { backupDevice } from './testing/backupDevice';

const SECRET = 'a secret';

beforeEach(() => {
  stubPage();
  vi.stubGlobal('document', new EventTarget());
});
afterEach(() => vi.unstubAllGlobals());

/** Keeps one backup. `lose` has it take the next upload and say nothing. */
function gatewayFor() {
  let kept = '';
  const gateway = { lose: false, during: () => {} };
  const fetch = async (_: string, { method, body }: RequestInit = {}): Promise<Response> => {
    if (method === 'POST') {
      kept = await (body as Blob).text();
      if (kept.length > 100_000) return new Response(null, { status: 413 });
      if (gateway.lose) throw new TypeError('Failed to fetch');
      return Response.json({ cid: sha256Hex(kept) });
    }
    if (!kept) return new Response(null, { status: 404 });
    if (method === 'GET') gateway.during();
    return new Response(method === 'GET' ? kept : null, { headers: { ETag: `"${sha256Hex(kept).slice(0, 16)}"` } });
  };
  return Object.assign(gateway, { fetch });
}

test('asks before it replaces a backup of another device, and not after an answer was lost', async () => {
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
  const [old, next, huge] = [await deviceWith(3), await deviceWith(1), await deviceWith(900)];
  gateway.lose = true;
  expect(await old.cloud.backup(SECRET, refuse)).toBe('unreachable');
  gateway.lose = false;
  expect(await old.cloud.backup(SECRET, refuse)).toBe('saved');
  expect(asked).toEqual([]);

  expect(await next.cloud.backup(SECRET, refuse)).toBe('kept');
  expect(asked).toEqual([1]);
  expect(await next.cloud.restore('another')).toBe('wrong password');
  expect(await next.cloud.restore(SECRET)).toEqual({ messages: 2, contacts: 0 });
  expect(await next.cloud.backup(SECRET, refuse)).toBe('saved');
  expect(await huge.cloud.backup(SECRET, async () => true)).toBe('too large');
});

test('nothing is written for an account that has left while its backup was on the way', async () => {
  const gateway = gatewayFor();
  const old = await backupDevice([person(BEA, 'Bea')], [message(T)]);
  await createCloudBackupService(old, { fetch: gateway.fetch, kv: old.kv }).backup(SECRET, async () => true);

  const phone = await backupDevice();
  gateway.during = () => {
    phone.services.session = null;
    phone.store.set('storedStateLoaded', false);
    phone.stores.forget();
  };
  await expect(
    createCloudBackupService(phone, { fetch: gateway.fetch, kv: phone.kv }).restore(SECRET),
  ).rejects.toThrow();
  expect(await phone.kv.getMany({ prefix: 'halvex_history_v1' })).toEqual(new Map());
  expect(await phone.kv.get('halvex_cloud_backup_mark_v1')).toBe(null);
});
