/** Tests sending photos and files between friends, with fast, slow and broken connections. */
import { createHash } from 'node:crypto';
import { expect, test } from 'vitest';
import { createBreakableConnection } from '../src/gateway/testing/tabs';
import { appIn } from './appInPage';
import { acceptFriend, askToBeFriend, openThread, signOut, write } from './steps';
import { type Person, startAppForFile } from './testApp';

// Let the gateway also accept IPv4, because the simulated slow connection uses it.
const app = await startAppForFile({ host: '::' });
/**
 * The tests below share these two users and run one after the other. Several depend on the state
 * that an earlier one leaves behind, such as the open chat or the page in `ada.page`.
 */
const [ada, ben] = await app.twoUsers();
// The chat must be open on both sides, because `filesOf` and the sending helpers use the active
// contact.
await openThread(ada.page, ben.name);
await openThread(ben.page, ada.name);

/** Name, status and size of the files in the open chat. */
async function filesOf({ page }: Person) {
  const handle = await appIn(page);
  return handle.evaluate(({ store }) => {
    const { conversations, activeContactDid } = store.get();
    return (conversations[activeContactDid] ?? []).flatMap(({ text, status }) => {
      // The prefix has 12 characters, and after it comes JSON with the message body in `b`. A text
      // without the prefix is taken as the body itself.
      const { b } = text.startsWith('__hv:msg:v1:') ? JSON.parse(text.slice(12)) : { b: text };
      // A file is a body that is itself JSON and starts with its type. Ordinary texts become null
      // here and are left out of the result.
      const body = b?.startsWith('{"type"') ? JSON.parse(b) : null;
      return body ? [{ ...body, status }] : [];
    });
  });
}

test('a photo arrives upright, smaller and without its location, and the gateway has only encrypted data', async () => {
  const page = await appIn(ada.page);
  await page.evaluate(async ({ store, services }) => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 4_000, height: 3_000 });
    const pen = canvas.getContext('2d')!;
    // Fills the picture with 20 by 20 coloured tiles. The last one, number 399, starts at 3,800
    // and 2,850 and ends exactly at the corner of the picture.
    for (let i = 0; i < 400; i++) {
      pen.fillStyle = `hsl(${i}, 80%, 50%)`;
      pen.fillRect((i % 20) * 200, Math.floor(i / 20) * 150, 200, 150);
    }
    const jpeg = new Uint8Array(
      await (await new Promise<Blob>((done) => canvas.toBlob((blob) => done(blob!), 'image/jpeg'))).arrayBuffer(),
    );
    const tiff = [0x49, 0x49, 42, 0, 8, 0, 0, 0, 1, 0, 0x12, 1, 3, 0, 1, 0, 0, 0, 6, 0, 0, 0, 0, 0, 0, 0];
    const exif = [...new TextEncoder().encode('Exif\0\0'), ...tiff, ...new TextEncoder().encode('GPS 48.2082 N')];
    // The extra segment goes directly after the first two bytes, which mark the start of a JPEG.
    // Its length field counts its own two bytes: 45 bytes of content give 47. The upper length
    // byte is fixed at 0, so the content must not grow beyond 253 bytes.
    const parts = [jpeg.subarray(0, 2), new Uint8Array([0xff, 0xe1, 0, exif.length + 2, ...exif]), jpeg.subarray(2)];
    const did = store.get().activeContactDid;
    await services.attachments.send(did, [new File(parts, 'IMG_1.jpg', { type: 'image/jpeg' })]);
  });

  // The picture of 4,000 by 3,000 arrives turned and smaller: the long side becomes 1,280, and
  // 1,280 × 3,000 / 4,000 gives 960 for the other one.
  await expect.poll(() => filesOf(ben)).toMatchObject([{ type: 'media_v1', mime: 'image/jpeg', w: 960, h: 1_280 }]);
  const seen = await (await appIn(ben.page)).evaluate(
    async ({ services }, media) => {
      // Opens the photo on Ben's device, so that the size and the bytes are checked on the real
      // content and not just on what the message says about it.
      const photo = await services.mediaFiles.contentOf(media);
      const { width, height } = await createImageBitmap(photo);
      return { width, height, text: new TextDecoder('latin1').decode(await photo.arrayBuffer()) };
    },
    (await filesOf(ben))[0],
  );
  expect([seen.width, seen.height, /Exif|GPS/.test(seen.text)]).toEqual([960, 1_280, false]);
  for (const { data } of app.gateway.frames.filter(({ action }) => action === 'PutBlob'))
    expect(Buffer.from(String(data.data_b64), 'base64').subarray(0, 2).toString('hex')).not.toBe('ffd8');
});

