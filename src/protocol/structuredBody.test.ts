/*
 * Checks three things about cards in messages: that encoded cards are read back, that missing or
 * unusable optional fields get defaults, and that unfit bodies give null. Most bodies are raw JSON
 * strings, because the encoders would not write such malformed fields.
 */
import { expect, test } from 'vitest';
import { encodeCardBody, encodeLocationBody, parseStructuredBody } from './structuredBody';

test('locations and contact cards are written and read back', () => {
  // Both coordinates lie exactly on their limits, so this also shows that the ranges include their
  // ends. The empty label is left out of the JSON.
  const place = encodeLocationBody({ lat: 90, lon: -180, label: '' });
  expect(place).toBe('{"type":"location_v1","lat":90,"lon":-180}');
  expect(parseStructuredBody(place)).toEqual({ type: 'location_v1', lat: 90, lon: -180 });
  // The nickname is itself a DID, so it is read back as an empty one.
  const card = encodeCardBody({ did: 'DID:QUOR:A', nickname: 'did:quor:a' });
  expect(parseStructuredBody(card)).toEqual({ type: 'card_v1', did: 'did:quor:a', nickname: '' });
});

test('in message cards, such as a file offer or a trading tip, missing fields get default values', () => {
  // The score is text rather than a number, so it counts as missing and becomes 95.
  expect(parseStructuredBody('{"type":"alpha_strategy_v1","symbol":"btc","score":"9"}')).toMatchObject({
    symbol: 'BTC',
    action: 'LONG',
    score: 95,
    entryPrice: '现价',
    maxLoss: '-5%',
  });
  expect(parseStructuredBody('{"type":"p2p_file_offer_v1","manifest":{"fileName":{},"fileSize":3}}')).toMatchObject({
    manifest: { fileName: '', fileSize: 3 },
  });
});

test.each([
  ['a latitude beyond the pole', '{"type":"location_v1","lat":90.5,"lon":0}'],
  ['a latitude as text', '{"type":"location_v1","lat":"1","lon":0}'],
  ['a contact card with a blank before the DID', '{"type":"card_v1","did":" did:quor:a"}'],
  ['an amount as text', '{"type":"red_packet_v1","packetId":"p","tokenSymbol":"X","totalAmount":"1"}'],
  ['a file offer without its manifest', '{"type":"p2p_file_offer_v1","manifest":[]}'],
  ['a card kind that is only mentioned in the text', '{"type":"other","note":"card_v1"}'],
  ['a card with a blank in front of its JSON', ' {"type":"card_v1","did":"did:quor:a"}'],
])('a message is shown as plain text if it contains %s', (_what, body) => expect(parseStructuredBody(body)).toBe(null));
