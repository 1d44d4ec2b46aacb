import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { stat } from 'node:fs/promises';
import { promisify } from 'node:util';
import { expect, onTestFinished, test } from 'vitest';
import { createPublicLookup } from './publicLookup';

/** Starts a name server that knows the IPv4 addresses of some names. When it is asked for another name, it does not answer. */
async function startNameServer(addresses: Record<string, string>) {
  const socket = createSocket('udp4');
  onTestFinished(() => void socket.close());
  socket.on('message', (question, { port, address }) => {
    const name = question.subarray(13, question.indexOf(0, 12)).toString();
    const known = addresses[name];
    if (!known) return;
    const end = question.indexOf(0, 12) + 5;
    const isV4 = question[end - 3] === 1;
    const head = Buffer.concat([question.subarray(0, 2), Buffer.from([0x81, 0x80, 0, 1, 0, Number(isV4), 0, 0, 0, 0])]);
    const answer = Buffer.from([0xc0, 12, 0, 1, 0, 1, 0, 0, 0, 60, 0, 4, ...known.split('.').map(Number)]);
    socket.send(Buffer.concat([head, question.subarray(12, end), ...(isV4 ? [answer] : [])]), port, address);
  });
  socket.bind(0, '127.0.0.1');
  await once(socket, 'listening');
  return `127.0.0.1:${socket.address().port}`;
}

test('a name server that does not answer delays no other lookups, and local addresses are refused', async () => {
  const server = await startNameServer({ push: '198.51.100.7', inside: '10.0.0.1' });
  const lookup = createPublicLookup([server]);
  const find = (host: string) =>
    promisify((done: (error: Error | null, address?: unknown) => void) =>
      lookup(host, { all: true }, (error, address) => done(error, address)),
    )();
  let isWaiting = true;
  const silent = Array.from({ length: 30 }, () => expect(find('silent')).rejects.toThrow(/TIMEOUT|CANCELLED/));
  const all = Promise.all(silent).finally(() => {
    isWaiting = false;
  });
  expect(await find('push')).toEqual([{ address: '198.51.100.7', family: 4 }]);
  await expect(find('inside')).rejects.toThrow('not a public address');
  await stat('.');
  expect(isWaiting).toBe(true);
  await all;
});