// The fourth upload is left without an answer, then the connection is cut and the page reloaded.
// The upload has to go on from the parts that were already stored.
test('a file arrives once and complete, though the connection broke and the page was reloaded during the upload', async () => {
  const uploads = () => app.gateway.frames.filter(({ action }) => action === 'PutBlob').length;
  // Earlier tests have uploaded files too, so only the difference from this number counts.
  const before = uploads();
  // Three uploads are answered normally. The fourth answer would take 1e9 ms, more than eleven
  // days, so the upload is certain to be unfinished when the connection breaks.
  app.gateway.switches.blobAnswers = [{}, {}, {}, { delayMs: 1e9 }];
  const hash = await (await appIn(ada.page)).evaluate(async ({ store, services }) => {
    const bytes = new Uint8Array(5_000_000);
    // `getRandomValues` refuses more than 65,536 bytes at a time, so the array is filled in 100
    // portions. `subarray` shares its memory with the array, so the bytes land in it directly.
    for (let i = 0; i < bytes.length; i += 50_000) crypto.getRandomValues(bytes.subarray(i, i + 50_000));
    await services.attachments.send(store.get().activeContactDid, [
      new File([bytes], 'contract.pdf', { type: 'application/pdf' }),
    ]);
    // The hash of the original is enough to compare the received file later, without copying five
    // million bytes out of the page.
    const digest = new Uint8Array(await crypto.subtle.digest('SHA-256', bytes));
    return [...digest].map((byte) => byte.toString(16).padStart(2, '0')).join('');
  });
  const stored = async () =>
    (await appIn(ada.page)).evaluate(async ({ services }) => (await services.mediaOutbox.getAll())[0]?.cids.length);
  await expect.poll(stored).toBe(3);
  // Three parts are stored and a fourth is on its way: this is the moment at which to break the
  // connection.
  await expect.poll(() => uploads() - before).toBe(4);
  // Set before the cut, so that the page cannot reconnect and go on before it is reloaded.
  app.gateway.switches.refuseConnections = true;
  app.gateway.cut();
  await ada.page.reload();
  app.gateway.switches.refuseConnections = false;
  // The reload has closed the chat, and `filesOf` needs it open.
  await openThread(ada.page, ben.name);
  const states = new Set<string>();
  await expect
    .poll(async () => {
      const row = (await filesOf(ada)).at(-1);
      // Records each status that the polling sees, so that a failure in between is noticed even if
      // the file arrives in the end.
      states.add(row.status);
      return row.type;
    })
    .toBe('media_v1');
  expect(states).not.toContain('failed');
  // Four uploads before the break and four after it. The three stored parts are not sent again: 3
  // + 4 makes 7 parts, and starting afresh would have led to 4 + 7 = 11 uploads.
  expect(uploads() - before).toBe(8);

  await expect.poll(async () => (await filesOf(ben)).at(-1)).toMatchObject({ name: 'contract.pdf', size: 5_000_000 });
  // Start listening before the file is saved, because the event could otherwise pass unnoticed.
  const download = ben.page.waitForEvent('download');
  const media = (await filesOf(ben)).at(-1);
  await (await appIn(ben.page)).evaluate(({ services }, media) => void services.mediaFiles.save(media), media);
  const chunks = await (await (await download).createReadStream()).toArray();
  expect(createHash('sha256').update(Buffer.concat(chunks)).digest('hex')).toBe(hash);
  expect((await download).suggestedFilename()).toBe('contract.pdf');
});

