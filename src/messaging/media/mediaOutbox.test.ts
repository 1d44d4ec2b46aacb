import { expect, test, vi } from 'vitest';
import type { Kv } from '../../device/kv';
import { createMemoryKv } from '../../device/testing/memoryKv';
import type { Bytes } from '../../foundation/bytes';
import { translate } from '../../foundation/translate';
import { keepQuiet } from '../../gateway/testing/quiet';
import { MEDIA_CHUNK_BYTES, parseMediaDescriptor, serializePendingMedia } from '../../protocol/media';
import { BEA, messagingStore, T } from '../testing/fixtures';
import { createMediaCache } from './mediaCache';
import { createMediaFiles } from './mediaFiles';
import { createMediaOutbox, percentsOf } from './mediaOutbox';
import { openChunk } from './sealedChunks';

keepQuiet();

/** Node cannot make photos smaller, so this only removes the first byte of the file. */
const prepare = async (file: File) => ({ content: file.slice(1), mime: 'image/jpeg', name: 'photo.jpg', w: 4, h: 3 });

test('a file that is deleted just before its upload begins is not shown again', async () => {
  const store = messagingStore({ isCryptoLeader: true, gatewayStatus: 'ok' });
  const world = { isOnline: false, uploads: 0 };
  const outbox = createMediaOutbox({
    store,
    kv: createMemoryKv(),
    now: () => T,
    prepare,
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

test('files can be sent and cached in browsers whose database refuses Blobs, such as private windows of Safari', async () => {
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
  const cache = createMediaCache({
    kv,
    files,
    estimate,
    now: () => T,
    mayGo: async () => async () => false,
    ownNames: () => new Set(),
  });
  const outbox = createMediaOutbox({
    store: messagingStore({}),
    kv,
    now: () => T,
    prepare,
    services: { session: null } as never,
  });
  const content = new Blob(['hello'], { type: 'text/plain' });
  await outbox.add({ id: T, text: 'a file' }, BEA, { content, mime: 'text/plain', name: 'a.txt' });
  await cache.put({ cid: 'c', key: 'k' }, content);
  for (const kept of [await outbox.contentOf(T), await cache.get({ cid: 'c', key: 'k' })])
    expect([kept?.type, await kept?.text()]).toEqual(['text/plain', 'hello']);
});

test('a file for which there is no room on the disk fails at first, and can be sent once there is room', async () => {
  const memory = createMemoryKv();
  let isFull = true;
  const kv: Kv = {
    ...memory,
    async updateMany(...change) {
      if (isFull) throw new DOMException('full', 'QuotaExceededError');
      return memory.updateMany(...change);
    },
  };
  const services = { session: null } as never;
  const outbox = createMediaOutbox({ store: messagingStore({}), kv, now: () => T, prepare, services });
  const voice = { content: new Blob(['hello']), mime: 'audio/webm', name: 'voice.webm' };
  expect(await outbox.add({ id: T, text: 'a voice' }, BEA, voice)).toBe(translate('common.storageFull'));
  expect(await (await outbox.contentOf(T))?.text()).toBe('hello');
  isFull = false;
  expect(await outbox.resend(BEA, T)).toBe(true);
  expect(await outbox.getAll()).toMatchObject([{ id: T, name: 'voice.webm' }]);
  expect(await outbox.takeBack(T)).toBe(true);
  expect([await outbox.contentOf(T), await outbox.resend(BEA, T)]).toEqual([null, false]);
});

test('an upload that is cancelled and restarted while a chunk is on its way keeps its chunks in order', async () => {
  const pieces = new Map<string, Bytes>();
  const answers: (() => void)[] = [];
  let body = '';
  const outbox = createMediaOutbox({
    store: messagingStore({ isCryptoLeader: true, gatewayStatus: 'ok' }),
    kv: createMemoryKv(),
    now: () => T,
    prepare,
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
      stateSaver: { save: async () => {}, reread: async () => {} },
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
    await vi.waitFor(() => expect(answers.length > i || body).toBeTruthy(), 60_000);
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

test('if the app restarts before it has made a chosen photo smaller, it does so then, and sends only the smaller version', async () => {
  const kv = createMemoryKv();
  const sent: string[] = [];
  const bodies: string[] = [];
  const open = (prepares: typeof prepare, isOnline: boolean) =>
    createMediaOutbox({
      store: messagingStore({ isCryptoLeader: true, gatewayStatus: 'ok' }),
      kv,
      now: () => T,
      prepare: prepares,
      services: {
        session: {
          gateway: { isReady: () => isOnline, putBlob: async (dataB64: string) => String(sent.push(dataB64)) },
        },
        stateSaver: { save: async () => {}, reread: async () => {} },
        mediaCache: { put: async (_media: unknown, content: Blob) => void bodies.push(await content.text()) },
        shownMedia: { hasArrived() {} },
        messageSender: { complete: async (_did: string, _id: number, body: string) => bodies.push(body) },
        peerSignals: { maybeExchangeProfile() {} },
      } as never,
    });
  const text = serializePendingMedia({
    type: 'pending_media_v1',
    id: T,
    size: 4,
    mime: 'image/png',
    name: 'a.png',
    state: 'queued',
  });
  const chosen = { content: new Blob(['!abc']), mime: 'image/png', name: 'a.png', isRaw: true };
  const closed = open(() => new Promise(() => {}), true);
  await closed.add({ id: T, text }, BEA, chosen);
  expect(await (await closed.contentOf(T))?.text()).toBe('!abc');
  expect(sent).toEqual([]);

  const next = open(prepare, true);
  await next.flush();
  expect(bodies[0]).toBe('abc');
  expect(parseMediaDescriptor(bodies[1]!)).toMatchObject({
    name: 'photo.jpg',
    mime: 'image/jpeg',
    size: 3,
    w: 4,
    h: 3,
  });
  expect(sent).toHaveLength(1);
  await next.takeBack(T);
  expect((await kv.getMany({ prefix: `halvex_media_outbox_v1:` })).size).toBe(0);
});

test('while a photo that is too large to be shown waits for its upload, the app shows the smaller version that will be sent', async () => {
  const png = (width: number, height: number) => {
    const bytes = new Uint8Array(40);
    bytes.set([0x89, ...new TextEncoder().encode('PNG')]);
    new DataView(bytes.buffer).setUint32(16, width);
    new DataView(bytes.buffer).setUint32(20, height);
    return new Blob([bytes]);
  };
  const small = png(1_280, 960);
  const store = messagingStore();
  const kv = createMemoryKv();
  const mediaCache = createMediaCache({ kv, now: () => T } as never);
  const mediaOutbox = createMediaOutbox({
    store,
    kv,
    now: () => T,
    prepare: async () => ({ content: small, mime: 'image/png', name: 'photo.png' }),
    services: { session: null, mediaCache } as never,
  });
  const pending = {
    type: 'pending_media_v1',
    id: T,
    size: 40,
    mime: 'image/png',
    name: 'a.png',
    state: 'queued',
  } as const;
  const text = serializePendingMedia(pending);
  await mediaOutbox.add({ id: T, text }, BEA, {
    content: png(6_000, 4_000),
    mime: 'image/png',
    name: 'a.png',
    isRaw: true,
  });
  const files = createMediaFiles({
    store,
    now: () => T,
    services: { session: null, mediaCache, mediaOutbox, stateSaver: { caughtUp: async () => true } },
  });
  expect(await files.load(pending, false)).toMatchObject({ size: small.size, type: 'image/png' });
});

test('the progress of an upload is known without a connection and after a restart', async () => {
  const store = messagingStore({ isCryptoLeader: true, gatewayStatus: 'ok' });
  const world = { isOnline: true };
  const outbox = createMediaOutbox({
    store,
    kv: createMemoryKv(),
    now: () => T,
    prepare,
    services: {
      session: {
        gateway: {
          isReady: () => world.isOnline,
          async putBlob() {
            if (store.get().uploadPercent[T] === 0) return 'first';
            world.isOnline = false;
            throw new Error('the connection is lost');
          },
        },
      },
      stateSaver: { save: async () => {}, reread: async () => {} },
    } as never,
  });
  const content = new Blob(['a'.repeat(2 * MEDIA_CHUNK_BYTES)]);
  await outbox.add({ id: T, text: 'a file' }, BEA, { content, mime: 'text/plain', name: 'a.txt' });
  await outbox.flush();
  expect(store.get().uploadPercent).toEqual({ [T]: 50 });
  expect(percentsOf(await outbox.getAll())).toEqual({ [T]: 50 });
});
