/*
 * Runs gateway clients against a gateway started in the same process, and checks both what the
 * clients report and which frames the gateway recorded. The tests share that gateway and its
 * growing list of frames, so they create new people and look for their own envelopes or uploads in
 * it. Where timing matters, a test gives the client a clock that is moved by hand, while the
 * sockets still run in real time. Such tests therefore wait with `until` for the network to catch
 * up before they move the clock on. Tests that need a dead line, a full mailbox or a second
 * gateway set these up themselves.
 */
import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import { afterAll, afterEach, beforeAll, describe, expect, test } from 'vitest';
import { type Gateway, startGateway } from '../../server/gateway';
import { fromBase64, sha256Hex, toBase64, utf8 } from '../foundation/bytes';
import type { Did } from '../foundation/records';
import { translate } from '../foundation/translate';
import { createGatewayBlobPipeline } from './GatewayBlobPipeline';
import type { GatewayClient } from './GatewayClient';
import { createManualClock } from './testing/manualClock';
import { createPerson, type Person } from './testing/person';
import { keepQuiet } from './testing/quiet';
import { createBreakableConnection, createOutbox, nodePorts, openTabs, until } from './testing/tabs';
import type { InboundDelivery } from './wire';

keepQuiet();

let gateway: Gateway;
let url: string;
const tabs = openTabs();

beforeAll(async () => {
  // The recorded frames are what `framesOf` and many checks below read, so the tests depend on
  // `recordFrames`.
  gateway = await startGateway({ recordFrames: true, strangersPerAddress: 1_000 });
  url = `ws://127.0.0.1:${gateway.port}/ws`;
});
afterAll(() => gateway.stop());
afterEach(() => {
  tabs.closeAll();
  // Scripted answers that a test did not use up would otherwise be given to the uploads of the
  // next test. `refuseConnections` is not reset here, so a test that sets it also turns it off.
  gateway.switches.blobAnswers = [];
});

/**
 * The ids depend only on the index, so a shorter list is the beginning of a longer one:
 * `strangers(3)` repeats the first three of `strangers(120)`. The tests use this to produce
 * duplicates and to name slices of a list.
 */
const strangers = (count: number): Did[] =>
  Array.from({ length: count }, (_, i) => `did:quor:${i.toString(16).padStart(32, '0')}`);

/** The frames that the gateway received from this person, without logins and heartbeats. */
const framesOf = ({ did }: Person) =>
  gateway.frames.filter((frame) => frame.did === did && frame.action !== 'Auth' && frame.action !== 'Heartbeat');

/** Collects the texts that a person receives, and confirms each delivery. */
function reader(client: GatewayClient) {
  const texts: unknown[] = [];
  client.onIncomingMessage(({ envelope, delivery_id }: InboundDelivery) => {
    texts.push((envelope as { text?: unknown }).text);
    // Without the confirmation, the gateway would send the delivery again after the next login,
    // and the text would be listed twice.
    client.confirmSaved([delivery_id!]);
  });
  return texts;
}

