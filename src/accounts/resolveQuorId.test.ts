/*
 * Checks when `resolveQuorId` may make up a handle: only after the directory has said that there
 * is none, not after a failed request. Each case runs the real handle service on a stubbed page,
 * with a `fetch` that returns or throws the given answer.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { stubPage } from '../device/testing/stubPage';
import { createQuorIdService } from '../messaging/contacts/quorIdService';
import { resolveQuorId } from './resolveQuorId';

const RECOVERY_PHRASE = 'test test test test test test test test test test test junk';

beforeEach(() => stubPage());
afterEach(() => vi.unstubAllGlobals());

/**
 * The vault gives no hints, so a handle can only come from the directory, the storage of the page
 * or the text itself.
 */
const resolve = (answer: () => Response, text = RECOVERY_PHRASE) =>
  resolveQuorId(text, {
    quorIdService: createQuorIdService({ fetch: async () => answer() }),
    accountVault: { getVaultHints: () => null } as never,
  });

test('a restored account gets a made-up handle only if the directory says that it has none', async () => {
  const entry = { found: true, did: `did:quor:${'a'.repeat(32)}`, quor_id: 'ann', nickname: 'Ann' };
  expect(await resolve(() => Response.json(entry))).toMatchObject({ quorId: 'ann', nickname: 'Ann' });
  // A new service gets a 404 here but still finds “ann”, which the successful lookup before it
  // left in local storage. Once that is cleared, the same 404 leads to a made-up handle.
  expect(await resolve(() => new Response('{}', { status: 404 }))).toMatchObject({ quorId: 'ann' });
  localStorage.clear();
  expect(await resolve(() => new Response('{}', { status: 404 }))).toMatchObject({
    quorId: expect.stringMatching(/^u_/),
  });
});

test.each<[string, () => Response]>([
  [
    'a missing network',
    () => {
      throw new TypeError('Failed to fetch');
    },
  ],
  ['too many requests', () => new Response('', { status: 429 })],
  ['an error of the gateway', () => new Response('', { status: 500 })],
  ['the login page of a hotel network', () => new Response('<html>')],
])(
  'no handle is made up for a restored account if the directory gives no answer because of %s',
  async (_what, answer) => {
    // The bare phrase names no handle, so there is nothing to fall back on. The link below carries
    // “ann”, which is used before the missing answer would cause an error.
    await expect(resolve(answer)).rejects.toThrow();
    const link = `halvex://migrate?mnemonic=${encodeURIComponent(RECOVERY_PHRASE)}&quorId=ann`;
    expect(await resolve(answer, link)).toMatchObject({ quorId: 'ann' });
  },
);
