/** Tests moving an account from an old phone to a new one that lies next to it. */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, type TestContext, test } from 'vitest';
import { appIn } from './appInPage';
import { eventually } from './eventually';
import {
  answerCode,
  confirmTransfer,
  digitsOn,
  fillWithHistory,
  scanAtGate,
  scanTransferCode,
  showTransferCode,
} from './sideBySide';
import {
  befriend,
  leaveThread,
  message,
  openRestore,
  openThread,
  passWelcome,
  restoreByHandle,
  signOut,
  write,
} from './steps';
import { type Person, startTestApp } from './testApp';

/** Each test has its own gateway, because the tests run at the same time. */
async function startApp({ onTestFinished }: TestContext) {
  const app = await startTestApp();
  // The hook comes from the test's own context, which Vitest needs to tell tests apart when they
  // run at the same time. It also runs after a failed test, so no gateway is left running.
  onTestFinished(() => app.stop());
  return app;
}

/**
 * Goes into the history of the account that moves, and is searched for at the end in what the
 * gateway received and stored. It must stay a word that cannot turn up there by chance.
 */
const WORD_IN_MESSAGES_THAT_GATEWAY_MUST_NOT_SEE = 'zanzibar';

/**
 * Reads a summary of the account from the store of the page. Two summaries are compared with
 * `toEqual`, so a moved account must match in identity and in the number of messages and contacts.
 * The texts themselves are not compared here.
 */
const accountOn = async ({ page }: Person) =>
  (await appIn(page)).evaluate(({ store }) => {
    // This callback runs inside the page, so it can return plain data but cannot use variables of
    // the test.
    const { myIdentity, myQuorId, conversations, contacts } = store.get();
    return {
      did: myIdentity?.did,
      quorId: myQuorId,
      nickname: myIdentity?.nickname,
      messages: Object.values(conversations).flat().length,
      contacts: contacts.length,
    };
  });