describe('sending envelopes', () => {
  test('envelopes that the app sends before the login reach the gateway right after the login', async () => {
    const alice = createPerson();
    const client = tabs.open(alice, url);
    const counts: number[] = [];
    client.onPendingQueueChange((count) => counts.push(count));
    const envelope = alice.write(createPerson().did, 'hello');
    const fanout = { type: 'GROUP_FANOUT' as const, sender_did: alice.did, notify: false };
    const bundle = (n: number) => ({ identity_key: alice.identity_key, n });

    // Only the second bundle is expected at the gateway, because a newer bundle replaces one that
    // still waits for the login.
    client.publishBundle(bundle(1));
    client.publishBundle(bundle(2));
    expect(client.sendEnvelope(envelope)).toBe(false);
    expect(client.sendFanout(strangers(75), fanout)).toBe(false);
    // Blank recipients are dropped, so nothing is left that has to wait for the login. That is why
    // the result is true here, and why this call does not show up in the pending count.
    expect(client.sendFanout([' ', ''], fanout)).toBe(true);
    // The two are the envelope and the fanout to 75 people, which counts once. The waiting bundle
    // is not counted.
    expect(client.getPendingCount()).toBe(2);

    client.connect();
    expect(await client.waitForAuth()).toBe(true);
    expect(client.getPendingCount()).toBe(0);
    // The callback reports each queued envelope, and then the emptied queue in one step, without a
    // 1 in between.
    expect(counts).toEqual([1, 2, 0]);
    // The last three recipients repeat the first three. Without them 120 remain, which go out in
    // frames of 50, 50 and 20.
    expect(client.sendFanout([...strangers(120), ...strangers(3)], fanout)).toBe(true);
    // Envelopes are sent in the order of the calls, so once the gateway has accepted this one, it
    // has also recorded all frames before it.
    expect(await client.sendEnvelopeAndWait(alice.write(alice.did, 'last'))).toBeTruthy();

    const seen = framesOf(alice).map(({ action, data }) => [action, data.notify, data.bundle ?? data.recipients]);
    expect(seen).toEqual([
      ['PublishBundle', undefined, bundle(2)],
      ['Relay', true, undefined],
      ['RelayFanout', false, strangers(75)],
      ['RelayFanout', false, strangers(50)],
      ['RelayFanout', false, strangers(100).slice(50)],
      ['RelayFanout', false, strangers(120).slice(100)],
      ['Relay', true, undefined],
    ]);
    // Index 1 is the first `Relay` frame, after the bundle. The client adds `notify: true` to the
    // envelope.
    expect(framesOf(alice)[1]!.data.envelope).toEqual({ ...envelope, notify: true });
  });

  test('before the login, the client refuses an envelope that the app has stored, because the app sends stored envelopes again later', async () => {
    const alice = createPerson();
    const client = tabs.open(alice, url);
    // This call marks its request as `recorded`. Such an envelope must not wait in memory as well,
    // so the answer is false at once and the pending count stays 0.
    expect(await client.sendEnvelopeAndWait(alice.write(alice.did, 'early'))).toBe(false);
    expect(client.submitGroupCommit('did:quor:group:0123456789abcdef', 1, '7b7d')).toBe(false);
    expect(client.getPendingCount()).toBe(0);
  });
});

