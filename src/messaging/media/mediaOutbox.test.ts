import { expect, test, vi } from 'vitest';
import type { Kv } from '../../device/kv';
import { createMemoryKv } from '../../device/testing/memoryKv';
import type { Bytes } from '../../foundation/bytes';
import { keepQuiet } from '../../gateway/testing/quiet';
import { MEDIA_CHUNK_BYTES, parseMediaDescriptor } from '../../protocol/media';
import { BEA, messagingStore, T } from '../testing/fixtures';
import { createMediaCache } from './mediaCache';
import { createMediaOutbox } from './mediaOutbox';
import { openChunk } from './sealedChunks';

keepQuiet();

test('the row of a file that is deleted just as its turn comes does not return', async () => {
  const store = messagingStore({ isCryptoLeader: true, gatewayStatus: 'ok' });
  const world = { isOnline: false, uploads: 0 };
  const outbox = createMediaOutbox({
    store,
    kv: createMemoryKv(),
    now: () => T,
    services: {
      session: { gateway: { isReady: () => world.isOnline, putBlob: async () => String(++world.uploads) } },
      stateSaver: { save: async () => void (await outbox.takeBack(T)) },
    } as never,
  });
  await outbox.add({ id: T, text: 'a file' }, BEA, { content: new Blob(['a']), mime: 'text/plain', name: 'a.txt' });
  await outbox.flush();
  world.isOnline = true;
  await outbox.flush();
  expect([store.get().conversations, world.uploads, await outbox.getAll()]).toEqual([{}, 0, []]);
});

test('where the database takes no Blobs, as in a private window of Safari, a file leaves and is kept all the same', async () => {
  const memory = createMemoryKv();
  const refuse = (value: unknown) => {
    if (value instanceof Blob) throw new DOMException('BlobURLs are not yet supported', 'DataCloneError');
    return value;
  };
  const kv: Kv = {
    ...memory,
    put: async (key, value) => memory.put(key, refuse(value)),
    updateMany: (selection, change) =>
      memory.updateMany(selection, (stored) => [...change(stored)].map(([key, value]) => [key, refuse(value)])),
  };
  const files = { find: async () => null, write: async () => false, remove: async () => {} };
  const estimate = async () => ({ usage: 0, quota: 0, usageRatio: 0 });
  const cache = createMediaCache({ kv, files, estimate, now: () => T });
  const outbox = createMediaOutbox({
    store: messagingStore({}),
    kv,
    now: () => T,
    services: { session: null } as never,
  });
  const content = new Blob(['hello'], { type: 'text/plain' });
  await outbox.add({ id: T, text: 'a file' }, BEA, { content, mime: 'text/plain', name: 'a.txt' });
  await cache.put({ cid: 'c', key: 'k' }, content);
  for (const kept of [await outbox.contentOf(T), await cache.get({ cid: 'c', key: 'k' })])
    expect([kept?.type, await kept?.text()]).toEqual(['text/plain', 'hello']);
});

test('a file that is given up and sent again while a piece is on its way keeps its pieces in order', async () => {
  const pieces = new Map<string, Bytes>();
  const answers: (() => void)[] = [];
  let body = '';
  const outbox = createMediaOutbox({
    store: messagingStore({ isCryptoLeader: true, gatewayStatus: 'ok' }),
    kv: createMemoryKv(),
    now: () => T,
    services: {
      session: {
        gateway: {
          isReady: () => true,
          putBlob(dataB64: string) {
            const cid = String(answers.length);
            pieces.set(cid, Uint8Array.from(Buffer.from(dataB64, 'base64')));
            return new Promise((done) => answers.push(() => done(cid)));
          },
        },
      },
      stateSaver: { save: async () => {} },
      mediaCache: { put: async () => {} },
      messageSender: {
        async complete(_did: string, _id: number, text: string) {
          body = text;
        },
      },
      peerSignals: { maybeExchangeProfile() {} },
    } as never,
  });
  const content = new Blob(['a', 'b', 'c'].map((letter) => letter.repeat(MEDIA_CHUNK_BYTES)));
  await outbox.add({ id: T, text: 'a file' }, BEA, { content, mime: 'text/plain', name: 'abc.txt' });
  for (let i = 0; !body; i++) {
    await vi.waitFor(() => expect(answers.length > i || body).toBeTruthy());
    if (i === 1) {
      await outbox.giveUp(BEA, T);
      await outbox.resend(BEA, T);
    }
    answers[i]?.();
  }
  const { key, cids = [], ivs = [] } = parseMediaDescriptor(body)!;
  const opened = await Promise.all(cids.map((cid, i) => openChunk(pieces.get(cid)!, key, ivs[i]!)));
  expect(opened.map(([first]) => String.fromCharCode(first!))).toEqual(['a', 'b', 'c']);
});