// The first attempt is refused and must leave the receiving device untouched. The second is
// confirmed, and then the test checks the chats, a planned message and the data that the gateway
// has.
test.concurrent('an account moves only to the device that its user confirms, and the gateway learns nothing of its content', async (context) => {
  const app = await startApp(context);
  const [ada, ben] = await app.twoUsers();
  const cal = await app.newUser('cal_m');
  await (await appIn(ada.page)).evaluate(async ({ store, services }) => {
    await services.groupActions.handleCreateGroup('Trip', [store.get().contacts[0]!.did]);
  });
  await leaveThread(ada.page);
  // The message is due in 3,600,000 ms, which is one hour. It therefore stays pending during the
  // whole test, and has to move with the account before it can be sent from the new device.
  await (await appIn(ada.page)).evaluate(({ store, services }) =>
    services.scheduledMessages.schedule(store.get().contacts[0]!.did, 'see you there', Date.now() + 3_600_000),
  );
  await fillWithHistory(ada.page, 400, WORD_IN_MESSAGES_THAT_GATEWAY_MUST_NOT_SEE);
  // Both summaries must be taken before the first scan: `stranger` is what the receiving device
  // must still have after the refusal, and `old` is what it must have after the confirmed move.
  const [old, stranger] = [await accountOn(ada), await accountOn(cal)];

  let code = await showTransferCode(ada.page);
  await scanTransferCode(cal.page, code);
  // Both screens must show the same digits before the user answers, because comparing them is how
  // the user recognises the right device.
  expect(await digitsOn(ada.page)).toBe(await digitsOn(cal.page));
  await answerCode(ada.page, 'No');
  // The receiving device shows a refusal as a connection that ended early. Waiting for this text
  // ensures that the attempt is over before the account is compared.
  await cal.page.getByText('The connection ended before everything was stored').waitFor();
  expect(await accountOn(cal)).toEqual(stranger);

  // The app asks for the password before it shows each QR code, because somebody else may have picked up the unlocked phone.
  await ada.page.getByRole('button', { name: 'Make a new code' }).click();
  // The button has already asked for a new code, so `confirmTransfer` is enough here, whereas
  // `showTransferCode` starts from the chats.
  code = await confirmTransfer(ada.page);
  await scanTransferCode(cal.page, code);
  expect(await digitsOn(ada.page)).toBe(await digitsOn(cal.page));
  await answerCode(ada.page, 'Yes, send everything');
  await ada.page.getByText('It is done once the new device confirms').waitFor();
  // `count()` does not wait, so this looks at the page at this moment. It is meaningful because
  // the line before has waited until the old device has sent everything and lacks just the
  // confirmation.
  expect(await ada.page.getByText('The new device has stored everything.').count()).toBe(0);
  // This click is the confirmation: the old device reports success after it, and not as soon as
  // the data has been sent.
  await cal.page.getByRole('button', { name: `Open @${ada.name}` }).click();
  await ada.page.getByText('The new device has stored everything.').waitFor();

  const figures = cal.page.getByRole('dialog').locator('dl > div');
  // `allInnerTexts` does not wait for elements, so without this line it could return an empty
  // list.
  await figures.first().waitFor();
  expect(await figures.allInnerTexts()).toEqual(['Friends\n2', `Messages\n${old.messages}`, 'Groups\n1']);
  await cal.page.getByRole('button', { name: 'Start using this device' }).click();
  await cal.page.getByRole('heading', { name: /^Chats/ }).waitFor();
  // Compare before Ben writes again, because his next message raises the number of messages above
  // `old.messages`.
  expect(await accountOn(cal)).toEqual(old);

  await openThread(ben.page, ada.name);
  await write(ben.page, 'is this your new phone?');
  // Ben still writes to the same name. A higher count shows that his message reached the new
  // device.
  await eventually(async () => expect((await accountOn(cal)).messages).toBeGreaterThan(old.messages));
  await (await appIn(cal.page)).evaluate(async ({ store, services }) => {
    // The message is not due yet, so this check must leave it in the list. If it had not moved
    // with the account, or had been removed here, reading the `id` of entry 0 would throw.
    await services.scheduledMessages.checkAndDispatch();
    await services.scheduledMessages.sendNow(store.get().scheduledMessages[0]!.id);
  });
  await message(ben.page, 'see you there').waitFor();

  const { frames, settings } = app.gateway;
  // `recursive` also lists the directories themselves. They are filtered out, because reading one
  // as a file would fail.
  const files = readdirSync(settings.dataDir, { recursive: true, withFileTypes: true }).filter((one) => one.isFile());
  // Latin-1 turns each byte into exactly one character, so plain text can be found even inside
  // binary files.
  const everything = [
    JSON.stringify(frames),
    ...files.map((one) => readFileSync(join(one.parentPath, one.name), 'latin1')),
  ];
  // Ensures that the search below has something to look at: at least four `Meet` frames must have
  // passed through the gateway.
  expect(frames.filter(({ action }) => action === 'Meet').length).toBeGreaterThan(3);
  // `a=fingerprint` is a line of the description that WebRTC devices exchange to connect. If it
  // were found, the gateway could have read that description.
  for (const told of ['a=fingerprint', WORD_IN_MESSAGES_THAT_GATEWAY_MUST_NOT_SEE])
    expect(everything.some((one) => one.includes(told))).toBe(false);
});

