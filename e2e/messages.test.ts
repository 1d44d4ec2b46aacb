/** Tests that each message arrives once and in order, whatever happens to a page, a tab, the disk, the clock or the gateway. */
import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import { readFields } from '../src/foundation/readers';
import { encodeMomentsControl } from '../src/protocol/controlMessage';
import { decodeEnvelope } from '../src/protocol/messageEnvelope';
import { appIn } from './appInPage';
import { leaveThread, openThread } from './steps';
import { type Person, startAppForFile } from './testApp';

/**
 * Sends messages between Ada and Ben while pages close, crash, freeze, go offline or have a wrong
 * clock, and compares what each side shows afterwards. The helpers call the app's services inside
 * the page, and read the first contact's conversation from its store. State carries over between
 * the tests: the conversation grows, the gateway's clock is moved forward, and `reopen` replaces
 * `person.page`. For this reason most checks look only at the last messages of the chat.
 */
const app = await startAppForFile();
const [ada, ben] = await app.twoUsers();

/** The messages in the first chat, without the app's own notices. */
async function rows(page: Page) {
  const thread = await (await appIn(page)).evaluate(({ store }) => {
    const { conversations, contacts } = store.get();
    return conversations[contacts[0]!.did] ?? [];
  });
  // Takes the readable body out of each stored envelope, so that the tests can compare plain
  // texts.
  return thread.flatMap(({ text, ...row }) => (row.isSystem ? [] : [{ ...row, text: decodeEnvelope(text).body }]));
}
const texts = async (page: Page) => (await rows(page)).map(({ text }) => text);
/**
 * Returns a function instead of a result, because `expect.poll` has to read the page anew for each
 * attempt.
 */
const lastTexts = (page: Page, count: number) => async () => (await texts(page)).slice(-count);
const numbered = (name: string, count: number) => Array.from({ length: count }, (_, i) => `${name} ${i}`);

/** Sends messages. Returns for each whether it was sent, or why not. */
const send = async (page: Page, ...bodies: string[]) =>
  (await appIn(page)).evaluate(({ store, services }, bodies) => {
    const { did } = store.get().contacts[0]!;
    // Starts the sends in the given order without waiting in between, so that several can be under
    // way at once.
    return Promise.all(bodies.map((body) => services.messageSender.send(did, { body })));
  }, bodies);

/** Resolves when the app shows its stored chats. */
const started = (page: Page) => page.getByRole('heading', { name: /^Chats/ }).waitFor();
/**
 * Opens a new tab and makes it the person's page, but leaves the old one open. Callers that still
 * need the old tab must keep it in a variable first.
 */
async function reopen(person: Person, clockIsAheadMs = 0): Promise<void> {
  person.page = await person.context.newPage();
  await person.page.addInitScript((ms) => {
    // Keeps the original function. Without it, the replacement would call itself without end. The
    // script is added before `goto`, so the app starts with the shifted clock.
    const now = Date.now.bind(Date);
    Date.now = () => now() + ms;
  }, clockIsAheadMs);
  await person.page.goto(app.origin);
  await started(person.page);
}

test('a message written offline survives a reload, and is sent once', async () => {
  await send(ada.page, 'first');
  await expect.poll(() => texts(ben.page)).toEqual(['first']);
  const { frames, switches } = app.gateway;
  // Refuse new connections before cutting the current ones, or the app could reconnect in between.
  switches.refuseConnections = true;
  app.gateway.cut();
  const before = frames.length;
  await expect.poll(() => send(ada.page, 'Hi there')).toEqual(['parked']);
  await ada.page.reload();
  await started(ada.page);
  // The array must match in length too, so the reload neither lost the waiting message nor doubled
  // it.
  expect(await rows(ada.page)).toMatchObject([{ text: 'first' }, { text: 'Hi there', status: 'sending' }]);

  switches.refuseConnections = false;
  await expect.poll(() => texts(ben.page)).toEqual(['first', 'Hi there']);
  await expect.poll(async () => (await rows(ada.page)).at(-1)?.status).toBe('delivered');
  // Counts what the gateway received, not what Ben shows: his app could hide a message that was
  // relayed twice.
  expect(frames.slice(before).filter(({ action, data }) => action === 'Relay' && data.notify)).toHaveLength(1);
  // Check repeatedly until the outbox is empty. The message may still be in it although it shows as delivered, because the reader's receipt
  // can arrive before the gateway's confirmation.
  const pending = async () =>
    (await appIn(ada.page)).evaluate(({ services }) => services.messageOutbox.getPendingCount());
  await expect.poll(pending).toBe(0);
});

