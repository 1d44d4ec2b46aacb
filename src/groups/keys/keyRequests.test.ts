/*
 * Drives the request limiter with a fake clock and a stubbed outbox that records only the
 * recipient of each request, so both the timing and the count can be checked.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { GroupCiphertext } from '../../crypto/actions';
import { messagingStore } from '../../messaging/testing/fixtures';
import type { GroupDeps } from '../groupServices';
import { createKeyRequests } from './keyRequests';
import type { GroupRetryEntry } from './lateMessageStore';
import type { PayloadOutbox } from './payloadOutbox';

const TEST_GROUP_ID = 'did:quor:group:0011223344556677';
const BEA = `did:quor:${'b'.repeat(32)}`;

afterEach(() => void vi.useRealTimers());

test('a member who keeps writing without sending their key is asked for it once a minute', () => {
  vi.useFakeTimers();
  const asked: unknown[] = [];
  const services = { otherDevice: { mayActForAccount: () => true }, groupLogs: { seqOf: () => 1 } };
  const payloads = { tell: async (did: string) => void asked.push(did) };
  const { ask } = createKeyRequests(
    { store: messagingStore(), services } as unknown as GroupDeps,
    payloads as unknown as PayloadOutbox,
  );
  let count = 0;
  function writes() {
    // Each message needs a fresh id, because a message that has already led to a request is
    // skipped before the interval is checked.
    const sk = { id: `text ${count++}`, chain_id: 'a key' } as unknown as GroupCiphertext;
    ask(TEST_GROUP_ID, { senderDid: BEA, sk } as GroupRetryEntry);
    // Advancing the clock also fires the zero-delay timer that sends the request.
    vi.advanceTimersByTime(10_000);
  }
  for (let i = 0; i < 6; i++) writes();
  expect(asked).toEqual([BEA]);
  // The seventh message comes at exactly 60,000 ms, which no longer counts as within the interval.
  writes();
  expect(asked).toEqual([BEA, BEA]);
});