/** Sends a file that contains only zeros. Unlike pictures, its size does not change before it is sent. */
const sendFile = async ({ page }: Pick<Person, 'page'>, name: string, size: number, type = 'application/pdf') =>
  (await appIn(page)).evaluate(
    async ({ store, services }, { name, size, type }) => {
      await services.attachments.send(store.get().activeContactDid, [new File([new Uint8Array(size)], name, { type })]);
      // Read after `send` has finished, when the new file is the last message of the chat. The
      // caller needs this id to find the message again.
      return store.get().conversations[store.get().activeContactDid]!.at(-1)!.id;
    },
    { name, size, type },
  );
/**
 * Counts from the start of the gateway, so each test first notes the number and then works with
 * the difference.
 */
const uploads = () => app.gateway.frames.filter(({ action }) => action === 'PutBlob').length;
const namesAt = async (person: Person) => (await filesOf(person)).map(({ name }) => name);

// Both tabs belong to the same account, and one of them uploads for both. When it is closed, the
// other must finish the work without sending anything twice.
test('if two tabs send a file each, and the tab that uploads both files is closed, each file arrives once', async () => {
  const second = await ada.context.newPage();
  await second.goto(app.origin);
  await openThread(second, ben.name);
  // Wait for the message field: if a chat is tapped before all messages have loaded, it opens a little later.
  await second.getByLabel('Message…').waitFor();
  const tabs = [ada, { ...ada, page: second }];
  const before = uploads();
  // Each answer takes a second, which leaves time to find the uploading tab and close it before it
  // has finished.
  app.gateway.switches.blobAnswers = Array.from({ length: 4 }, () => ({ delayMs: 1_000 }));
  await Promise.all(tabs.map((tab, i) => sendFile(tab, `tab ${i}.pdf`, 3_000_000 + i)));
  await expect.poll(() => uploads() - before).toBeGreaterThanOrEqual(2);
  // Upload progress is in the store of the tab that does the uploading, so an entry there tells
  // the tabs apart.
  const isUploading = async ({ page }: Person) =>
    (await appIn(page)).evaluate(({ store }) => Object.keys(store.get().uploadPercent).length > 0);
  const at = (await isUploading(tabs[0]!)) ? 0 : 1;
  await tabs[at]!.page.close();
  // Ada's page may be the one that was closed. The later tests use `ada.page`, so it must point to
  // the tab that is still open.
  ada.page = tabs[1 - at]!.page;
  // The files may arrive in either order, so the names are sorted. A file that arrived twice would
  // be a third entry.
  await expect
    .poll(async () => (await namesAt(ben)).filter((name) => name.startsWith('tab')).sort())
    .toEqual(['tab 0.pdf', 'tab 1.pdf']);
  await expect
    .poll(async () => (await filesOf(ada)).slice(-2).map(({ type }) => type))
    .toEqual(['media_v1', 'media_v1']);
});