test('if two tabs write in turn and the connected one is closed, no message is lost, repeated or out of order', async () => {
  const first = ada.page;
  await reopen(ada);
  const all = numbered('turn', 20);
  // Even numbers come from the old tab and odd ones from the new. Each send is awaited, so the
  // right order is certain.
  for (const [i, text] of all.entries()) await send(i % 2 ? ada.page : first, text);
  await send(ben.page, 'answer');
  await expect.poll(lastTexts(first, 21)).toEqual([...all, 'answer']);
  await expect.poll(lastTexts(ada.page, 21)).toEqual([...all, 'answer']);

  // Twenty turns, one answer and six more make 27 texts. `slice(21)` therefore picks just the last
  // six.
  const whole = [...all, 'answer', ...numbered('orphaned', 6)];
  // Closes the old tab while the other one sends, so that the connection may be lost in the middle
  // of the work.
  await Promise.all([first.close(), send(ada.page, ...whole.slice(21))]);
  await expect.poll(lastTexts(ben.page, 27)).toEqual(whole);
  await ada.page.close();
  // A fresh tab shows what was really stored, not what the closed one had in memory.
  await reopen(ada);
  await expect.poll(lastTexts(ada.page, 27)).toEqual(whole);
});

test('an offline friend later receives sixty waiting messages, and learns that one of them was unsent, though the sender’s clock is ten minutes slow', async () => {
  await ben.page.close();
  await send(ada.page, ...numbered('away', 60));
  // Wait until the message was sent. If a user unsends a message that has not left yet, the app does not tell the reader.
  await expect.poll(async () => (await rows(ada.page)).at(-1)?.status).toBe('sent');
  const adasApp = await appIn(ada.page);
  await adasApp.evaluate(async ({ store, services }) => {
    const { conversations, contacts } = store.get();
    const { did } = contacts[0]!;
    await services.messageActions.sendRecall(did, conversations[did]!.findLast(({ isSystem }) => !isSystem)!);
  });
  // Taken after the message was unsent, so that the comparison covers its final form.
  const sent = (await rows(ada.page)).slice(-60);

  // From now on, Ada's clock is ten minutes behind the gateway's.
  const tenMinutes = 600_000;
  // The gateway and Ben move ahead together. Ada's page stays open with its old time and is
  // thereby the slow one.
  app.gateway.advance(tenMinutes);
  await reopen(ben, tenMinutes);
  await expect.poll(async () => (await rows(ben.page)).at(-1)?.recalled).toBe(true);
  const got = (await rows(ben.page)).slice(-60);
  // Comparing ids with texts reveals a message that is missing, doubled or out of place among the
  // sixty.
  expect(got.map(({ id, text }) => [id, text])).toEqual(sent.map(({ id, text }) => [id, text]));

  await (await appIn(ben.page)).evaluate(({ store, services }, msgId) => {
    const { did } = store.get().contacts[0]!;
    return services.messageActions.sendReaction(did, msgId, '👍');
  }, sent[0]!.id);
  await expect.poll(async () => (await rows(ada.page)).at(-60)?.reactions).toMatchObject([{ emoji: '👍' }]);

  // Messages now disappear after 300 seconds, while the clocks differ by 600. If Ben's app counted
  // from Ada's raw time, a new message would be 300 seconds overdue on arrival.
  await adasApp.evaluate(({ store, services }) =>
    services.peerSignals.sendExpireSetting(store.get().contacts[0]!.did, 300),
  );
  const talk = ['When?', 'At seven', 'Where?', 'At the lake'];
  for (const [i, text] of talk.entries()) {
    const [writer, reader] = i % 2 ? [ben, ada] : [ada, ben];
    await send(writer.page, text);
    // Wait for each line before the next is written, so that the order of the talk is fixed even
    // though the writers' clocks disagree.
    await expect.poll(lastTexts(reader.page, i + 1)).toEqual(talk.slice(0, i + 1));
  }
  expect(await lastTexts(ada.page, 4)()).toEqual(talk);
  expect(await lastTexts(ben.page, 4)()).toEqual(talk);
});