// The account makes two moves: from Ada's device to `left`, where another account has signed out,
// and from there to `fresh`, which has never had an account. Before that, `fresh` is refused once.
test.concurrent('a device can take over an account from its first screen, also if another account has signed out there', async (context) => {
  const app = await startApp(context);
  const [ada, ben] = await app.twoUsers();
  const left = await app.newUser('cal_m');
  await fillWithHistory(ada.page, 50);
  await openThread(ada.page, ben.name);
  // Written through the user interface and looked for again after both moves, because `accountOn`
  // compares numbers and not texts.
  await write(ada.page, 'before the move');
  await leaveThread(ada.page);
  const old = await accountOn(ada);

  const fresh = await app.newDevice('new');
  await passWelcome(fresh.page);
  let code = await showTransferCode(ada.page);
  // This device has no account yet, so the code is scanned from the first screen and not from
  // within the app.
  await scanAtGate(fresh.page, code);
  expect(await digitsOn(ada.page)).toBe(await digitsOn(fresh.page));
  // The temporary key for the connection between the two devices must not be stored.
  expect(
    await fresh.page.evaluate(() => Object.keys(localStorage).filter((name) => /token|vault|device/.test(name))),
  ).toEqual([]);
  await answerCode(ada.page, 'No');
  await fresh.page.getByText('The connection ended before everything was stored').waitFor();
  // Without `exact`, Playwright would also accept buttons whose name merely contains this word.
  await fresh.page.getByRole('button', { name: 'Back', exact: true }).click();
  // The username field shows that the device is back on its first screen, where the later scan has
  // to start.
  await fresh.page.getByLabel('QuorID Username').waitFor();

  await ada.page.getByRole('button', { name: 'Make a new code' }).click();
  code = await confirmTransfer(ada.page);
  await signOut(left.page);
  await scanAtGate(left.page, code);
  await answerCode(ada.page, 'Yes, send everything');
  await left.page.getByRole('button', { name: `Open @${ada.name}` }).click();
  await ada.page.getByText('The new device has stored everything.').waitFor();
  await left.page.getByRole('button', { name: 'Start using this device' }).click();
  await left.page.getByRole('heading', { name: /^Chats/ }).waitFor();
  // The device must now have Ada's account, with nothing left of the one that signed out.
  expect(await accountOn(left)).toEqual(old);

  // The device that has just received the account now hands it on. The argument is evaluated
  // first, so the code is on the screen before `fresh` scans it.
  await scanAtGate(fresh.page, await showTransferCode(left.page));
  await answerCode(left.page, 'Yes, send everything');
  // The button to open the account is not pressed here. These tests press it on devices that have
  // had a different account, and this one has had none.
  await fresh.page.getByRole('button', { name: 'Start using this device' }).click();
  await fresh.page.getByRole('heading', { name: /^Chats/ }).waitFor();
  expect(await accountOn(fresh)).toEqual(old);
  await openThread(ben.page, ada.name);
  await write(ben.page, 'is this your new phone?');
  await openThread(fresh.page, ben.name);
  // This text has travelled through both moves, while the next one was written after them.
  // Together they show that old and new messages meet in one chat.
  await message(fresh.page, 'before the move').waitFor();
  await message(fresh.page, 'is this your new phone?').waitFor();
});

// Signing in by password restores the account and its friends but not the messages, so the chat
// with Ben first shows a notice instead of the text.
test.concurrent('a user who signed in by password reads that the old messages are on the other device, and can fetch them from there', async (context) => {
  const app = await startApp(context);
  const [ada, ben] = await app.twoUsers();
  await openThread(ada.page, ben.name);
  await write(ada.page, 'on the old phone');
  await leaveThread(ada.page);

  const fresh = await app.newDevice('new');
  await openRestore(fresh.page);
  await fresh.page.getByText('Your chats stay on your old device').waitFor();
  await restoreByHandle(fresh.page, ada.name);
  await openThread(fresh.page, ben.name);
  // The notice stands in the chat itself and offers the scan, so the user does not have to look
  // for it elsewhere.
  await fresh.page.getByText('They are on the device that you used before').waitFor();
  await fresh.page.getByRole('button', { name: 'Scan its code' }).click();
  // The old device can still show a code although the account is already in use on the new one.
  await scanTransferCode(fresh.page, await showTransferCode(ada.page));
  await answerCode(ada.page, 'Yes, send everything');
  await fresh.page.getByRole('button', { name: 'Start using this device' }).click();
  await fresh.page.getByRole('heading', { name: /^Chats/ }).waitFor();
  await openThread(fresh.page, ben.name);
  await message(fresh.page, 'on the old phone').waitFor();

  // In the empty chat with a friend who was added after the account had moved, the app does not say that older messages are on another
  // device.
  const cal = await app.newUser('cal_m');
  await leaveThread(fresh.page);
  // No `Person` describes this device with Ada's account, so its page and her name are combined
  // for the helper.
  await befriend({ page: fresh.page, name: ada.name }, cal);
  await openThread(fresh.page, cal.name);
  await fresh.page.getByText('No messages yet').waitFor();
});

