import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { stubPage } from '../device/testing/stubPage';
import { createQuorIdService } from '../messaging/contacts/quorIdService';
import { resolveQuorId } from './resolveQuorId';

const RECOVERY_PHRASE = 'test test test test test test test test test test test junk';

beforeEach(() => stubPage());
afterEach(() => vi.unstubAllGlobals());

const resolve = (answer: () => Response, text = RECOVERY_PHRASE) =>
  resolveQuorId(text, {
    quorIdService: createQuorIdService({ fetch: async () => answer() }),
    accountVault: { getVaultHints: () => null } as never,
  });

test('a restored account gets a made-up handle only if the directory says that it has none', async () => {
  const entry = { found: true, did: `did:quor:${'a'.repeat(32)}`, quor_id: 'ann', nickname: 'Ann' };
  expect(await resolve(() => Response.json(entry))).toMatchObject({ quorId: 'ann', nickname: 'Ann' });
  expect(await resolve(() => new Response('{}', { status: 404 }))).toMatchObject({ quorId: 'ann' });
  localStorage.clear();
  expect(await resolve(() => new Response('{}', { status: 404 }))).toMatchObject({
    quorId: expect.stringMatching(/^u_/),
  });
});

test.each<[string, () => Response]>([
  [
    'no network',
    () => {
      throw new TypeError('Failed to fetch');
    },
  ],
  ['too many questions', () => new Response('', { status: 429 })],
  ['a gateway that fails', () => new Response('', { status: 500 })],
  ["the page of a hotel's network", () => new Response('<html>')],
])('no handle is made up for a restored account if the directory cannot be asked: %s', async (_what, answer) => {
  await expect(resolve(answer)).rejects.toThrow();
  const link = `halvex://migrate?mnemonic=${encodeURIComponent(RECOVERY_PHRASE)}&quorId=ann`;
  expect(await resolve(answer, link)).toMatchObject({ quorId: 'ann' });
});
