/*
 * Compares `readFrame` with plain `JSON.parse`, since its quick path for envelopes to one person
 * must never read a frame differently. Further tests cover its limits on the length of fields, on
 * nesting and on the number of brackets and commas. The long inputs are built by repetition, with
 * sizes chosen well beyond those limits.
 */
import { expect, test } from 'vitest';
import { frameOf } from '../src/gateway/connectionRequest';
import { readFrame } from './frames';
import { testEnvelope } from './testing/testClient';

// The third entry is the envelope's text if the quick parser may take the frame, and undefined if
// the general one has to. With two envelopes, the text between the fixed beginning and end is
// `{"id":"a"},"envelope":{"id":"b"}`, which is not valid JSON, so the general parser decides and
// the last one wins.
test.each([
  ['a frame as our apps write it', '{"action":"Relay","data":{"envelope":{"id":"a"},"notify":true}}', '{"id":"a"}'],
  [
    'a frame that notifies nobody',
    '{"action":"Relay","data":{"envelope":{"id":"\\u0061é"},"notify":false}}',
    '{"id":"\\u0061é"}',
  ],
  [
    'a frame with two envelopes',
    '{"action":"Relay","data":{"envelope":{"id":"a"},"envelope":{"id":"b"},"notify":true}}',
    undefined,
  ],
  [
    'a frame with another value after the envelope',
    '{"action":"Relay","data":{"envelope":{"id":"a"},"x":{},"notify":true}}',
    undefined,
  ],
  [
    'a frame with two fields named "data"',
    '{"action":"Relay","data":{"envelope":{"id":"a"}},"data":{"x":{},"notify":true}}',
    undefined,
  ],
  [
    'a frame with its fields in another order',
    '{"data":{"notify":true,"envelope":{"id":"a"}},"action":"Relay"}',
    undefined,
  ],
  [
    'a frame with a list instead of an envelope',
    '{"action":"Relay","data":{"envelope":[{"id":"a"}],"notify":true}}',
    undefined,
  ],
  [
    'a frame in which the client sets "envelopeText" itself',
    '{"action":"Relay","data":{},"envelopeText":"{}"}',
    undefined,
  ],
])(
  'the quick parser for envelopes to one person gives the same result as the general one: %s',
  (_, text, envelopeText) => {
    // `toEqual` treats an undefined field like an absent one. Spreading first lets `envelopeText`
    // replace a field of that name sent by the client.
    expect(readFrame(text)).toEqual({ ...JSON.parse(text), envelopeText });
  },
);

test('the JSON text of an envelope from our app is kept, so that the gateway can pass it on unchanged', () => {
  const [ann, bob] = ['a', 'b'].map((digit) => `did:quor:${digit.repeat(32)}`) as [string, string];
  for (const notify of [true, false]) {
    // The quick parser knows one ending for each value of `notify`, so both are tried.
    const envelope = { ...testEnvelope(ann, bob), notify };
    const frame = frameOf({ kind: 'relay', envelope: envelope as never });
    expect(readFrame(JSON.stringify(frame))?.envelopeText).toBe(JSON.stringify(envelope));
  }
});

test.each([
  ['the id of the envelope', { envelope: { id: '*' } }, {}],
  ['an unknown field', { envelope: { id: 'a', type: 'MESSAGE', news: '*' } }, { envelope: { id: 'a' } }],
  ['the name of a field', { envelope: { id: 'a', '*': 1 } }, { envelope: { id: 'a' } }],
  ['a list of recipients', { recipients: ['a', '*'], envelope: { id: 'a' } }, { envelope: { id: 'a' } }],
  ['an id next to a ciphertext', { envelope: { id: 'a', sk: { ct: '*', chain_id: '*' } } }, { envelope: { id: 'a' } }],
  ['a ciphertext', { envelope: { id: 'a', sk: { ct: '*' } } }, undefined],
])(
  'a frame may contain a long ciphertext, but if anything else in it is too long, only the envelope’s id is read (a megabyte in %s)',
  (_, data, left) => {
    // Each `*` becomes a million characters. Only `ct` may be that long; a `chain_id` beside it in
    // `sk` still has the usual limit of 500.
    const given = JSON.stringify(data).replaceAll('*', 'x'.repeat(1_000_000));
    // Without `left`, the data has to come through whole.
    const expected = left ?? JSON.parse(given);
    // `RelayFanout` goes through the general parser, and `Relay` through the quick one if its data
    // begins with the envelope. Both have to shorten alike.
    for (const [action, text] of [
      ['RelayFanout', given],
      ['Relay', `${given.slice(0, -1)},"notify":true}`],
    ])
      expect(readFrame(`{"action":"${action}","data":${text}}`)?.data).toEqual(
        left || action !== 'Relay' ? expected : { ...expected, notify: true },
      );
  },
);

test('malformed frames are ignored', () => {
  // The last text has the beginning and ending that the quick parser looks for, but lacks a brace.
  // What lies between is `{"id":"a"`, so both parsers have to give up.
  for (const text of ['', '[]', '{"data":{}}', '{"action":"Relay","data":{"envelope":{"id":"a","notify":true}}'])
    expect(readFrame(text)).toBeUndefined();
});

test('a frame that would take too long to parse is ignored, but a long list is accepted', () => {
  // About 880,000 characters, but only 20,000 commas in the whole frame, below the 50,000 allowed.
  const dids = JSON.stringify(Array.from({ length: 20_000 }, (_, i) => `did:quor:${String(i).padStart(32, '0')}`));
  const frame = (list: string) => readFrame(`{"action":"Presence","data":{"allow":${list}}}`);
  expect(frame(dids)?.data).toEqual({ allow: JSON.parse(dids) });
  for (const [open, close] of [
    ['[', ']'],
    ['{"a":', '}'],
    ['[{"a":', '}]'],
  ] as const)
    expect(frame(`${open.repeat(100_000)}0${close.repeat(100_000)}`)).toBeUndefined();
  // 200,000 commas are too many even with plain zeros between them, where no bracket limit
  // applies.
  for (const many of ['{},', '[],', '0,']) expect(frame(`[${many.repeat(200_000)}0]`)).toBeUndefined();
});