test('a file that is unsent during its upload never arrives, and the upload stops', async () => {
  const before = uploads();
  let answer = () => {};
  // The function passed to a promise runs at once, so `answer` is already the real one when it is
  // called below.
  const after = new Promise<void>((done) => {
    answer = done;
  });
  // The first part is answered normally. The answer to the second one is held back until the
  // message has been unsent.
  app.gateway.switches.blobAnswers = [{}, { after }];
  const id = await sendFile(ada, 'unsent.pdf', 10_000_000);
  await expect.poll(() => uploads() - before).toBe(2);
  // Unsend the file while its second part is still waiting for an answer.
  await (await appIn(ada.page)).evaluate(async ({ store, services }, id) => {
    const did = store.get().activeContactDid;
    await services.messageActions.sendRecall(did, store.get().conversations[did]!.find((row) => row.id === id)!);
  }, id);
  answer();
  // A small file that is sent afterwards marks the end of the wait: once it has arrived, the
  // unsent one would have had its chance to arrive as well.
  await sendFile(ada, 'next.pdf', 10);
  await expect.poll(async () => (await namesAt(ben)).at(-1)).toBe('next.pdf');
  // Two uploads belong to the unsent file and one to `next.pdf`. If the first upload had gone on,
  // there would be more than three.
  expect([uploads() - before, await namesAt(ben)]).toEqual([3, expect.not.arrayContaining(['unsent.pdf'])]);
});

test('if the gateway has no space for a file, the app says so, and the user can send it again later', async () => {
  const { blobQuotaBytes } = app.gateway.settings;
  // The file of 2,000,000 bytes is larger than the whole quota, so it cannot fit. The old value is
  // put back before the file is sent again.
  app.gateway.settings.blobQuotaBytes = 1_000_000;
  await sendFile(ada, 'plans.pdf', 2_000_000);
  await ada.page.getByText('Your room for files at this gateway is used up.').waitFor();
  app.gateway.settings.blobQuotaBytes = blobQuotaBytes;
  await ada.page.getByRole('button', { name: 'Resend' }).click();
  await expect.poll(async () => (await namesAt(ben)).at(-1)).toBe('plans.pdf');
});

test('if the user chooses two profile photos offline, friends and other tabs see the second one', async () => {
  const second = await ada.context.newPage();
  await second.goto(app.origin);
  // Install the clock before any timers for the profile photo are started, because it is moved
  // forward by ten minutes later.
  await ada.page.clock.install();
  app.gateway.switches.refuseConnections = true;
  app.gateway.cut();
  await (await appIn(ada.page)).evaluate(async ({ services }) => {
    // Each choice is awaited before the next, so blue is certain to be the second photo. Both are
    // chosen while the gateway refuses connections.
    for (const colour of ['red', 'blue']) {
      const canvas = Object.assign(document.createElement('canvas'), { width: 300, height: 400 });
      const pen = canvas.getContext('2d')!;
      pen.fillStyle = colour;
      pen.fillRect(0, 0, 300, 400);
      const photo = await new Promise<Blob | null>((done) => canvas.toBlob(done));
      await services.profilePhoto.choose(new File([photo!], 'me.png', { type: 'image/png' }));
    }
  });
  app.gateway.switches.refuseConnections = false;
  const photoAt = async (page: Person['page'], whose: 'mine' | 'adas') =>
    (await appIn(page)).evaluate(async ({ store, services }, whose) => {
      const { myAvatarPhoto, contacts } = store.get();
      // Ben's contacts are searched for the first one with a photo. Until a photo has arrived the
      // result is null, and the polling goes on.
      const photo = whose === 'mine' ? myAvatarPhoto : contacts.find(({ avatarRef }) => avatarRef)?.avatarRef;
      if (!photo) return null;
      const bitmap = await createImageBitmap(await services.mediaFiles.contentOf(photo));
      const pen = new OffscreenCanvas(256, 256).getContext('2d')!;
      pen.drawImage(bitmap, 0, 0);
      const [red, , blue] = pen.getImageData(9, 9, 1, 1).data;
      // The limits leave room for small colour changes when the photo is scaled and compressed.
      return { width: bitmap.width, isBlue: blue! > 200 && red! < 50 };
    }, whose);
  const blue = { width: 256, isBlue: true };
  // The second tab never chose a photo itself, so it must learn of it from the other one.
  await expect.poll(() => photoAt(second, 'mine')).toEqual(blue);
  // Resolves when the app has told friends about the new profile photo, or has planned to do so later.
  await (await appIn(ada.page)).evaluate(({ services }) => services.peerSignals.broadcastProfile());
  // The app tells friends about a new photo at most every ten minutes. Advance the clock by this time, so that they learn of it now.
  await ada.page.clock.fastForward(600_000);
  await expect.poll(() => photoAt(ben.page, 'adas')).toEqual(blue);
  await second.close();
});

