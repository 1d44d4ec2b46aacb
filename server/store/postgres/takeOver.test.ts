import { join } from 'node:path';
import { expect, inject, test } from 'vitest';
import { startGateway } from '../../gateway';
import { damage } from '../../testing/damage';
import { createDatabase } from '../../testing/postgres';
import { runGateway, temporaryFolder } from '../../testing/runGateway';
import { connectTestClient, testEnvelope } from '../../testing/testClient';
import { takeOver } from './takeOver';

test('after a gateway has moved to PostgreSQL, its users still have all of their data', async () => {
  const folder = temporaryFolder();
  const url = await createDatabase(inject('postgresUrl')!);
  const move = () => takeOver({ folder, url, report: () => {} });
  await expect(move()).rejects.toThrow('missing');

  const before = await runGateway({ dataDir: folder, databaseUrl: undefined });
  const [ann, bob] = [await connectTestClient(before.origin), await connectTestClient(before.origin)];
  const bundle = { identity_key: ann.identity.identityKey, odd: '\0' };
  ann.send({ action: 'PublishBundle', data: { bundle } });
  ann.send({ action: 'PutBlob', data: { data_b64: Buffer.alloc(700_000, 7).toString('base64') } });
  const { cid } = await ann.next('BLOB_STORED');
  const copy = { quor_id: 'fern', did: ann.did, auth_token: 'right', encrypted_blob: 'a\0b' };
  const backup = { did: ann.did, timestamp: 1, messageCount: 1, envelopeB64: 'AAAA'.repeat(500_000) };
  await ann.post('/quorid/register', { quor_id: 'fern', did: ann.did, nickname: 'Fern' });
  await ann.post('/quorid/vault/put', copy);
  await ann.post('/quorid/vault/people', { base: 0, sealed: 'people' });
  await ann.post('/backup/upload', backup, { 'X-Quor-Did': ann.did });
  await bob.close();
  for (const text of ['1', '2']) ann.relay(testEnvelope(ann.did, bob.did, { text }));
  await ann.receipt();

  await expect(move()).rejects.toThrow('locked');
  await before.stop();
  expect(await move()).toMatchObject({ accounts: 1, files: 2, bytes: 700_000 + JSON.stringify(backup).length });
  await expect(move()).rejects.toThrow('Only an empty one');
  await expect(startGateway({ dataDir: folder })).rejects.toThrow('HALVEX_DATABASE is missing');

  const { origin, did } = await runGateway({ databaseUrl: url });
  const read = async (path: string) => {
    const headers = { Authorization: `Bearer ${ann.token}`, 'X-Quor-Did': ann.did };
    return (await fetch(origin + path, { headers })).json();
  };
  expect(did).toBe(before.did);
  expect(await read(`/prekeys/${ann.did}`)).toEqual(bundle);
  expect(await read('/quorid/fern')).toMatchObject({ did: ann.did, nickname: 'Fern' });
  expect(await read('/quorid/vault/people?rev=0')).toEqual({ rev: 1, sealed: 'people' });
  expect(await read(`/backup/latest?did=${ann.did}`)).toEqual(backup);
  expect((await (await fetch(`${origin}/blobs/${cid}`)).arrayBuffer()).byteLength).toBe(700_000);
  const opened = await fetch(`${origin}/quorid/vault/fetch`, { method: 'POST', body: JSON.stringify(copy) });
  expect(await opened.json()).toMatchObject({ encrypted_blob: 'a\ufffdb' });
});

test('if the move to PostgreSQL fails because the SQLite file is damaged, the gateway checks that file at its next start, and refuses to run with it', async () => {
  const folder = temporaryFolder();
  const url = await createDatabase(inject('postgresUrl')!);
  await (await runGateway({ dataDir: folder, databaseUrl: undefined })).stop();
  damage(join(folder, 'gateway.db'), 'account_people');
  await expect(takeOver({ folder, url, report: () => {} })).rejects.toThrow(/malformed|page/);
  await expect(startGateway({ dataDir: folder })).rejects.toThrow('page');
});
