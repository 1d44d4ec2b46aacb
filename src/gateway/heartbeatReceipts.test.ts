/*
 * Plays the gateway by hand against a manual clock. Written envelopes and stored deliveries ask
 * for heartbeats, `beats` records each one that is sent, and a test answers one by its index,
 * repeating its stamp. What an answer settles depends on that stamp alone, so a late answer can be
 * tried too.
 */
import { expect, test } from 'vitest';
import { createHeartbeatReceipts } from './heartbeatReceipts';
import { createManualClock } from './testing/manualClock';
import { createPerson } from './testing/person';

function setUp() {
  const clock = createManualClock();
  const beats: { at: number; client_timestamp: number; saved: string[] }[] = [];
  const start = clock.now();
  const receipts = createHeartbeatReceipts(clock, () => {
    beats.push({ at: clock.now() - start, ...receipts.nextHeartbeat() });
  });
  const arrived: string[] = [];
  const write = (name: string) =>
    receipts.wrote({
      request: { kind: 'relay', envelope: createPerson().write('', name) },
      // Ignores the result, so `arrived` shows which requests were answered, not whether they were
      // accepted.
      onResult: () => void arrived.push(name),
    });
  const answer = (beat: number) =>
    receipts.pong({ clientTimestamp: beats[beat]!.client_timestamp, refused: [], taken: new Map() });
  return { clock, beats, receipts, arrived, write, answer };
}

test('the answer to a heartbeat confirms everything that was sent before it, and nothing later', async () => {
  const { clock, beats, receipts, arrived, write, answer } = setUp();
  write('a');
  write('b');
  await clock.advance(0);
  // `c` is written after heartbeat 0 and keeps its stamp as `after`, which is not smaller than the
  // answered stamp.
  write('c');
  answer(0);
  expect(arrived).toEqual(['a', 'b']);
  await clock.advance(99);
  expect(beats).toHaveLength(1);
  await clock.advance(1);
  expect(beats.map(({ at }) => at)).toEqual([0, 100]);
  answer(1);
  expect(arrived).toEqual(['a', 'b', 'c']);
  expect(receipts.takeUnconfirmed()).toEqual([]);
});

test('each stored delivery is reported to the gateway once, and again after a reconnect if the gateway did not answer', async () => {
  const { clock, beats, receipts, answer } = setUp();
  receipts.confirmSaved(['x', 'y']);
  await clock.advance(100);
  receipts.confirmSaved(['z']);
  await clock.advance(100);
  // Forgets `x` and `y`, but `z` has a later stamp and stays.
  answer(0);
  receipts.socketLost();
  receipts.confirmSaved([]);
  expect(receipts.nextHeartbeat().saved).toEqual(['z']);
  expect(beats.map(({ saved }) => saved)).toEqual([['x', 'y'], ['z']]);
});