test('harmful or damaged files of a friend are never executed, and the chat still works', async () => {
  await (await appIn(ben.page)).evaluate(async ({ store, services }) => {
    const did = store.get().activeContactDid;
    const { gateway } = services.session!;
    const hex = (bytes: Uint8Array) => [...bytes].map((byte) => byte.toString(16).padStart(2, '0')).join('');
    // Encrypts and uploads content as a friend's device would, but without the checks and
    // conversions of the normal way. So the message can claim a type that does not fit the
    // content.
    const upload = async (bytes: Uint8Array<ArrayBuffer>) => {
      const [key, iv] = [crypto.getRandomValues(new Uint8Array(32)), crypto.getRandomValues(new Uint8Array(12))];
      const imported = await crypto.subtle.importKey('raw', key, 'AES-GCM', false, ['encrypt']);
      const sealed = new Uint8Array(await crypto.subtle.encrypt({ name: 'AES-GCM', iv }, imported, bytes));
      const cid = await gateway.putBlob(btoa(String.fromCharCode(...sealed)));
      return { type: 'media_v1', cid, mime: 'image/png', size: bytes.length, name: '', key: hex(key), iv: hex(iv) };
    };
    const svg = '<svg xmlns="http://www.w3.org/2000/svg"><script>document.title = "owned"</script></svg>';
    // An SVG picture with a script, which the message calls a PNG. If the script ran, it would
    // change the title of the page, and the end of the test looks for that.
    const disguised = await upload(new TextEncoder().encode(svg));
    const canvas = Object.assign(document.createElement('canvas'), { width: 9, height: 9 });
    const png = await new Promise<Blob | null>((done) => canvas.toBlob(done));
    const bomb = new Uint8Array(await png!.arrayBuffer());
    // A PNG has its width and height at these two positions. The tiny picture now claims 20,000 by
    // 20,000 pixels, which would take about 1.6 GB at four bytes per pixel.
    for (const at of [16, 20]) new DataView(bomb.buffer).setUint32(at, 20_000);
    const many = Array.from({ length: 33 }, () => disguised.cid);
    const sent = [
      { ...disguised, name: 'disguised.png' },
      { ...disguised, name: 'open.svg', mime: 'image/svg+xml' },
      { ...disguised, name: 'long.png', cids: many, ivs: many },
      { ...(await upload(bomb)), name: 'bomb.png' },
      { ...disguised, name: 'gone.png', cid: 'f'.repeat(64) },
      { ...disguised, name: 'damaged.png', iv: '0'.repeat(24) },
    ];
    for (const media of sent) await services.messageSender.send(did, { body: JSON.stringify(media) });
  });
  // The messages are sent one after the other, so once the last one has arrived, the others are
  // there too.
  await expect.poll(async () => (await namesAt(ada)).at(-1)).toBe('damaged.png');
  const views = await (await appIn(ada.page)).evaluate(async ({ store, services }) => {
    const bodies = store
      .get()
      .conversations[store.get().activeContactDid]!.slice(-6)
      .map(({ text }) => JSON.parse(JSON.parse(text.slice(12)).b));
    // An error becomes a text, so one file that cannot be loaded does not hide the results of the
    // others.
    const load = (media: never) =>
      services.mediaFiles.load(media, true).catch((error) => String(error.message || error.name));
    return Promise.all(bodies.map(async (media) => [media.name, await load(media as never)]));
  });
  // The two SVG files and the huge picture must be offered as files and not shown as pictures.
  // `toMatchObject` ignores further entries, so the result for `long.png` is left open.
  expect(Object.fromEntries(views)).toMatchObject({
    'disguised.png': 'file',
    'open.svg': 'file',
    'bomb.png': 'file',
    'gone.png': 'blob 404',
    'damaged.png': expect.any(String),
  });
  await write(ben.page, 'still here');
  await ada.page.getByText('still here').first().waitFor();
  // Checked last, after the files have been loaded and the chat has shown a new message, so a
  // script would have had time to run.
  expect(await ada.page.title()).not.toBe('owned');
});

