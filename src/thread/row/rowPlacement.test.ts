import { expect, test } from 'vitest';
import type { ChatMessage } from '../../foundation/records';
import { arrivals } from '../list/arrivals';
import { rowPlacement } from './rowPlacement';

const NOON = new Date(2026, 0, 5, 12).getTime();
const MIDNIGHT = new Date(2026, 0, 6).getTime();
const at = (id: number, more: Partial<ChatMessage> = {}): ChatMessage => ({
  id,
  sender: '',
  senderDid: 'did:quor:b',
  text: 'hi',
  time: '',
  isSelf: false,
  ...more,
});
const claim = '{"type":"red_packet_claim_v1","packetId":"p","claimerDid":"did:quor:b","amount":1}';

/**
 * Draws each message as a sign: "(" begins a cluster, "-" continues it, ")" ends it, "." stands alone. A "d" before it begins a new day.
 */
const marks = (messages: ChatMessage[]) =>
  messages
    .map((_, index) => {
      const { startsDay, follows, leads } = rowPlacement(messages, index);
      return (startsDay ? 'd' : '') + (follows ? (leads ? '-' : ')') : leads ? '(' : '.');
    })
    .join('');

const threads: [what: string, messages: ChatMessage[], drawn: string][] = [
  ['two minutes apart', [at(NOON), at(NOON + 120_000), at(NOON + 240_000)], 'd(-)'],
  ['a moment more', [at(NOON), at(NOON + 120_001)], 'd..'],
  ['across midnight', [at(MIDNIGHT - 30_000), at(MIDNIGHT + 30_000)], 'd.d.'],
  ['two people', [at(NOON), at(NOON + 1, { senderDid: 'did:quor:c' })], 'd..'],
  ['one person in two spellings', [at(NOON), at(NOON + 1, { senderDid: ' DID:quor:B ' })], 'd()'],
  ['nobody', [at(NOON, { senderDid: '' }), at(NOON + 1, { senderDid: '' })], 'd..'],
  ['a notice between', [at(NOON), at(NOON + 1, { isSystem: true }), at(NOON + 2)], 'd...'],
  ['an unsent message between', [at(NOON), at(NOON + 1, { recalled: true }), at(NOON + 2)], 'd...'],
  ['an opened red packet between', [at(NOON), at(NOON + 1, { text: claim }), at(NOON + 2)], 'd...'],
  ['words about an opened red packet', [at(NOON), at(NOON + 1, { text: `look: ${claim}` })], 'd()'],
];

test.each(threads)('days and clusters of messages: %s', (_what, messages, drawn) => {
  expect(marks(messages)).toBe(drawn);
});

test('only messages that arrived since the last look count as new, not older ones that were loaded again', () => {
  const ids = (before: number[], now: number[]) =>
    arrivals(
      before.map((id) => at(id)),
      now.map((id) => at(id)),
    ).map(({ id }) => id);
  expect(ids([5, 6, 9], [5, 6, 9, 10, 11])).toEqual([10, 11]);
  expect(ids([5, 6, 9], [6, 8, 9, 10])).toEqual([8, 10]);
  expect(ids([5, 6, 9], [5, 6])).toEqual([]);
  expect(ids([5, 6, 9], [1, 2, 5, 6, 9])).toEqual([]);
  expect(ids([], [1])).toEqual([1]);
});