describe('confirmations that the gateway has received an envelope', () => {
  test('if the connection fails after 20 of 50 messages, each arrives once, and none counts as sent before the gateway has it', async () => {
    const [alice, bob] = [createPerson(), createPerson()];
    // Bob connects to the gateway directly, so cutting the line affects only Alice's connection.
    const texts = reader(connected(tabs.open(bob, url)));
    const line = await createBreakableConnection(gateway.port);
    const clock = createManualClock();
    const client = tabs.open(alice, `ws://127.0.0.1:${line.port}/ws`, { ...clock, randomBelow: () => 0 });
    const early: string[] = [];
    const arrived = (id: string) =>
      gateway.frames.some(({ data }) => (data.envelope as { id?: string } | undefined)?.id === id);

    // Notes the id of an envelope that the outbox reports while the gateway has no frame with it.
    // The list must still be empty at the end.
    const outbox = createOutbox(client, (envelope) => arrived(envelope.id) || early.push(envelope.id));
    connected(client);
    await client.waitForAuth();

    for (let i = 0; i < 50; i++) {
      if (i === 20) {
        // At least 10 of the first 20 messages are confirmed at this point. Up to 10 may still be
        // on their way when the line is cut, which is the case in which messages could get lost or
        // be sent twice.
        await until(() => outbox.size() <= 10, 'the first receipts');
        line.cut();
      }
      outbox.send(alice.write(bob.did, `message ${i}`));
      // The 30 messages after the cut move the clock by 30 × 660 ms, or 19.8 seconds, in which the
      // client has to notice that the connection is dead.
      if (i >= 20) await clock.advance(660);
    }
    expect(client.isReady()).toBe(false);
    // Messages 20 to 49 were written after the cut, so none of these 30 can have been confirmed.
    expect(outbox.size()).toBeGreaterThanOrEqual(30);

    line.mend();
    for (let i = 0; outbox.size(); i++) {
      // Ends the test with a failure after 200 rounds, or 40 seconds on the test's clock, instead
      // of looping forever if a message is never confirmed.
      expect(i).toBeLessThan(200);
      await clock.advance(200);
      // The manual clock does not move the network along. This short real pause lets the sockets
      // work between two steps of the clock.
      await new Promise((resolve) => setTimeout(resolve, 5));
    }
    await until(() => texts.length >= 50, 'all messages');
    // Both lists are sorted because this test is about lost and repeated messages, not about their
    // order. A repeated text makes the list differ just as a lost one does.
    expect([...texts].sort()).toEqual(Array.from({ length: 50 }, (_, i) => `message ${i}`).sort());
    expect(early).toEqual([]);
    line.close();
  });

  test('an envelope that the app takes back while the connection is dead is not sent after the reconnect, whichever tab it came from', async () => {
    const [alice, bob] = [createPerson(), createPerson()];
    const line = await createBreakableConnection(gateway.port);
    const origin = `ws://127.0.0.1:${line.port}/ws`;
    const leader = connected(tabs.open(alice, origin, { role: 'leader' }));
    const follower = connected(tabs.open(alice, origin, { role: 'follower' }));
    await leader.waitForAuth();
    line.cut();
    // Envelopes 0 and 1 come from the leading tab, 2 and 3 from the other one. The answers are
    // collected without waiting, because they cannot arrive before the line is mended.
    const written = [leader, leader, follower, follower].map((tab, i) => {
      const envelope = alice.write(bob.did, `wanted or not ${i}`);
      return { tab, envelope, answer: tab.sendEnvelopeAndWait(envelope) };
    });
    // Wait until the leading tab has the envelopes of the other tab.
    await new Promise((resolve) => setTimeout(resolve, 200));
    for (const { tab, envelope } of [written[0]!, written[2]!]) tab.withdraw([envelope.id]);
    // The withdrawal of envelope 2 has to travel from the follower to the leader. If the leader
    // reconnected first, it could send the envelope again.
    await new Promise((resolve) => setTimeout(resolve, 200));
    line.mend();
    // Only the leader can do this: `forceReconnect` does nothing in a follower.
    leader.forceReconnect();
    const answers = await Promise.all(written.map(({ answer }) => answer));
    expect(answers.map(Boolean)).toEqual([false, true, false, true]);
    const texts = gateway.frames.map(({ data }) => (data.envelope as { text?: string } | undefined)?.text);
    expect(written.map(({ envelope }) => texts.includes((envelope as { text?: string }).text))).toEqual([
      ...[false, true, false, true],
    ]);
    line.close();
  });

  test('an envelope that the gateway refuses because the mailbox is full does not count as sent', async () => {
    // A gateway of its own keeps the small mailbox limit away from the other tests.
    const full = await startGateway({ mailboxCount: 1 });
    const [alice, bob] = [createPerson(), createPerson()];
    const client = connected(tabs.open(alice, `ws://127.0.0.1:${full.port}/ws`));
    await client.waitForAuth();
    // All three are sent before the first answer is there. They keep the order of the calls, so
    // 'one' takes the only place, and the other two are refused.
    const answers = ['one', 'two', 'three'].map((text) => client.sendEnvelopeAndWait(alice.write(bob.did, text)));
    expect(await Promise.all(answers)).toEqual([expect.any(Number), false, false]);
    client.dispose();
    await full.stop();
  });

  test('the gateway sends a delivery again after each login until the app confirms that it is stored', async () => {
    const [alice, bob] = [createPerson(), createPerson()];
    const writer = connected(tabs.open(alice, url));
    await writer.waitForAuth();
    await Promise.all(['one', 'two', 'three'].map((text) => writer.sendEnvelopeAndWait(alice.write(bob.did, text))));

    const client = tabs.open(bob, url);
    const seen: [unknown, string][] = [];
    client.onIncomingMessage(({ envelope, delivery_id }) => {
      seen.push([(envelope as { text?: unknown }).text, delivery_id!]);
    });
    connected(client);
    await until(() => seen.length === 3, 'the waiting mail');
    // `splice(0)` keeps the first round of deliveries and empties `seen`, so that afterwards it
    // holds only what arrives after the reconnect.
    const first = seen.splice(0);
    expect(first.map(([text]) => text)).toEqual(['one', 'two', 'three']);

    client.confirmSaved([first[0]![1], first[2]![1]]);
    // Waits until the gateway has the frame with both confirmed ids. A reconnect before that could
    // lose the confirmation, and 'one' and 'three' would come again.
    await until(
      () => gateway.frames.some(({ data }) => (data.saved as string[] | undefined)?.length === 2),
      'the names',
    );
    client.forceReconnect();
    await until(() => seen.length > 0, 'the rest');
    // A message from Bob to himself marks the end of the mail that is sent again.
    await client.sendEnvelopeAndWait(bob.write(bob.did, 'end'));
    await until(() => seen.some(([text]) => text === 'end'), 'the end');
    // The whole entry is compared, so 'two' must come back with the same delivery id as before.
    // Together with 'end' that makes two entries, which rules out 'one' and 'three'.
    expect(seen[0]).toEqual(first[1]);
    expect(seen).toHaveLength(2);
  });
});