// Two failures are tested one after the other: the old device disappears during the transfer, and
// then the gateway is away when the code is scanned. The last attempt uses the same code again and
// succeeds.
test.concurrent('if moving an account breaks off or finds no gateway, the new device shows an error and stays as it was, and the user can try again', async (context) => {
  const app = await startApp(context);
  const [old, fresh] = await Promise.all([app.newUser('cal_m'), app.newUser('dee_o')]);
  // The clock has to be replaced before the scan starts any timers, or `fastForward` could not
  // move them later. Until then time passes as usual.
  await fresh.page.clock.install();
  await fillWithHistory(old.page, 1_000);
  const before = await accountOn(fresh);
  await scanTransferCode(fresh.page, await showTransferCode(old.page));
  // Slow the encryption down, so that the page can be closed while the account moves, even on a fast machine.
  await old.page.evaluate(() => {
    // Keeps the original method, which the replacement calls after one second. The change belongs
    // to this page and disappears when it is closed, so the later attempt runs at normal speed.
    const { encrypt } = SubtleCrypto.prototype;
    SubtleCrypto.prototype.encrypt = async function (...given) {
      await new Promise((done) => setTimeout(done, 1_000));
      return encrypt.apply(this, given);
    };
  });
  await answerCode(old.page, 'Yes, send everything');
  // Seeing a part on the receiving device proves that the transfer is under way, so that closing
  // the page really interrupts it.
  await fresh.page.getByText(/^Part \d+ of/).waitFor();
  await old.page.close();
  await fresh.page.getByRole('alert').waitFor();
  expect(await accountOn(fresh)).toEqual(before);

  // A new page in the same browser context has the same storage, so the account is still there
  // without signing in.
  old.page = await old.context.newPage();
  await old.page.goto(app.origin);
  await old.page.getByRole('heading', { name: /^Chats/ }).waitFor();
  const code = await showTransferCode(old.page);
  // Set before the connections are cut, so that a page that reconnects at once already finds the
  // gateway away. The code was fetched earlier, while the gateway could still be reached.
  app.gateway.switches.isAway = true;
  app.gateway.cut();
  await scanTransferCode(fresh.page, code);
  // Wait for this state first, because moving the clock only affects timers that have already been
  // started. The 25 seconds then pass at once.
  await fresh.page.getByText('Preparing the direct connection').waitFor();
  await fresh.page.clock.fastForward(25_000);
  await fresh.page.getByText('The two devices did not find each other in time').waitFor();
  // Only the scanning device reports the failure. The old one keeps its code, which is scanned
  // again in the next line.
  expect(await old.page.getByRole('alert').count()).toBe(0);
  await scanTransferCode(fresh.page, code);
  app.gateway.switches.isAway = false;
  // Both pages connect again immediately, so the test does not depend on how long they would wait
  // by themselves.
  for (const { page } of [old, fresh])
    await (await appIn(page)).evaluate(({ services }) => services.session!.gateway.forceReconnect());
  await answerCode(old.page, 'Yes, send everything');
  await fresh.page.getByRole('button', { name: `Open @${old.name}` }).click();
  await old.page.getByText('The new device has stored everything.').waitFor();
});

/**
 * Writes a message every second. Returns a function that stops this, and returns the written texts. More messages would take too long to
 * arrive: the new device fetches missing ones in portions of 30, up to a minute apart.
 */
async function keepWriting({ page }: Person): Promise<() => Promise<string[]>> {
  // The handle leaves the object in the page, where the list keeps growing. A function such as
  // `stop` could not be returned as plain data.
  const writing = await (await appIn(page)).evaluateHandle(({ store, services }) => {
    const written: string[] = [];
    const did = store.get().contacts[0]!.did;
    const timer = setInterval(() => {
      // The length is read before the text is added, so the numbers start at 1 and have no gaps:
      // an empty list gives `text 1`, and a list of 4 gives `text 5`.
      const body = `text ${written.length + 1}`;
      written.push(body);
      void services.messageSender.send(did, { body });
    }, 1_000);
    return { written, stop: () => clearInterval(timer) };
  });
  // Stopping and reading happen in one call within the page, so no text can be added between them.
  return () =>
    writing.evaluate(({ written, stop }) => {
      stop();
      return written;
    });
}

/**
 * Finds the friend's numbered texts, in the order of the chat. The pattern picks `text 12` out of
 * whatever surrounds it, and messages without a number are dropped. Duplicates stay in the list,
 * so that a comparison notices them.
 */