test('if the clock is days ahead, or is corrected while writing, messages keep their order, can be edited, and disappear on time', async () => {
  const [hour, day] = [3_600_000, 86_400_000];
  const setTimer = async (seconds: number) =>
    (await appIn(ada.page)).evaluate(
      ({ store, services }, seconds) => services.peerSignals.sendExpireSetting(store.get().contacts[0]!.did, seconds),
      seconds,
    );
  const setClock = (aheadMs: number) =>
    ada.page.evaluate((ms) => {
      // Builds the time from `performance`, not from the `Date.now` that `reopen` replaced, so the
      // new offset does not add to the old one.
      Date.now = () => Math.floor(performance.timeOrigin + performance.now()) + ms;
    }, aheadMs);
  // One day, in seconds. The clock is then set two days ahead, so 'one' would vanish at once if
  // its age were measured by Ada's own clock.
  await setTimer(86_400);
  await send(ada.page, 'one');
  await expect.poll(lastTexts(ben.page, 1)).toEqual(['one']);
  await ada.page.close();
  await reopen(ada, 2 * day);
  await send(ada.page, 'two');
  // The clock falls from 48 hours ahead to 5 and then to 0 while she writes. Sorted by raw time,
  // 'two', 'three' and 'four' would appear in reverse.
  await setClock(5 * hour);
  await send(ada.page, 'three');
  await setClock(0);
  await send(ada.page, 'four');
  await expect.poll(lastTexts(ben.page, 4)).toEqual(['one', 'two', 'three', 'four']);
  await send(ben.page, 'five');
  const talk = ['one', 'two', 'three', 'four', 'five', 'edited'];
  await expect.poll(lastTexts(ada.page, 5)).toEqual(talk.slice(0, 5));

  await (await appIn(ada.page)).evaluate(async ({ store, services }) => {
    const { conversations, contacts } = store.get();
    const { did } = contacts[0]!;
    // The last three messages of her own are 'two', 'three' and 'four'. 'one' stays unedited.
    const own = conversations[did]!.filter(({ isSelf, isSystem }) => isSelf && !isSystem).slice(-3);
    for (const { id } of own) await services.messageActions.sendEdit(did, id, 'edited');
  });
  await expect.poll(lastTexts(ben.page, 4)).toEqual(['edited', 'edited', 'edited', 'five']);
  // Zero turns the timer off, so the next message must outlive the others.
  await setTimer(0);
  await send(ada.page, 'this one stays');
  // Moves only the gateway's clock. The pages keep their own time, and must still remove what is
  // due.
  app.gateway.advance(day);
  for (const { page } of [ada, ben])
    await expect
      .poll(async () => (await texts(page)).filter((text) => talk.includes(text) || text === 'this one stays'))
      .toEqual(['this one stays']);
});

// Uses three kinds of trouble in turn: a database that is blocked at the start, pages that close
// or crash after a message, and a database that cannot be read.
test('no message is lost on a slow or failing disk, or when the page crashes while messages arrive', async () => {
  const all = numbered('hard', 6);
  const unread = async () =>
    (await appIn(ben.page)).evaluate(({ store }) => Object.values(store.get().unreadByDid).reduce((a, b) => a + b, 0));
  const unreadBefore = await unread();
  await ben.page.close();
  await send(ada.page, all[0]!);
  const blocker = await ben.context.newPage();
  // Another page of the same origin, which therefore reaches the same database.
  await blocker.goto(`${app.origin}/security.html`);
  const release = await blocker.evaluateHandle(async () => {
    const request = indexedDB.open('halvex-app-v1');
    await new Promise((opened) => {
      request.onsuccess = opened;
    });
    // IndexedDB runs one writing transaction on a store at a time, so while this one is open the
    // app's own access to `kv` has to wait.
    const store = request.result.transaction('kv', 'readwrite').objectStore('kv');
    let isHeld = true;
    // A transaction ends by itself when no request is left. Each finished read therefore starts
    // another, until `isHeld` is false.
    const hold = () => {
      if (isHeld) store.get('nothing').onsuccess = hold;
    };
    hold();
    // Returned as a handle, so that the test can end the blockade later from outside the page.
    return () => {
      isHeld = false;
    };
  });
  // Not awaited here, because `reopen` waits for the stored chats, and these may not appear until
  // the blockade is released.
  const reopened = reopen(ben);
  await send(ada.page, all[1]!);
  await release.evaluate((run) => run());
  await reopened;
  await expect.poll(lastTexts(ben.page, 2)).toEqual(all.slice(0, 2));
  await blocker.close();

  for (const [i, text] of all.slice(2).entries()) {
    await send(ada.page, text);
    // The index starts at 0 with 'hard 2', so the page crashes after 'hard 3' and 'hard 5', and is
    // simply closed after the others.
    if (i % 2) {
      const devtools = await ben.context.newCDPSession(ben.page);
      const crashed = ben.page.waitForEvent('crash');
      // A crashed page may not answer this command, so its failure is ignored and the test waits
      // for the crash event instead.
      devtools.send('Page.crash').catch(() => {});
      await crashed;
    }
    await ben.page.close();
    await reopen(ben);
  }
  await expect.poll(lastTexts(ben.page, 6)).toEqual(all);
  // Six more, not higher: a message that is delivered again after a crash must not be counted
  // twice.
  await expect.poll(unread).toBe(unreadBefore + 6);

  // Simulate a database that cannot be read. The app must not start empty, and then store that empty state.
  await ben.context.addInitScript(() => {
    // The script runs at each load and stays installed. This mark survives a reload in the same
    // tab, and so switches the fault off.
    if (sessionStorage.getItem('healed')) return;
    IDBObjectStore.prototype.getAllKeys = () => {
      throw new DOMException('broken', 'UnknownError');
    };
  });
  await ben.page.reload();
  await ben.page.getByRole('button', { name: 'Try again' }).waitFor();
  await ben.page.evaluate(() => sessionStorage.setItem('healed', 'yes'));
  await ben.page.reload();
  await started(ben.page);
  // The gateway delivers messages again that the app had not stored.
  await expect.poll(lastTexts(ben.page, 6)).toEqual(all);
});

