import { expect, test } from 'vitest';
import { testEnvelope } from '../testing/testClient';
import type { MailboxItem } from './mailbox';
import { createRelay } from './relay';

test("if the gateway fails to store a message, it closes the sender's connection, so that the app sends the message again; after a second failure, it refuses the message", () => {
  const [ann, bob] = ['a', 'b'].map((digit) => `did:quor:${digit.repeat(32)}`) as [string, string];
  const createItem = (key: string): MailboxItem => ({ n: 1, key, acceptedAt: 0, expiresAt: 1, envelope: '' });
  const file = () => {
    throw new Error('database disk image is malformed');
  };
  const relay = createRelay({
    mailbox: { createItem, file },
    now: () => 0,
    report: () => {},
  } as never);
  // Each attempt gets a new connection object with the same DID, as after a reconnect. The relay
  // itself must therefore remember the first failure, because nothing on the connection carries it
  // over.
  const connect = () => {
    const seen: string[] = [];
    return { did: ann, seen, cut: () => seen.push('cut'), letGo() {} };
  };
  const envelope = testEnvelope(ann, bob);
  const attempts = [connect(), connect()].map((connection) => {
    relay.Relay(connection as never, { envelope });
    return [connection.seen, relay.takeNotes(connection as never).refused];
  });
  // The gateway has neither confirmed nor refused this message, so the app keeps it and will send it again.
  expect(attempts).toEqual([
    [['cut'], undefined],
    [[], [envelope.id]],
  ]);
});

test('a group message that is sent again counts towards its sender’s rate limit only for members who did not have it yet', async () => {
  const didOf = (i: number) => `did:quor:${String(i).padStart(32, '0')}`;
  const recipients = Array.from({ length: 201 }, (_, i) => didOf(i));
  // `file` replaces this function with the resolver of its promise. `RelayFanout` must call `file`
  // before it first waits, or `answer` would do nothing and `await done` would never finish.
  let answer: (filed: unknown) => void = () => {};
  const relay = createRelay({
    mailbox: { createItem: () => ({ acceptedAt: 0 }), file: () => new Promise((resolve) => (answer = resolve)) },
    now: () => 0,
  } as never);
  let spent = 0;
  let most = Infinity;
  const spend = (frames: number) => {
    const counted = Math.min(frames, most);
    spent += counted;
    return counted;
  };
  // The sender is number 201, one past the recipients 0 to 200, so the group message does not go
  // to its own sender.
  const connection = { did: didOf(201), spend, giveBack: (frames: number) => (spent -= frames) };
  const envelope = { type: 'GROUP_FANOUT', sender_did: connection.did };
  const done = relay.RelayFanout(connection as never, { envelope, recipients });
  expect(Math.round(spent)).toBe(20);
  const filed = { stored: true, dropped: 0, place: 'elsewhere' };
  // The first 100 of the 201 members already had the message. Their share of about 10 frames is
  // given back, which leaves about 10 of the 20 for the other 101.
  answer(recipients.map((did, i) => [did, i < 100 ? { takenAt: 1 } : filed]));
  await done;
  expect(Math.round(spent)).toBe(10);

  // A sender who has used up the rate limit pays only one frame for a group message, however many recipients it has. So when the message
  // turns out to be a duplicate, no more than this one frame is given back.
  most = 0;
  // With `most` at 0, `spend` adds nothing, so the total falls from 10 to 9 by exactly the one
  // frame that is given back.
  const again = relay.RelayFanout(connection as never, { envelope, recipients });
  answer(recipients.map((did) => [did, { takenAt: 1 }]));
  await again;
  expect(Math.round(spent)).toBe(9);
});

test('if a client never asks which of its envelopes were refused, the list of them counts as memory that the client uses', () => {
  const relay = createRelay({ now: () => 0 } as never);
  let held = 0;
  const connection = { did: 'did:quor:a', hold: (bytes: number) => (held += bytes), letGo: () => (held = 0) };
  const refuse = (count: number) => {
    // There is no mailbox in this relay, so these envelopes, which have only an id, must be
    // refused before anything is stored.
    for (let i = 0; i < count; i++) relay.Relay(connection as never, { envelope: { id: 'x'.repeat(400) } });
    return held;
  };
  expect(refuse(10)).toBe(0);
  // The 5,010 ids of 400 characters make 2,004,000 characters, just above the expected minimum.
  // The first ten, 4,000 characters, were too few to be counted.
  expect(refuse(5_000)).toBeGreaterThan(2_000_000);
  // `takeNotes` must run before `held` is read, because taking the list is what releases its
  // memory. Equal ids are not merged.
  expect([relay.takeNotes(connection as never).refused?.length, held]).toEqual([5_010, 0]);
});

test('a sender who writes to hundreds of full mailboxes is told only about some of them', () => {
  const recipients = Array.from({ length: 250 }, (_, i) => `did:quor:${String(i).padStart(32, '0')}`);
  const refused = { stored: false, dropped: 0, place: 'away' };
  const relay = createRelay({
    mailbox: {
      createItem: () => ({ acceptedAt: 0 }),
      file: (_letter: unknown, _sender: unknown, [to]: string[]) => [[to, refused]],
    },
    alerts: { isBehind: () => false },
    now: () => 0,
  } as never);
  const heard: unknown[] = [];
  const did = `did:quor:${'f'.repeat(32)}`;
  const connection = { did, spend: () => 0, giveBack() {}, hold() {}, send: (event: unknown) => heard.push(event) };
  // Nothing is awaited here: `file` returns its result directly, so the events must be sent before
  // `Relay` returns.
  for (const recipient of recipients) relay.Relay(connection as never, { envelope: testEnvelope(did, recipient) });
  expect(heard).toHaveLength(100);
});

test('the gateway logs an IP address that floods full mailboxes, but not one that writes to them now and then', () => {
  const recipient = `did:quor:${'0'.repeat(32)}`;
  const filed = { stored: false, dropped: 0, isFull: true, place: 'here', n: 0 };
  const said = new Set<string>();
  const relay = createRelay({
    mailbox: { createItem: () => ({ acceptedAt: 0 }), file: () => [[recipient, filed]] },
    alerts: { isBehind: () => false },
    sources: { addressOf: (did: string) => (did.endsWith('f') ? '203.0.113.9' : '198.51.100.1') },
    noteRefusal: (source: string) => said.add(source),
    now: () => 0,
  } as never);
  for (const [digit, count] of [
    ['e', 5],
    ['f', 200],
  ] as const)
    for (let i = 0; i < count; i++) {
      const did = `did:quor:${digit.repeat(32)}`;
      relay.Relay({ did, giveBack() {}, send() {} } as never, { envelope: testEnvelope(did, recipient) });
    }
  // The set keeps the order of first reports, so the full mailbox must be noted before the
  // address. The sender with 5 envelopes stays below the limit, the one with 200 exceeds it.
  expect([...said]).toEqual([recipient, '203.0.113.9']);
});