const textsOn = async ({ page }: Pick<Person, 'page'>) =>
  (await appIn(page)).evaluate(({ store }) =>
    Object.values(store.get().conversations)
      .flat()
      .flatMap(({ text, isSelf }) => (isSelf ? [] : (/text \d+/.exec(text) ?? [])).map(String)),
  );

// Ben writes throughout the test. The first move breaks off before it is confirmed and the user
// goes on with the old device, and the second one succeeds.
test.concurrent('messages that a friend writes while an account moves arrive once and in order, on the device that the user continues to use', async (context) => {
  const app = await startApp(context);
  const [ada, ben] = await app.twoUsers();
  const [gone, fresh] = await Promise.all([app.newUser('cal_m'), app.newUser('dee_o')]);
  // Start moving the account in a new tab, because the newest tab is the one that is connected to the gateway.
  const tab = { ...ada, page: await ada.context.newPage() };
  await tab.page.goto(app.origin);
  await tab.page.getByRole('heading', { name: /^Chats/ }).waitFor();

  // Starts before the first scan, so that messages arrive in every phase of both moves.
  const stopWriting = await keepWriting(ben);
  await scanTransferCode(gone.page, await showTransferCode(tab.page));
  await answerCode(tab.page, 'Yes, send everything');
  await tab.page.getByText('It is done once the new device confirms').waitFor();
  // Everything has been sent and the confirmation is missing. From now on the old device must not
  // take in messages, so their number is noted here.
  const before = (await textsOn(ada)).length;
  await gone.page.close();
  // The new device was closed before it confirmed that it has received the account. It may have stored everything, so the old device asks
  // the user whether the new device shows the chats.
  const question = tab.page.getByRole('alertdialog', { name: 'Does the new device show your chats?' });
  await question.waitFor();
  // Ben has gone on writing, but the old device must wait with new messages until the user has
  // answered the question.
  expect((await textsOn(ada)).length).toBe(before);
  await question.getByRole('button', { name: 'No, go on here' }).click();
  // Messages flow again after the answer. If 3 texts had arrived before, at least 8 are needed
  // now.
  await eventually(async () => expect((await textsOn(ada)).length).toBeGreaterThan(before + 4));

  await tab.page.getByRole('button', { name: 'Make a new code' }).click();
  await scanTransferCode(fresh.page, await confirmTransfer(tab.page));
  await answerCode(tab.page, 'Yes, send everything');
  await fresh.page.getByRole('button', { name: `Open @${ada.name}` }).click();
  await tab.page.getByText('The new device has stored everything.').waitFor();
  await fresh.page.getByRole('button', { name: 'Start using this device' }).click();
  // Taken once the move is complete. The old device must have exactly these texts at the end.
  const left = await textsOn(ada);
  // Open the old device again. It must not receive any more messages.
  await tab.page.close();
  await ada.page.reload();
  await ada.page.getByText('This account has moved to another device').waitFor();
  // Ben stops only now, so the list also includes texts that he wrote after the move.
  const written = await stopWriting();
  // `toEqual` compares the order too, so a text that is missing, doubled or out of place fails the
  // test.
  await eventually(async () => expect(await textsOn(fresh)).toEqual(written));
  expect(await textsOn(ada)).toEqual(left);
});

/**
 * `outcome` is empty until the sending has finished, and then has the result that `send` returned.
 */
type Written = { body: string; outcome: string }[];

/** The texts of all messages on this device that the user wrote or, if `isSelf` is false, that the friend wrote. */
const bodiesOn = async ({ page }: Pick<Person, 'page'>, isSelf: boolean) =>
  (await appIn(page)).evaluate(
    ({ store }, isSelf) =>
      Object.values(store.get().conversations)
        .flat()
        .filter((message) => message.isSelf === isSelf && !message.isSystem)
        .flatMap(({ text }) => /(?:text \d+|later)/.exec(text) ?? [])
        .map(String),
    isSelf,
  );

