import { expect, test } from 'vitest';
import { CONTROL_PREFIX, parseControlMessage, parsePeerControl } from '../protocol/controlMessage';
import { parseMediaDescriptor, parsePendingMedia } from '../protocol/media';
import { decodeEnvelope, ENVELOPE_PREFIX } from '../protocol/messageEnvelope';
import { parseStructuredBody } from '../protocol/structuredBody';
import { MAX_VALID_TIMESTAMP_MS, readChainId, readDid, readFileId, readGroupId, readTime } from './readers';

/** A random number generator with a seed (mulberry32), so that a failed run can be repeated. */
function seeded(seed: number) {
  let state = seed;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let t = Math.imul(state ^ (state >>> 15), 1 | state);
    t = (t + Math.imul(t ^ (t >>> 7), 61 | t)) ^ t;
    return ((t ^ (t >>> 14)) >>> 0) / 4_294_967_296;
  };
}

const RANDOM_FIELD_NAMES =
  'k b i x r m f id sd sn t type cid key iv mime cids ivs size name upTo gid active mid e ttl n av at a mode sdp ice ts ' +
  'act sid gn hd td pts cand ss action post posts postId comment commentId liked since images likes comments did lat lon ' +
  'manifest txId token amount symbol packetId tokenSymbol totalAmount __proto__ constructor toString length';
const RANDOM_VALUES =
  'receipt delivered typing react expire profile recall edit call group_meeting p2p_direct moments call_log sess dec_fail ' +
  'peer_off legacy media_v1 pending_media_v1 location_v1 card_v1 crypto_transfer_v1 red_packet_v1 red_packet_claim_v1 ' +
  'p2p_file_offer_v1 alpha_strategy_v1 invite ice join post sync_resp like comment did:quor:a __proto__ constructor';

const decoders: Record<string, (json: string) => unknown> = {
  envelope: (json) => decodeEnvelope(ENVELOPE_PREFIX + json).body,
  control: (json) => parseControlMessage(CONTROL_PREFIX + json),
  'control of a peer': (json) => parsePeerControl(CONTROL_PREFIX + json),
  card: parseStructuredBody,
  media: parseMediaDescriptor,
  upload: parsePendingMedia,
};

test('no decoder of messages throws an error for random JSON', () => {
  const seed = Number(process.env.SEED ?? 1);
  const random = seeded(seed);
  const pick = (words: string) => {
    const list = words.split(' ');
    return list[Math.floor(random() * list.length)]!;
  };
  const value = (depth: number): string => {
    const roll = random();
    if (roll < 0.15) return pick('null true false 0 -1 1.5 1e400 1e21 "" " "');
    if (roll < 0.5) return JSON.stringify(pick(RANDOM_VALUES));
    if (depth > 4) return '{}';
    const length = Math.floor(random() * 6);
    if (roll < 0.65) return `[${Array.from({ length }, () => value(depth + 1)).join()}]`;
    return object(depth + 1, length);
  };
  const object = (depth: number, length: number): string =>
    `{${Array.from({ length }, () => `"${pick(RANDOM_FIELD_NAMES)}":${value(depth)}`).join()}}`;

  for (let i = 0; i < 1_500; i++) {
    const json = `{"k":"${pick(RANDOM_VALUES)}","type":"${pick(RANDOM_VALUES)}",${object(0, 10).slice(1)}`;
    for (const [name, decode] of Object.entries(decoders)) {
      try {
        JSON.stringify(decode(json));
      } catch (error) {
        throw new Error(`${name}, seed ${seed}: ${json}`, { cause: error });
      }
    }
  }
});

const deep = '['.repeat(50_000) + ']'.repeat(50_000);
test.each([
  ['deep nesting', `{"k":"group_meeting","act":"join","mid":${deep},"gid":${deep},"type":"media_v1","cid":${deep}}`],
  [
    'a deeply nested value in a valid message',
    `{"k":"call","a":"ice","cid":"c","ice":{"candidate":${deep}},"b":${deep}}`,
  ],
  ['a huge list', `{"k":"group_meeting","act":"join","mid":"m","gid":"g","pts":[${'1,'.repeat(200_000)}1]}`],
  [
    'a field that would change the prototype of all objects',
    '{"__proto__":{"k":"typing","active":true,"type":"media_v1"}}',
  ],
])('decoding hostile JSON does no harm: %s', (_what, json) => {
  for (const decode of Object.values(decoders)) JSON.stringify(decode(json));
  expect(Object.hasOwn(Object.prototype, 'k')).toBe(false);
  expect(parseMediaDescriptor(json)).toBe(null);
});

test('names from other people are cut to one line without marks that reverse the text', () => {
  const file = { type: 'media_v1', cid: 'c', mime: 'a/b', key: 'k', iv: 'i', size: 1, name: 'invoice\u202Efdp.exe' };
  expect(parseMediaDescriptor(JSON.stringify(file))?.name).toBe('invoicefdp.exe');
  const forwarded = {
    b: 'hello',
    f: { sn: `Ada\n${'x'.repeat(30_000)}` },
    r: { id: 1, sd: 'did:quor:a', sn: '\u2067 Bo \u0007', t: '' },
  };
  const { forward, reply } = decodeEnvelope(ENVELOPE_PREFIX + JSON.stringify(forwarded));
  expect([forward!.senderName, reply!.senderName]).toEqual([`Ada ${'x'.repeat(60)}`, 'Bo']);
});

test('the functions that read times and ids from JSON accept valid values and refuse all others', () => {
  expect([0, 5.9, MAX_VALID_TIMESTAMP_MS].map(readTime)).toEqual([0, 5, MAX_VALID_TIMESTAMP_MS]);
  const group = 'did:quor:group:0123456789abcdef';
  expect(readGroupId(` ${group.toUpperCase()} `)).toBe(group);
  expect(readDid('did:quor:ann')).toBe('did:quor:ann');
  expect(readFileId('hv_p2p_5_0123456789abcdef')).toBeDefined();
  expect(readChainId('sq9l2ouOAf93IcSDjk9ngQ')).toBeDefined();
  const odd = [-1e300, 1e300, -1, 2 ** 53, Number.NaN, 'constructor', '__proto__', ' toString', '', {}, [group], null];
  for (const read of [readTime, readDid, readGroupId, readFileId, readChainId])
    expect(odd.filter((value) => read(value) !== undefined)).toEqual([]);
});