test('on a full disk messages arrive late, and the sender does not see them as read before they are shown', async () => {
  await openThread(ben.page, ada.name);
  // The fault is put into the page's worker, because changing the prototype in the page would not
  // affect code that runs there.
  const [worker] = ben.page.workers();
  await worker!.evaluate(() => {
    const { put } = IDBObjectStore.prototype;
    const until = performance.now() + 1_500;
    // A regular function and not an arrow, since `this` must be the object store that the original
    // `put` works on.
    IDBObjectStore.prototype.put = function (...record) {
      if (performance.now() < until) throw new DOMException('The disk is full', 'QuotaExceededError');
      return put.apply(this, record);
    };
  });
  const all = numbered('late', 3);
  const before = await texts(ben.page);
  await send(ada.page, ...all);
  let read: string[];
  do {
    // Collects those of the three messages that already show as read to Ada. The loop repeats
    // until all three do, and checks Ben's page in each round.
    read = (await rows(ada.page)).slice(-3).flatMap(({ text, status }) => (status === 'read' ? [text] : []));
    // Check the reader's page after the writer's. If a message shows as read to its writer but is missing on the reader's page, its read
    // receipt was sent too early.
    expect(await texts(ben.page)).toEqual(expect.arrayContaining(read));
  } while (read.length < all.length);
  // Compares the whole chat, so a message stored twice by a repeated attempt would be noticed.
  expect(await texts(ben.page)).toEqual([...before, ...all]);
  await leaveThread(ben.page);
});

test('if a message is read offline just before the page closes, its writer still receives the read receipt later', async () => {
  const status = async () => (await rows(ben.page)).at(-1)?.status;
  // Open the chat once, so that its screen is loaded before the connection ends.
  await openThread(ada.page, ben.name);
  await leaveThread(ada.page);
  await send(ben.page, 'read me');
  await expect.poll(status).toBe('delivered');
  await ada.context.setOffline(true);
  await openThread(ada.page, ben.name);
  await ada.page.getByRole('log').getByText('read me').waitFor();
  // Closed while still offline, so the receipt can reach Ben only if the app stored it.
  await ada.page.close();
  app.gateway.advance(3_600_000);
  await ada.context.setOffline(false);
  await reopen(ada, 3_600_000);
  // Keep another chat open. If the chat with the friend were open, the app would report the friend's message as read once more, and a lost
  // read receipt would not be noticed.
  await (await appIn(ada.page)).evaluate(({ store, services }) => {
    const did = `did:quor:${'7'.repeat(32)}`;
    store.set('contacts', (all) => [...all, { did, name: 'Cal' }]);
    services.threads.openThread(did);
  });
  await expect.poll(status).toBe('read');
  // Puts the first chat back as the only one, since the helpers and later tests rely on
  // `contacts[0]`.
  await (await appIn(ada.page)).evaluate(({ store, services }) => {
    services.threads.exitThreadView();
    store.set('contacts', (all) => all.slice(0, 1));
  });
});