describe('connecting and logging in', () => {
  test('the login token is stored before the app is told about the login', async () => {
    const alice = createPerson();
    const log: unknown[] = [];
    const client = tabs.open(alice, url, {
      // The token is different each time, so the log only keeps whether there is one of plausible
      // length. All three callbacks write to the same log, which makes their order testable.
      saveToken: (did, token, gatewayUrl) => log.push([did, token.length > 20, gatewayUrl]),
      syncCredentials: ({ token, ...rest }) => log.push({ ...rest, token: token.length > 20 }),
    });
    client.onAuthOk(() => log.push('ready'));
    connected(client);
    await client.waitForAuth();
    expect(log).toEqual([
      [alice.did, true, url],
      { gatewayUrl: url, clientPublicKey: alice.did, token: true },
      'ready',
    ]);
  });

  test('if a login takes too long, the client opens a new connection', async () => {
    const clock = createManualClock();
    const client = tabs.open(createPerson(), url, { ...clock, randomBelow: () => 0 });
    const alice = createPerson();
    let challenges = 0;
    let closed = 0;
    client.onDisconnected(() => closed++);
    // The first signature fails, so this login can never finish. Only the second challenge, on a
    // new connection, gets an answer.
    client.setAuthSigner((...challenge) =>
      ++challenges === 1 ? Promise.reject(new Error('locked')) : alice.sign(...challenge),
    );
    connected(client);
    await until(() => challenges === 1, 'the challenge');
    // Neither of these two calls may cut a running login short: one millisecond before the limit,
    // the connection is still open and no second challenge has come.
    client.resume({ hard: true });
    client.checkAndReconnect();
    await clock.advance(14_999);
    expect([client.isReady(), closed, challenges]).toEqual([false, 0, 1]);
    // The clock is now at 15,600 ms and is not moved again. This covers both the time limit for
    // the login and the wait before the client reconnects.
    await clock.advance(601);
    expect(closed).toBe(1);
    await until(() => client.isReady(), 'the login');
    expect(challenges).toBe(2);
  });

  test('the client answers a login challenge only on the connection on which the challenge arrived', async () => {
    const alice = createPerson();
    const client = tabs.open(alice, url);
    const waiting: (() => void)[] = [];
    // Holds back each signature until the test releases it, so that the first one is finished only
    // after its connection has been replaced.
    client.setAuthSigner(async (...challenge) => {
      await new Promise<void>((resolve) => waiting.push(resolve));
      return alice.sign(...challenge);
    });
    connected(client);
    await until(() => waiting.length === 1, 'the first challenge');
    client.forceReconnect();
    await until(() => waiting.length === 2, 'the second challenge');
    for (const sign of waiting) sign();
    expect(await client.waitForAuth(1_000)).toBe(true);
  });

  test('while the device is offline, failed connections do not count against a gateway', async () => {
    const clock = createManualClock();
    const online = { now: false };
    const dead = 'ws://127.0.0.1:1/ws';
    const client = tabs.open(createPerson(), dead, {
      ...clock,
      randomBelow: () => 0,
      isOnline: () => online.now,
      loadSiblings: () => [gateway.origin],
    });
    let closed = 0;
    client.onDisconnected(() => closed++);
    connected(client);
    // Each round moves the clock far enough for another attempt, and then waits in real time until
    // that attempt has failed.
    while (closed < 5) {
      const before = closed;
      await clock.advance(5_000);
      await until(() => closed > before, 'another failure');
    }
    // After five failures the client still uses the dead address and has counted none of them,
    // although it knows another gateway.
    expect([client.url, client.getGatewayPool().getCandidates()[0]!.consecutiveFails]).toEqual([dead, 0]);
    online.now = true;
    client.resume();
    await until(() => client.isReady(), 'the other gateway');
  });

  test('the client switches to another gateway on the third attempt to reconnect, and https requests go there, too', async () => {
    const other = await startGateway();
    const clock = createManualClock();
    const current: string[] = [];
    const setCurrent = (origin: string) => void current.push(origin);
    const client = tabs.open(createPerson(), url, {
      ...clock,
      randomBelow: () => 0,
      setCurrent,
      loadSiblings: () => [other.origin],
      // The client asks this gateway for others that serve the same people. The gateways of this test do not know each other, so the
      // request fails.
      fetch: () => Promise.reject(new Error('no network')),
    });
    connected(client);
    await until(() => client.isReady(), 'the login');
    // This must be set before the cut, or the client could simply log in to the same gateway
    // again.
    gateway.switches.refuseConnections = true;
    let closed = 0;
    client.onDisconnected(() => closed++);
    gateway.cut();
    // Each round waits for a connection to end, checks that the client still keeps its gateway,
    // and then lets the wait before the next attempt pass: 600 ms after the cut, 1,000 ms after
    // the refused attempt.
    for (const delayMs of [600, 1_000]) {
      const before = closed;
      await until(() => closed > before, 'the end');
      expect(client.url).toBe(url);
      await clock.advance(delayMs);
    }
    await until(() => client.isReady(), 'the other gateway');
    expect(client.url).toBe(`ws://127.0.0.1:${other.port}/ws`);
    // After the client has switched to another gateway, https requests go there, too.
    expect(current).toEqual([gateway.origin, other.origin]);
    gateway.switches.refuseConnections = false;
    client.dispose();
    await other.stop();
  });

  test('if a gateway does not respond within 5 seconds, the client tries another one', async () => {
    // Accepts connections but never answers, so the WebSocket neither opens nor fails by itself.
    // Port 0 lets the system choose a free port.
    const silent = createServer(() => {}).listen(0, '127.0.0.1');
    await once(silent, 'listening');
    const silentUrl = `ws://127.0.0.1:${(silent.address() as AddressInfo).port}/ws`;
    const clock = createManualClock();
    const attempts: string[] = [];
    const { openSocket } = nodePorts();
    const client = tabs.open(createPerson(), silentUrl, {
      ...clock,
      randomBelow: () => 0,
      openSocket(url) {
        attempts.push(url);
        return openSocket(url);
      },
      loadSiblings: () => [gateway.origin],
    });
    // The second gateway refuses at first, so the test also sees what the client does when the
    // replacement fails.
    gateway.switches.refuseConnections = true;
    let closed = 0;
    client.onDisconnected(() => closed++);
    connected(client);
    await clock.advance(4_999);
    expect(attempts).toEqual([silentUrl]);
    // This millisecond completes the 5 seconds. The attempt at the other gateway follows without
    // another move of the clock.
    await clock.advance(1);
    // One end is the silent connection that the client gave up, the other is the refusal.
    await until(() => closed === 2, 'the refusal');
    expect(attempts).toEqual([silentUrl, url]);
    gateway.switches.refuseConnections = false;
    await clock.advance(1_000);
    await until(() => client.isReady(), 'the login');
    expect(attempts).toEqual([silentUrl, url, url]);
    silent.close();
  });

  test('a client that was disposed of never connects again', async () => {
    const client = connected(tabs.open(createPerson(), url, { role: 'leader' }));
    await client.waitForAuth();
    // This envelope is still unanswered when the client is disposed of. Its promise must resolve
    // with false, or the caller would wait forever.
    const delivered = client.sendEnvelopeAndWait(createPerson().write('', ''));
    client.dispose();
    expect(await delivered).toBe(false);
    client.resume();
    client.checkAndReconnect();
    client.promoteToLeader();
    // `setRole` ignores a client that was disposed of, so it stays a leader here. As a follower it
    // would hand envelopes to another tab, and `sendEnvelope` would return true.
    client.demoteToFollower();
    client.connect();
    expect([client.isReady(), client.sendEnvelope(createPerson().write('', ''))]).toEqual([false, false]);
  });
});

