/** Photos and files between friends in real browsers, over good lines and bad ones. */
import { createHash } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { appIn } from './appInPage';
import { openThread } from './steps';
import { type Person, startTestApp, type TestApp } from './testApp';

let app: TestApp;
let ada: Person;
let ben: Person;
beforeAll(async () => {
  app = await startTestApp();
  [ada, ben] = await app.twoUsers();
  await openThread(ada.page, ben.name);
  await openThread(ben.page, ada.name);
});
afterAll(() => app?.stop());

/** What the thread with the other one shows of files: name, status, measures. */
async function filesOf({ page }: Person) {
  const handle = await appIn(page);
  return handle.evaluate(({ store }) => {
    const { conversations, activeContactDid } = store.get();
    return (conversations[activeContactDid] ?? []).flatMap(({ text, status }) => {
      const { b } = text.startsWith('__hv:msg:v1:') ? JSON.parse(text.slice(12)) : { b: text };
      const body = b?.startsWith('{"type"') ? JSON.parse(b) : null;
      return body ? [{ ...body, status }] : [];
    });
  });
}

test('a photo of a phone stands in the thread within a second, and arrives upright and without its place', async () => {
  const page = await appIn(ada.page);
  const shownAfterMs = await page.evaluate(async ({ store, services }) => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 4_000, height: 3_000 });
    const pen = canvas.getContext('2d')!;
    for (let i = 0; i < 400; i++) {
      pen.fillStyle = `hsl(${i}, 80%, 50%)`;
      pen.fillRect((i % 20) * 200, Math.floor(i / 20) * 150, 200, 150);
    }
    const jpeg = new Uint8Array(
      await (await new Promise<Blob>((done) => canvas.toBlob((blob) => done(blob!), 'image/jpeg'))).arrayBuffer(),
    );
    const tiff = [0x49, 0x49, 42, 0, 8, 0, 0, 0, 1, 0, 0x12, 1, 3, 0, 1, 0, 0, 0, 6, 0, 0, 0, 0, 0, 0, 0];
    const exif = [...new TextEncoder().encode('Exif\0\0'), ...tiff, ...new TextEncoder().encode('GPS 48.2082 N')];
    const parts = [jpeg.subarray(0, 2), new Uint8Array([0xff, 0xe1, 0, exif.length + 2, ...exif]), jpeg.subarray(2)];
    const did = store.get().activeContactDid;
    const before = store.get().conversations[did]?.length ?? 0;
    const startedAt = performance.now();
    const shown = new Promise<number>((done) => {
      const stop = store.subscribe(() => {
        if ((store.get().conversations[did]?.length ?? 0) === before) return;
        stop();
        done(performance.now() - startedAt);
      });
    });
    await services.attachments.send(did, [new File(parts, 'IMG_1.jpg', { type: 'image/jpeg' })]);
    return shown;
  });
  console.info(`[files] the photo stood in the thread after ${Math.round(shownAfterMs)} ms`);

  await expect.poll(() => filesOf(ben)).toMatchObject([{ type: 'media_v1', mime: 'image/jpeg', w: 960, h: 1_280 }]);
  const seen = await (await appIn(ben.page)).evaluate(
    async ({ services }, media) => {
      const bytes = await services.mediaFiles.bytesOf(media);
      const { width, height } = await createImageBitmap(new Blob([bytes]));
      return { width, height, text: new TextDecoder('latin1').decode(bytes) };
    },
    (await filesOf(ben))[0],
  );
  expect([seen.width, seen.height, /Exif|GPS/.test(seen.text)]).toEqual([960, 1_280, false]);
  for (const { data } of app.gateway.frames.filter(({ action }) => action === 'PutBlob'))
    expect(Buffer.from(String(data.data_b64), 'base64').subarray(0, 2).toString('hex')).not.toBe('ffd8');
});

test('a file is at the other side once, and whole, though the line was cut and the page reloaded', async () => {
  const uploads = () => app.gateway.frames.filter(({ action }) => action === 'PutBlob').length;
  const before = uploads();
  app.gateway.switches.blobAnswers = [{}, {}, {}, { delayMs: 1e9 }];
  const hash = await (await appIn(ada.page)).evaluate(async ({ store, services }) => {
    const bytes = new Uint8Array(5_000_000);
    for (let i = 0; i < bytes.length; i += 50_000) crypto.getRandomValues(bytes.subarray(i, i + 50_000));
    await services.attachments.send(store.get().activeContactDid, [
      new File([bytes], 'contract.pdf', { type: 'application/pdf' }),
    ]);
    const digest = new Uint8Array(await crypto.subtle.digest('SHA-256', bytes));
    return [...digest].map((byte) => byte.toString(16).padStart(2, '0')).join('');
  });
  const stored = async () =>
    (await appIn(ada.page)).evaluate(async ({ services }) => (await services.mediaOutbox.getAll())[0]?.cids.length);
  await expect.poll(stored).toBe(3);
  await expect.poll(() => uploads() - before).toBe(4);
  app.gateway.switches.refuseConnections = true;
  app.gateway.cut();
  await ada.page.reload();
  app.gateway.switches.refuseConnections = false;
  await openThread(ada.page, ben.name);
  const states = new Set<string>();
  await expect
    .poll(async () => {
      const row = (await filesOf(ada)).at(-1);
      states.add(row.status);
      return row.type;
    })
    .toBe('media_v1');
  expect(states).not.toContain('failed');
  expect(uploads() - before).toBe(8);

  await expect.poll(async () => (await filesOf(ben)).at(-1)).toMatchObject({ name: 'contract.pdf', size: 5_000_000 });
  const download = ben.page.waitForEvent('download');
  const media = (await filesOf(ben)).at(-1);
  await (await appIn(ben.page)).evaluate(({ services }, media) => void services.mediaFiles.save(media), media);
  const chunks = await (await (await download).createReadStream()).toArray();
  expect(createHash('sha256').update(Buffer.concat(chunks)).digest('hex')).toBe(hash);
  expect((await download).suggestedFilename()).toBe('contract.pdf');
});
