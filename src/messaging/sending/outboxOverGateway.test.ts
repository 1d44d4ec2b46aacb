import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { type Gateway, startGateway } from '../../../server/gateway';
import { createMemoryKv } from '../../device/testing/memoryKv';
import type { Did } from '../../foundation/records';
import type { GatewayClient } from '../../gateway/GatewayClient';
import { createPerson } from '../../gateway/testing/person';
import { keepQuiet } from '../../gateway/testing/quiet';
import { createBreakableConnection, openTabs, until } from '../../gateway/testing/tabs';
import { knownClock, message, messagingStore, noUploads, ownSignals } from '../testing/fixtures';
import { createMessageOutbox } from './messageOutbox';
import { createOutboxSync } from './outboxSync';

keepQuiet();

let gateway: Gateway;
const tabs = openTabs();
beforeAll(async () => {
  gateway = await startGateway({ recordFrames: true });
});
afterAll(() => gateway.stop());
afterEach(() => tabs.closeAll());

test('after a reload, 59 messages that were written offline are sent once each, and one that was deleted is not sent', async () => {
  const [alice, bob] = [createPerson(), createPerson()];
  const line = await createBreakableConnection(gateway.port);
  line.cut();
  const start = Date.now();
  const ids = Array.from({ length: 60 }, (_, i) => start + i);
  const kv = createMemoryKv();

  const openAlice = () => {
    const client = tabs.open(alice, `ws://127.0.0.1:${line.port}/ws`);
    const rows = ids.map((id) => message(id, `text ${id}`, { isSelf: true, status: 'sending' }));
    const store = messagingStore({ conversations: { [bob.did]: rows } });
    const session = {
      crypto: { encrypt: async (did: Did, text: string) => alice.write(did, text) },
      gateway: client as GatewayClient,
    };
    const save = async () => {};
    const stateSaver = {
      save,
      saveOrFail: save,
      storeFirst: <T>(write: () => Promise<T>) => write(),
      reread: save,
      changeMessages: () => {},
      onSaved: () => {},
    };
    const services = {
      session,
      features: { outbound: {} },
      stateSaver,
      mediaOutbox: noUploads,
      toast: () => {},
      ...ownSignals(store),
    };
    const messageOutbox = createMessageOutbox({
      kv,
      now: () => start,
      clock: knownClock(() => start),
      store,
      services,
    });
    const outboxSync = createOutboxSync({ services: { ...services, messageOutbox } });
    client.onAuthOk(() => outboxSync.scheduleOutboxFlush());
    client.connect();
    return { client, store, messageOutbox };
  };

  const offline = openAlice();
  const job = (id: number) => ({ id, conversationId: bob.did, isGroup: false, text: `text ${id}` });
  for (const id of ids) expect((await offline.messageOutbox.sendNew(job(id))).outcome).toBe('parked');
  await offline.messageOutbox.takeBack(start + 59);
  offline.client.die();

  line.mend();
  const { store, messageOutbox } = openAlice();
  const texts: unknown[] = [];
  const reader = tabs.open(bob, `ws://127.0.0.1:${gateway.port}/ws`);
  reader.onIncomingMessage(({ envelope }) => void texts.push((envelope as { text?: string }).text));
  reader.connect();

  const statuses = () => store.get().conversations[bob.did]!.map(({ status }) => status);
  await until(() => texts.length >= 59 && statuses().filter((status) => status === 'sent').length >= 59, 'all texts');
  expect(texts).toEqual(ids.slice(0, 59).map((id) => `text ${id}`));
  const relayed = gateway.frames.filter(({ did, action }) => did === alice.did && action === 'Relay');
  expect(relayed.map(({ data }) => data.notify)).toEqual(Array(59).fill(true));
  expect([statuses().at(-1), await messageOutbox.getPendingCount()]).toEqual(['sending', 0]);
  line.close();
});