test('signing out deletes all pictures, files and voice notes from the device', async () => {
  // Lists what is left in the private file system of the page and in its databases. Each record
  // gives one entry, so an empty list means that nothing remains.
  const left = () =>
    ada.page.evaluate(async () => {
      const found: string[] = [];
      for await (const name of (await navigator.storage.getDirectory()).keys()) found.push(name);
      const done = <T>(request: IDBRequest<T>) =>
        new Promise<T>((resolve, reject) => {
          request.onsuccess = () => resolve(request.result);
          request.onerror = () => reject(request.error);
        });
      // Ignore empty databases: a late request may have created a deleted database again.
      for (const { name } of await indexedDB.databases()) {
        const database = await done(indexedDB.open(name!));
        for (const store of database.objectStoreNames)
          for (const key of await done(database.transaction(store).objectStore(store).getAllKeys()))
            found.push(`${name} ${store} ${String(key)}`);
        // An open connection would hold up the deletion of the database, and this function is
        // called repeatedly while the app is deleting.
        database.close();
      }
      return found;
    });
  // Shows that there is something to delete, because the final check would otherwise also pass on
  // a device that never stored a file.
  expect(await left()).toContain('media-cache');
  await ada.page.getByRole('button', { name: 'Back' }).click();
  await signOut(ada.page);
  // The deletion may still be running when the user is already signed out, so the check is
  // repeated. Ada has no account on this page from here on.
  await expect.poll(left).toEqual([]);
});

test('a 700 kB file and a message arrive over a slow connection (40 kB/s), and the app does not reconnect meanwhile', async () => {
  const line = await createBreakableConnection(app.gateway.port);
  const address = `http://127.0.0.1:${line.port}`;
  // Both users reach the app through the breakable connection, so the limit applies to the sender
  // and the receiver.
  const [cal, dee] = await Promise.all([app.newUser('cal_m', { address }), app.newUser('dee_o', { address })]);
  await askToBeFriend(cal.page, dee.name);
  await acceptFriend(dee.page, cal.name);
  await openThread(cal.page, dee.name);
  const logins = () => app.gateway.frames.filter(({ action }) => action === 'Auth').length;
  // Taken after both users have signed in and become friends, so any later login means that a page
  // has connected again.
  const before = logins();
  // The speed is set after the preparations, which would otherwise be slow as well. The
  // environment variable allows a run at another speed.
  line.slowDown(Number(process.env.SLOW_LINE ?? 40_000));
  await sendFile(cal, 'talk.webm', 700_000, 'audio/webm');
  // Sent while the file is still on its way, so the message has to share the slow connection with
  // it.
  await write(cal.page, 'are you there?');
  // Use a long timeout, because sending the file takes 18 seconds by itself.
  const timeout = 180_000;
  await dee.page.getByText('are you there?').first().waitFor({ timeout });
  await expect.poll(() => filesOf(dee), { timeout }).toMatchObject([{ name: 'talk.webm' }]);
  const size = await (await appIn(dee.page)).evaluate(
    async ({ services }, media) => (await services.mediaFiles.contentOf(media)).size,
    (await filesOf(dee))[0],
  );
  // The file must be complete, and the number of logins must not have changed during the transfer.
  expect([size, logins()]).toEqual([700_000, before]);
  line.close();
});
