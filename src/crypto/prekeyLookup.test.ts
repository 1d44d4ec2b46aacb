/*
 * Runs the real key lookup and its cache against a scripted gateway, a clock set by hand and a
 * key-value store in memory. Each test lists the gateway's answers in advance, looks up one or
 * more people, and then checks both the outcome and the recorded requests. The order of the
 * answers matters, because each request takes the next one. Lookups opened from the same script
 * share its store, clock and remaining answers, which is how a restart is simulated.
 */
import { describe, expect, test } from 'vitest';
import { createMemoryKv } from '../device/testing/memoryKv';
import { didFromIdentityKey } from '../foundation/did';
import { createPrefetchedBundleCache } from './PrefetchedBundleCache';
import { createPrekeyLookup } from './prekeyLookup';
import type { CryptoRecordKey } from './stateStore';

/**
 * `bundleOf(7)` has the identity key `07` repeated 32 times, the hex form of the 32 bytes from
 * which `didOf(7)` makes the DID. The two match only if their numbers are equal.
 */
const bundleOf = (byte: number) => ({ identity_key: byte.toString(16).padStart(2, '0').repeat(32), keys: [byte] });
const didOf = (byte: number) => didFromIdentityKey(new Uint8Array(32).fill(byte));
const PEER_DID = didOf(7);
const bundle = bundleOf(7);

type Answer = Response | 'no answer';
/**
 * An entry for somebody else comes first, so a lookup that took the first result instead of
 * comparing DIDs would fail.
 */
const found = (entry: object): Answer => Response.json({ results: [{ did: didOf(1), found: false }, entry] });

/** A simulated gateway that gives these answers, one for each request. */
function scripted(...answers: Answer[]) {
  let time = 1_700_000_000_000;
  const requests: { url: string; dids?: string[] }[] = [];
  const kv = createMemoryKv<CryptoRecordKey>();
  const clock = {
    now: () => time,
    after(_ms: number, run: () => void) {
      // Ignores the delay, so batches are sent without real waiting. Only `passMinutes` moves the
      // time.
      queueMicrotask(run);
      return () => {};
    },
  };
  const open = () => {
    const cache = createPrefetchedBundleCache({ kv, clock });
    return createPrekeyLookup({
      httpBase: () => 'https://gw',
      cache,
      clock,
      async fetch(url, options) {
        requests.push({ url, dids: options?.body && JSON.parse(String(options.body)).dids });
        const answer = answers.shift();
        // A script that has run out behaves like a network failure, so an unexpected extra request
        // does not hang.
        if (!answer || answer === 'no answer') throw new TypeError('Failed to fetch');
        return answer;
      },
    });
  };
  return {
    requests,
    open,
    passMinutes(minutes: number) {
      time += minutes * 60_000;
    },
  };
}

