import { expect, inject, onTestFinished, test } from 'vitest';
import { createDatabase } from '../../testing/postgres';
import { runGateway, temporaryFolder } from '../../testing/runGateway';
import { runPushService } from '../../testing/runPushService';
import { connectTestClient, createTestIdentity, testEnvelope } from '../../testing/testClient';
import { takeOver } from './takeOver';

test.runIf(inject('postgresUrl'))(
  'after their gateway has moved to PostgreSQL, people get the messages that waited, in order and only once',
  async () => {
    const dataDir = temporaryFolder();
    const alone = await runGateway({ dataDir, databaseUrl: undefined });
    const ann = await connectTestClient(alone.origin);
    const [bob, eve] = [createTestIdentity(), createTestIdentity()];
    const texts = Array.from({ length: 5 }, (_, i) => testEnvelope(ann.did, bob.did, { text: String(i) }));
    for (const envelope of texts) ann.relay(envelope);
    const envelope = { type: 'GROUP_FANOUT', sender_did: ann.did, text: 'to both' } as const;
    ann.send({ action: 'RelayFanout', data: { envelope, recipients: [bob.did, eve.did], notify: true } });
    await ann.receipt();
    await alone.stop();

    const databaseUrl = await createDatabase(inject('postgresUrl')!);
    const taken = await takeOver({ folder: dataDir, url: databaseUrl, report: () => {} });
    expect(taken.letters).toBe(7);
    const gateway = await runGateway({ databaseUrl });
    const sender = await connectTestClient(gateway.origin, { identity: ann.identity });
    sender.relay(texts[4]!);
    sender.relay(testEnvelope(ann.did, bob.did, { text: 'new' }));
    await sender.receipt();
    for (const [identity, expected] of [
      [bob, ['0', '1', '2', '3', '4', 'to both', 'new']],
      [eve, ['to both']],
    ] as const) {
      const reader = await connectTestClient(gateway.origin, { identity });
      await reader.next('INCOMING_MESSAGE', () => reader.mail().length === expected.length);
      expect(reader.mail().map((one) => (one.envelope as { text?: string }).text)).toEqual(expected);
    }
  },
);

test('a phone whose push service was unavailable while the gateway moved to PostgreSQL is woken afterwards, only once', async () => {
  const dataDir = temporaryFolder();
  const alone = await runGateway({ dataDir, databaseUrl: undefined, pushToLoopback: true });
  const service = await runPushService();
  onTestFinished(service.stop);
  const [ann, bob] = [await connectTestClient(alone.origin), await connectTestClient(alone.origin)];
  await bob.post('/push/subscribe', { did: bob.did, subscription: service.subscription('bob') });
  await bob.close();
  service.state.isAway = true;
  ann.relay(testEnvelope(ann.did, bob.did));
  await expect.poll(() => alone.store.query('SELECT 1 FROM late_pushes')).toHaveLength(1);
  await alone.stop();

  const databaseUrl = await createDatabase(inject('postgresUrl')!);
  await takeOver({ folder: dataDir, url: databaseUrl, report: () => {} });
  const gateway = await runGateway({ databaseUrl, pushToLoopback: true });
  service.state.isAway = false;
  await expect
    .poll(async () => {
      await gateway.advance(15_000);
      return service.pushes.map(({ to }) => to);
    })
    .toEqual(['bob']);
});