test('messages that are sent too fast, or twice in a row, are refused with a notice', async () => {
  await openThread(ada.page, ben.name);
  // Call the app's service directly, because typing by the test is too slow on a busy machine.
  const type = async (...bodies: string[]) =>
    (await appIn(ada.page)).evaluate(({ services }, bodies) => {
      // Not awaited, so that the messages follow each other without a pause, as the limit requires
      // for this test.
      for (const body of bodies) void services.messageSender.handleSend(body);
    }, bodies);
  await type(...numbered('fast', 6));
  await ada.page.getByText('Sending too fast, please slow down').first().waitFor();
  // Five of the six pass: 'fast 0' to 'fast 4'. The sixth must not show up in the chat.
  await expect.poll(lastTexts(ada.page, 5)).toEqual(numbered('fast', 5));
  // Retry, because at first the app still refuses these messages for being sent too fast.
  await expect
    .poll(async () => {
      await type('again', 'again');
      return ada.page.getByText('Duplicate message blocked').first().isVisible();
    })
    .toBe(true);
  expect(await texts(ada.page)).toContain('again');
});

test('if the connected tab freezes, the tab that the user looks at takes over', async () => {
  const frozen = ada.page;
  await reopen(ada);
  // Attach to the tab while it still responds. The debugger must also be enabled before it can
  // pause.
  const devtools = await ada.context.newCDPSession(frozen);
  await devtools.send('Debugger.enable');
  frozen
    .workers()[0]!
    .evaluate(() => {
      // Blocks the worker for good. The call does not return, so it is not awaited, and its error
      // on closing the tab is dropped.
      for (;;);
    })
    .catch(() => {});
  const paused = new Promise((done) => devtools.once('Debugger.paused', done));
  devtools.send('Debugger.pause').catch(() => {});
  // A pause takes effect at the next statement that runs. This empty call supplies one, in case
  // the page is idle.
  frozen.evaluate(() => {}).catch(() => {});
  await paused;

  await send(ben.page, 'still there?');
  // Tells the new tab that the user is looking at it, which is its cue to take over from the
  // frozen one.
  await ada.page.evaluate(() => dispatchEvent(new Event('focus')));
  await expect.poll(lastTexts(ada.page, 1)).toEqual(['still there?']);
  await frozen.close();
});

test("a stranger who sends a friend request and a message is not a friend yet, and the user's app answers only with a receipt", async () => {
  const eve = await app.newUser('eve_p');
  const adasApp = await appIn(ada.page);
  const did = await adasApp.evaluate(({ store }) => store.get().myIdentity!.did);
  const before = app.gateway.frames.length;
  // Asks for all posts since time 0. A stranger must get no answer to this.
  const posts = encodeMomentsControl({ action: 'sync_req', since: 0, at: Date.now() });
  const eveDid = await (await appIn(eve.page)).evaluate(
    async ({ store, services }, [did, posts]) => {
      await services.friendActions.sendFriendRequest(did);
      await services.sendControl(did, posts);
      // Gives Eve a contact for Ada in her own store, while Ada's store gets nothing but what
      // arrives by message.
      store.set('contacts', [{ did, name: 'Ada', avatarEmoji: '' }]);
      await services.messageSender.send(did, { body: 'hello' });
      return store.get().myIdentity!.did;
    },
    [did, posts] as const,
  );
  const seen = () =>
    adasApp.evaluate(({ store }, did) => {
      const { contacts, conversations, friendReqs } = store.get();
      return {
        texts: conversations[did]?.length,
        isFriend: contacts.some((contact) => contact.did === did && !contact.unconfirmed),
        requests: friendReqs.map(({ direction, status }) => `${direction} ${status}`),
      };
    }, eveDid);
  // One text means that only 'hello' appears in the chat, and neither the request for posts nor a
  // doubled message.
  await expect.poll(seen).toEqual({ texts: 1, isFriend: false, requests: ['in pending'] });
  // Ada's app answers the stranger only with a receipt. Its other frames go to friends.
  const answered = () =>
    app.gateway.frames.slice(before).flatMap(({ did: from, data }) => {
      const envelope = readFields(data.envelope);
      return from === did && envelope?.recipient_did === eveDid ? [envelope] : [];
    });
  // The list must have exactly one entry, so a second envelope to Eve, such as one with posts,
  // would not match.
  await expect.poll(answered).toMatchObject([{ type: 'MESSAGE', notify: false }]);
});
