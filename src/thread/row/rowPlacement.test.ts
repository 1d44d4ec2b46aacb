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
 * Draws each message as one character. A cluster is a series of messages that one person sent shortly after each other: "(" is its first
 * message, "-" one in the middle, and ")" its last. "." is a message without a cluster, and a "d" before a message means that it begins a
 * new day.
 */
const marks = (messages: ChatMessage[]) =>
  messages
    .map((_, index) => {
      const { startsDay, follows, leads } = rowPlacement(messages, index);
      return (startsDay ? 'd' : '') + (follows ? (leads ? '-' : ')') : leads ? '(' : '.');
    })
    .join('');

const threads: [what: string, messages: ChatMessage[], drawn: string][] = [
  [
    'messages of one person that are two minutes apart form a cluster',
    [at(NOON), at(NOON + 120_000), at(NOON + 240_000)],
    'd(-)',
  ],
  ['messages that are more than two minutes apart form no cluster', [at(NOON), at(NOON + 120_001)], 'd..'],
  ['a new day begins at midnight, and ends the cluster', [at(MIDNIGHT - 30_000), at(MIDNIGHT + 30_000)], 'd.d.'],
  ['messages of two people form no cluster', [at(NOON), at(NOON + 1, { senderDid: 'did:quor:c' })], 'd..'],
  [
    'messages form a cluster even if their sender’s DID is written in different ways',
    [at(NOON), at(NOON + 1, { senderDid: ' DID:quor:B ' })],
    'd()',
  ],
  ['messages without a sender form no cluster', [at(NOON, { senderDid: '' }), at(NOON + 1, { senderDid: '' })], 'd..'],
  ['a notice ends a cluster', [at(NOON), at(NOON + 1, { isSystem: true }), at(NOON + 2)], 'd...'],
  ['an unsent message ends a cluster', [at(NOON), at(NOON + 1, { recalled: true }), at(NOON + 2)], 'd...'],
  [
    'the notice that a red packet was claimed ends a cluster',
    [at(NOON), at(NOON + 1, { text: claim }), at(NOON + 2)],
    'd...',
  ],
  [
    'a text that only quotes a claimed red packet does not end a cluster',
    [at(NOON), at(NOON + 1, { text: `look: ${claim}` })],
    'd()',
  ],
];

test.each(threads)(
  'messages that one person sent shortly after each other form a cluster: %s',
  (_what, messages, drawn) => {
    expect(marks(messages)).toBe(drawn);
  },
);

test('only messages that have just arrived count as new, and not older messages that were loaded again', () => {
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