describe('uploading files', () => {
  // The random part makes the content unique, so that counting frames with the same data finds
  // only the uploads meant here.
  const blobs = ['first', 'second', 'third'].map((text) => toBase64(utf8(`${text} ${Math.random()}`)));
  // The expected id of an upload is the SHA-256 hash of its decoded bytes in hex.
  const idOf = (dataB64: string) => sha256Hex(fromBase64(dataB64)!);

  test('a late answer to an upload that timed out is not mistaken for the answer to the next upload', async () => {
    const clock = createManualClock();
    const client = connected(tabs.open(createPerson(), url, clock));
    await client.waitForAuth();
    const copies = () => gateway.frames.filter(({ data }) => data.data_b64 === blobs[0]).length;
    const sentAgain = until(() => copies() === 2, 'the second copy');
    // The answer to the first copy is held back until the second copy is sent, and it then
    // completes the first upload. The answer to the second copy comes about 40 ms later, while the
    // second file waits 80 ms for its own. Only the different hash keeps the second file from
    // getting the id of the first.
    gateway.switches.blobAnswers.push({ after: sentAgain }, { delayMs: 40 }, { delayMs: 80 });
    const ids = Promise.all(blobs.map((blob) => client.putBlob(blob)));
    await until(() => copies() === 1, 'the first copy');
    // Before the test's clock moves on, wait for the answer to the heartbeat. Otherwise the connection would count as dead.
    let pongs = 0;
    client.onRttUpdate(() => pongs++);
    // Five steps of 5,000 ms add up to the 25 seconds after which an unanswered upload is sent
    // again.
    for (let heartbeats = 1; heartbeats <= 5; heartbeats++) {
      await clock.advance(5_000);
      await until(() => pongs >= heartbeats, 'a sign of life');
    }
    expect(await ids).toEqual(blobs.map(idOf));
    expect(copies()).toBe(2);
  });

  test.each([
    ['is refused', { event: 'BLOB_REJECTED', reason: 'no room left' }, 1, 'no room left'],
    ['meets a rate limit on every attempt', { event: 'RATE_LIMITED' }, 4, translate('gatewayErr.uploadTimeout')],
  ] as const)('the user is told why an upload failed: the upload %s', async (_what, instead, copies, message) => {
    const clock = createManualClock();
    let rests = 0;
    // Counts the pauses of 1,200 ms that follow a rate limit. This tells the test that the client
    // has handled an answer and that the timer for the pause exists.
    const setTimer: typeof clock.setTimer = (run, delayMs) => {
      if (delayMs === 1_200) rests++;
      return clock.setTimer(run, delayMs);
    };
    const client = connected(tabs.open(createPerson(), url, { ...clock, setTimer }));
    await client.waitForAuth();
    for (let i = 0; i < copies; i++) gateway.switches.blobAnswers.push({ instead });
    const blob = toBase64(utf8(`${message} ${Math.random()}`));
    const outcome = client.putBlob(blob).catch((error: Error) => error.message);
    const sent = () => gateway.frames.filter(({ data }) => data.data_b64 === blob).length;
    // The first copy needs no pause, so there is one round fewer than copies: none after a
    // refusal, three for the rate limit. After the fourth copy the three retries are used up, and
    // the upload fails.
    for (let i = 1; i < copies; i++) {
      await until(() => rests === i, `the answer to copy ${i}`);
      await clock.advance(1_200);
    }
    expect([await outcome, sent()]).toEqual([message, copies]);
  });

  test('an upload without an answer is sent three times and fails after 75 seconds', async () => {
    const clock = createManualClock();
    const sent: number[] = [];
    // Uses the pipeline without a client or gateway. `isSending` is false, so each timeout counts
    // as a missing answer and not as a slow connection.
    const pipeline = createGatewayBlobPipeline({
      ...clock,
      isReady: () => true,
      isSending: () => false,
      send: () => void sent.push(clock.now()),
    });
    const start = clock.now();
    const outcome = pipeline.enqueue(blobs[0]!).catch((error: Error) => [error.message, clock.now() - start]);
    // The hash is computed before the first copy is sent, and the timeout starts only after that.
    // If the clock moved earlier, the measured times would be wrong.
    await until(() => sent.length === 1, 'the first copy');
    // One move is enough for all three timeouts, because a retry already has its hash: it is sent
    // at once and starts the next timer while the clock is still moving.
    await clock.advance(80_000);
    expect(await outcome).toEqual([translate('gatewayErr.uploadTimeout'), 75_000]);
    expect(sent.map((at) => at - start)).toEqual([0, 25_000, 50_000]);
  });

  test('an upload without a connection fails after four seconds', async () => {
    const clock = createManualClock();
    const outcome = tabs.open(createPerson(), url, clock).putBlob(blobs[0]!);
    // The expectation is attached before the clock moves, so that the rejection already has a
    // handler when it happens.
    const failed = expect(outcome).rejects.toThrow(translate('gatewayErr.offline'));
    await clock.advance(4_000);
    await failed;
  });
});

/**
 * Starts connecting and returns the same client, so that it can be wrapped around `tabs.open`. It
 * does not wait for the login.
 */
function connected<C extends GatewayClient>(client: C): C {
  client.connect();
  return client;
}
