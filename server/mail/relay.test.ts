import { expect, test } from 'vitest';
import { testEnvelope } from '../testing/testClient';
import type { Letter } from './mailbox';
import { createRelay } from './relay';

test('a message that cannot be filed is sent again, and refused when it fails again', () => {
  const [ann, bob] = ['a', 'b'].map((digit) => `did:quor:${digit.repeat(32)}`) as [string, string];
  const letter = (key: string): Letter => ({ n: 1, key, acceptedAt: 0, expiresAt: 1, envelope: '' });
  const file = () => {
    throw new Error('database disk image is malformed');
  };
  const relay = createRelay({
    mailbox: { letter, file },
    now: () => 0,
    report: () => {},
  } as never);
  const connect = () => {
    const seen: string[] = [];
    return { did: ann, seen, cut: () => seen.push('cut') };
  };
  const envelope = testEnvelope(ann, bob);
  const attempts = [connect(), connect()].map((connection) => {
    relay.Relay(connection as never, { envelope });
    return [connection.seen, relay.takeNotes(connection as never).refused];
  });
  // Without a receipt the app keeps it.
  expect(attempts).toEqual([
    [['cut'], undefined],
    [[], [envelope.id]],
  ]);
});