// Compares three things: what the writing tab was told about each message, what the new device
// has, and what Ben received. Each message that was not refused must appear exactly once.
test.concurrent('messages that the user writes in another tab while the account moves arrive on the new device, and are never sent twice', async (context) => {
  const app = await startApp(context);
  const [ada, ben] = await app.twoUsers();
  const fresh = await app.newUser('cal_m');
  const tab = { page: await ada.context.newPage() };
  await tab.page.goto(app.origin);
  await tab.page.getByRole('heading', { name: /^Chats/ }).waitFor();
  const writing = await (await appIn(tab.page)).evaluateHandle(async ({ store, services }) => {
    const written: Written = [];
    const did = store.get().contacts[0]!.did;
    // Schedule a message that becomes due while the account is moving to the new device.
    await services.scheduledMessages.schedule(did, 'later', Date.now() + 20_000);
    const timer = setInterval(async () => {
      // The same object is put into the list and changed later, so the outcome becomes visible
      // there. A slow `send` does not hold back the next message, which follows after 400 ms.
      const one = { body: `text ${written.length + 1}`, outcome: '' };
      written.push(one);
      one.outcome = await services.messageSender.send(did, { body: one.body });
    }, 400);
    return { written, stop: () => clearInterval(timer) };
  });
  // At least six messages must exist before the move starts, so that there is something to hand
  // over.
  await eventually(async () => expect(await writing.evaluate(({ written }) => written.length)).toBeGreaterThan(5));
  await scanTransferCode(fresh.page, await showTransferCode(ada.page));
  await answerCode(ada.page, 'Yes, send everything');
  // If a message is just being sent, the app asks whether to move the account all the same.
  const goOn = ada.page.getByRole('alertdialog').getByRole('button', { name: 'Go on' });
  // Not awaited, because the question may never appear. The `catch` keeps the click that then
  // fails from ending the test run with an unhandled error.
  void goOn.click().catch(() => 'nobody asked');
  await fresh.page.getByRole('button', { name: `Open @${ada.name}` }).click();
  await ada.page.getByText('The new device has stored everything.').waitFor();
  await fresh.page.getByRole('button', { name: 'Start using this device' }).click();
  await fresh.page.getByRole('heading', { name: /^Chats/ }).waitFor();

  const written = await writing.evaluate(async ({ written, stop }) => {
    stop();
    // The last message may still be on its way when the timer stops, so wait until its outcome is
    // known.
    while (!written.at(-1)!.outcome) await new Promise((next) => setTimeout(next, 10));
    return written;
  });
  // The last message was written after the move had finished, so this tab must no longer accept
  // it.
  expect(written.at(-1)?.outcome).toBe('refused');
  // Refused messages were never accepted, so they must not appear on the new device or at Ben's.
  const taken = written.filter(({ outcome }) => outcome !== 'refused').map(({ body }) => body);
  expect(taken.length).toBeGreaterThan(5);
  await eventually(async () =>
    expect((await bodiesOn(fresh, true)).toSorted()).toEqual([...taken, 'later'].toSorted()),
  );
  // Messages that the old device had not sent before the account moved show as failed on the new one. The user sends them again.
  await (await appIn(fresh.page)).evaluate(async ({ store, services }) => {
    const { did } = store.get().contacts[0]!;
    services.threads.openThread(did);
    // Resends one message after the other, and leaves alone those that have not failed.
    for (const message of store.get().conversations[did]!)
      if (message.status === 'failed') await services.messageSender.handleResend(message);
  });
  // Sorting ignores the order but keeps duplicates, so a message sent by both devices would show
  // up as an extra entry.
  await eventually(async () => expect((await bodiesOn(ben, false)).toSorted()).toEqual([...taken, 'later'].toSorted()));

  await openThread(tab.page, ben.name);
  await write(tab.page, 'typed too late');
  await tab.page.getByRole('log').getByText('This account has moved to another device. Go on there').waitFor();
  // A refused text stays in the message field, so the user does not lose it.
  expect(await tab.page.getByLabel('Message…').inputValue()).toBe('typed too late');
  await tab.page.getByRole('button', { name: 'Use it here again' }).click();
  // The tab may need a moment before it can send again, so the text is written until one arrives.
  // It may arrive several times, and the number 0 sets it apart from the counted texts, which
  // start at 1.
  await eventually(async () => {
    await write(tab.page, 'text 0');
    expect(await bodiesOn(ben, false)).toContain('text 0');
  });
  const all = await bodiesOn(ben, false);
  // Taking the account back must not send any of the earlier messages a second time.
  expect(all.filter((body) => body !== 'text 0').toSorted()).toEqual([...taken, 'later'].toSorted());
});
