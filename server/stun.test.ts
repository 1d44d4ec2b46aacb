/*
 * Checks the STUN answers first by calling `answerBinding` with fixed bytes, then through real UDP
 * sockets of a running gateway. Both ways send the same `question`, so the bytes proven in the
 * first test serve as the expected answer in the last one.
 */
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { expect, onTestFinished, test } from 'vitest';
import { answerBinding } from './stun';
import { freePort } from './testing/postgres';
import { runGateway } from './testing/runGateway';

const STUN_REQUEST_ID = '0102030405060708090a0b0c';
/**
 * A bare header of 20 bytes: type 0001, length 0000, the cookie and the id of 12 bytes.
 */
const question = Buffer.from(`000100002112a442${STUN_REQUEST_ID}`, 'hex');

// For example, port 32853 is 0x8055, and XORed with 0x2112, the upper half of the cookie, it gives
// a147.
test.each([
  // The last two columns are the expected answer. In it, the address is XORed with the STUN cookie, and an IPv6 address also with the id of
  // the request.
  ['192.0.2.1', 32853, '00200008', `0001a147${'e112a643'}`],
  ['2001:db8::7', 32853, '00200014', `0002a147${'0113a9fa'}${'010203040506070809' + '0a0b0b'}`],
])('a device with the public address %s is told this address', (address, port, attribute, value) => {
  const answer = answerBinding(question, { address, port })!;
  // The length covers the attribute's header of 4 bytes and its value: 4 + 8 = 0x0c for IPv4, 4 +
  // 20 = 0x18 for IPv6.
  expect(answer.toString('hex')).toBe(
    `0101${value.length === 16 ? '000c' : '0018'}2112a442${STUN_REQUEST_ID}${attribute}${value}`,
  );
});

test('anything but a valid STUN request gets no answer', () => {
  const from = { address: '192.0.2.1', port: 9 };
  const others = [
    '',
    '0001',
    `000100042112a442${STUN_REQUEST_ID}`,
    `0101000021 12a442${STUN_REQUEST_ID}`,
    `0001000011112222${STUN_REQUEST_ID}`,
  ];
  // The space has to go first, because `Buffer.from` stops at the first character that is not
  // hexadecimal. The request would then be refused for its length, and not for its type 0101.
  for (const text of others) expect(answerBinding(Buffer.from(text.replace(' ', ''), 'hex'), from)).toBeUndefined();
  // The gateway must not answer a request from port 0, because Node throws an error when it has to send something there.
  expect(answerBinding(question, { ...from, port: 0 })).toBeUndefined();
});

test('the STUN server answers on all addresses of the machine, and a taken port does not prevent the gateway’s start', async () => {
  const stunPort = await freePort();
  const gateway = await runGateway({ host: '127.0.0.1', stunPort });
  expect(await (await fetch(`${gateway.origin}/ice`)).json()).toEqual({ iceServers: [], stunPort });
  for (const [type, address] of [
    ['udp4', '127.0.0.1'],
    ['udp6', '::1'],
  ] as const) {
    const socket = createSocket(type).bind(0);
    onTestFinished(() => void socket.close());
    await once(socket, 'listening');
    socket.send(question, stunPort, address);
    const [answer] = await once(socket, 'message');
    // The expected port is the socket's own, because no router changes it on the way within this
    // machine.
    expect(answer).toEqual(answerBinding(question, { address, port: socket.address().port }));
  }

  const said: string[] = [];
  // The first gateway still runs and holds the port for both IPv4 and IPv6.
  const second = await runGateway({ stunPort, log: (line) => said.push(line) });
  expect(await (await fetch(`${second.origin}/ice`)).json()).toEqual({ iceServers: [] });
  expect(said.join()).toContain('EADDRINUSE');
  const relayed = await runGateway({ stunPort, turnUrls: ['turn:a'], turnSecret: 's', log: (line) => said.push(line) });
  expect((await (await fetch(`${relayed.origin}/ice`)).json()).stunPort).toBeUndefined();
});