describe('the key bundles of other people are fetched from the gateway', () => {
  // With one request, the shared lookup settled the outcome. With two, it gave no usable answer,
  // and the person was looked up alone.
  const cases: [what: string, answers: Answer[], outcome: string, requests: number][] = [
    [
      'the gateway has the bundle',
      [found({ did: PEER_DID.toUpperCase(), found: true, bundle })],
      JSON.stringify(bundle),
      1,
    ],
    ['the gateway has no bundle of this person', [found({ did: PEER_DID, found: false })], 'PEER_NO_KEYS', 1],
    [
      'the gateway sends the bundle of another person',
      [found({ did: PEER_DID, found: true, bundle: bundleOf(8) })],
      'PEER_NO_KEYS',
      1,
    ],
    ['the gateway limits the rate, so there is no retry', [new Response('', { status: 429 })], 'PREKEY_RATE', 1],
    [
      'the shared request fails, and then the one for this person alone succeeds',
      [new Response('', { status: 500 }), Response.json(bundle)],
      JSON.stringify(bundle),
      2,
    ],
    [
      'both requests fail with an HTTP status',
      [new Response('', { status: 500 }), new Response('', { status: 503 })],
      'PREKEY_HTTP:503',
      2,
    ],
    [
      'the status 404 means that this person has no keys',
      ['no answer', new Response('', { status: 404 })],
      'PEER_NO_KEYS',
      2,
    ],
    [
      'the second answer has the bundle of another person',
      [new Response('<html>'), Response.json(bundleOf(8))],
      'PEER_NO_KEYS',
      2,
    ],
    ['the network is down', ['no answer', 'no answer'], 'PREKEY_NETWORK', 2],
  ];
  test.each(cases)(
    "a key lookup returns only the requested person's key bundle, or reports why there is none: %s",
    async (_what, answers, outcome, count) => {
      const { open, requests } = scripted(...answers);
      expect(
        await open()
          .lookupPeerBundle(PEER_DID)
          .catch((error: Error) => error.message),
      ).toBe(outcome);
      expect(requests).toHaveLength(count);
    },
  );

  test('each key lookup also names three invented people', async () => {
    const { open, requests } = scripted(...Array.from({ length: 20 }, () => found({ did: PEER_DID, found: false })));
    const lookup = open();
    // The lookups run one after another, so they cannot share a request. A person without keys is
    // not cached, so each lookup sends its own. The space and capitals check that the DID is
    // normalized before it is sent.
    for (let i = 0; i < 20; i++) await lookup.lookupPeerBundle(` ${PEER_DID.toUpperCase()}`).catch(() => {});
    const places = requests.map(({ dids = [] }) => {
      expect(dids).toHaveLength(4);
      for (const did of dids) expect(did).toMatch(/^did:quor:[0-9a-f]{32}$/);
      return dids.indexOf(PEER_DID);
    });
    // With four places, 20 shuffled lookups practically never put the real DID in the same one
    // each time. The next check fails if it is missing, as `indexOf` then gives -1.
    expect(new Set(places).size).toBeGreaterThan(1);
    expect(Math.min(...places)).toBeGreaterThanOrEqual(0);
  });

  test('simultaneous key lookups share requests, and are not repeated one by one if the gateway is down', async () => {
    const people = Array.from({ length: 15 }, (_, i) => i + 20);
    const answer = (bytes: number[]) =>
      Response.json({ results: bytes.map((byte) => ({ did: didOf(byte), found: true, bundle: bundleOf(byte) })) });
    const { open, requests } = scripted(
      'no answer',
      'no answer',
      answer(people.slice(0, 13)),
      answer(people.slice(13)),
    );
    const lookup = open();
    const askAll = () => Promise.allSettled(people.map((byte) => lookup.lookupPeerBundle(didOf(byte))));
    for (const one of await askAll()) expect(one).toMatchObject({ reason: { message: 'PREKEY_NETWORK' } });
    // The second round can succeed because a failed lookup is neither cached nor kept as under
    // way.
    expect(await askAll()).toEqual(
      people.map((byte) => ({ status: 'fulfilled', value: JSON.stringify(bundleOf(byte)) })),
    );
    // The 15 people are split into 13 and 2, and three invented DIDs make that 16 and 5. The
    // failed first round adds no requests for single people.
    expect(requests.map(({ dids }) => dids?.length)).toEqual([16, 5, 16, 5]);
  });

  test('a key bundle is cached for half an hour, even after a restart', async () => {
    const entry = () => found({ did: PEER_DID, found: true, bundle });
    const { open, requests, passMinutes } = scripted(entry(), entry());
    await open().lookupPeerBundle(PEER_DID);
    // The lookup does not wait for the cache to be written, so this gives the write time to finish
    // before the next `open` reads the store.
    await new Promise(setImmediate);
    passMinutes(29);
    await open().lookupPeerBundle(PEER_DID);
    expect(requests).toHaveLength(1);
    // The bundle is now 31 minutes old. Its use after 29 minutes did not extend the half hour.
    passMinutes(2);
    await open().lookupPeerBundle(PEER_DID);
    expect(requests).toHaveLength(2);
  });
});
