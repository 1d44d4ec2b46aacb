import { expect, test } from 'vitest';
import { runGateway } from './testing/runGateway';
import { connectTestClient } from './testing/testClient';

const TEST_DEVICE_PAIRING_ID = 'a1'.repeat(32);

test('a signal for pairing reaches at most three other devices that have lately used the same pairing id, and nobody else', async () => {
  const gateway = await runGateway();
  const [old, late, second, third, fourth, stranger] = await Promise.all(
    Array.from({ length: 6 }, () => connectTestClient(gateway.origin)),
  );
  type Client = typeof old;
  const say = async (one: Client, data: string, id = TEST_DEVICE_PAIRING_ID) => {
    one!.send({ action: 'Meet', data: { id, data } });
    await one!.receipt();
  };
  const heardBy = async (one: Client) => {
    await one!.receipt();
    return one!.events.flatMap((event) => (event.event === 'MEET' ? [event.data] : []));
  };

  await say(old, 'nobody is there yet');
  await say(stranger, 'elsewhere', 'b2'.repeat(32));
  gateway.advance(9 * 60_000);
  await say(second, 'ready');
  expect([await heardBy(old), await heardBy(second), await heardBy(stranger)]).toEqual([['ready'], [], []]);

  // The device `old` sent its only signal eleven minutes ago, so it no longer receives the signals of the other devices with this
  // pairing id.
  gateway.advance(2 * 60_000);
  await say(second, 'still here');
  expect(await heardBy(old)).toEqual(['ready']);

  for (const one of [third, fourth, late, old]) await say(one, 'in');
  // Only four devices can use the same pairing id. The fifth one takes the place of the device that has been silent for longest.
  expect(await heardBy(second)).toEqual(['in', 'in', 'in']);
  await say(second, 'x'.repeat(16_384));
  await say(second, 'x'.repeat(16_385));
  await say(second, 'no id', 'A1');
  expect((await heardBy(old)).map((data) => data.length)).toEqual([5, 16_384]);
  expect((await heardBy(third)).length).toBe(3);

  await fourth!.close();
  await say(old, 'after one has left');
  expect((await heardBy(late)).at(-1)).toBe('after one has left');
});
