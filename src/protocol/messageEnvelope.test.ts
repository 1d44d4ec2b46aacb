import { expect, test } from 'vitest';
import {
  clampMessageId,
  decodeEnvelope,
  ENVELOPE_PREFIX,
  encodeRichMessage,
  envelopeExpiry,
  limitText,
  MAX_MESSAGE_TEXT_LENGTH,
  type RichMessage,
  withinRecallWindow,
} from './messageEnvelope';

const reply = { id: 4, senderDid: 'did:quor:a', senderName: 'Bo', text: 'x'.repeat(200) };

test.each<[message: RichMessage, text: string]>([
  [{ body: 'hi' }, 'hi'],
  [{ body: 'hi', mentions: [''] }, 'hi'],
  [{ body: 'hi', id: 0 }, `${ENVELOPE_PREFIX}{"b":"hi","i":0}`],
  [{ body: 'hi', id: Number.NaN }, `${ENVELOPE_PREFIX}{"b":"hi"}`],
  [
    { body: 'hi', id: 1_700_000_000_123.9, expireAt: 1_700_000_060_000, mentions: [''], forward: { senderName: 'Al' } },
    '__hv:msg:v1:{"b":"hi","i":1700000000123,"x":1700000060000,"f":{"sn":"Al"}}',
  ],
  [
    { body: 'hi', reply, mentions: ['did:quor:b'], forward: { senderName: 'y'.repeat(80) } },
    `${ENVELOPE_PREFIX}{"b":"hi","r":{"id":4,"sd":"did:quor:a","sn":"Bo","t":"${'x'.repeat(160)}"},"m":["did:quor:b"],"f":{"sn":"${'y'.repeat(64)}"}}`,
  ],
])('the message %j is encoded as expected', (message, text) => {
  expect(encodeRichMessage(message)).toBe(text);
  expect(envelopeExpiry(text)).toBe(message.expireAt);
});

test('a received message that is too long is cut and keeps its id', () => {
  const [long, whole] = [
    '漢'.repeat(1_000_000),
    encodeRichMessage({ body: 'x'.repeat(MAX_MESSAGE_TEXT_LENGTH), id: 7, reply }),
  ];
  expect(limitText(whole)).toBe(whole);
  for (const text of [long, encodeRichMessage({ body: long, id: 7, expireAt: 9, reply })]) {
    const { body, ...rest } = decodeEnvelope(limitText(text));
    expect(body).toBe(`${long.slice(0, MAX_MESSAGE_TEXT_LENGTH)}…`);
    expect(rest).toEqual(text === long ? {} : { id: 7, expireAt: 9 });
  }
  const lengthOf = (character: string) =>
    limitText(encodeRichMessage({ body: character.repeat(40_000), id: 7 })).length;
  expect(lengthOf('\n')).toBeGreaterThan(2 * MAX_MESSAGE_TEXT_LENGTH);
  expect(lengthOf('\u0001')).toBeLessThan(3 * MAX_MESSAGE_TEXT_LENGTH);
});

const decode = (fields: unknown) => decodeEnvelope(ENVELOPE_PREFIX + JSON.stringify(fields));

test('invalid fields of a received message are dropped', () => {
  expect(decode({ b: 'hi', i: 5.9, x: '7', m: [' DID:quor:B ', 3, ''], f: { sn: ' ' } })).toEqual({
    body: 'hi',
    id: 5,
    mentions: ['did:quor:b'],
  });
  expect(decode({ b: 'hi', r: { id: 1, sd: 'DID:Quor:A', sn: 'Did:quor:a' } }).reply).toEqual({
    id: 1,
    senderDid: 'did:quor:a',
    senderName: '',
    text: '',
  });
  expect(decode({ b: 'hi', r: { id: '1', sd: 'did:quor:a' } }).reply).toBeUndefined();
});

test.each(['plain', `${ENVELOPE_PREFIX}{"b":`, `${ENVELOPE_PREFIX}null`, `${ENVELOPE_PREFIX}{"i":5}`])(
  'the text %s is no encoded message, so it is shown as it is',
  (text) => expect(decodeEnvelope(text).body).toBe(text),
);

test('a message can be unsent for two minutes; the receiving app replaces a message id, which is a time, if the gateway accepted the message over five minutes earlier or later', () => {
  const takenAt = 1_700_000_000_000;
  const claims = [takenAt + 300_000, takenAt - 299_999.5, takenAt + 300_001, '5', undefined];
  expect(claims.map((id) => clampMessageId(id, takenAt) - takenAt)).toEqual([300_000, -300_000, 0, 0, 0]);
  const ages = [0, 120_000, 120_001, -1, Number.NaN];
  expect(ages.map((age) => withinRecallWindow(takenAt - age, takenAt))).toEqual([true, true, false, false, false]);
});
