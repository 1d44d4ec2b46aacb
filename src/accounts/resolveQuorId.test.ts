import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { stubPage } from '../device/testing/stubPage';
import { createQuorIdService } from '../messaging/contacts/quorIdService';
import { resolveQuorId } from './resolveQuorId';

const WORDS = 'test test test test test test test test test test test junk';

beforeEach(() => stubPage());
afterEach(() => vi.unstubAllGlobals());

const resolve = (answer: () => Response, text = WORDS) =>
  resolveQuorId(text, {
    quorIdService: createQuorIdService({ fetch: async () => answer() }),
    accountVault: { getVaultHints: () => null } as never,
  });

test('a handle is made up only for somebody of whom the directory says that they have none', async () => {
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
])('%s is no answer, and no handle is made up for it', async (_what, answer) => {
  await expect(resolve(answer)).rejects.toThrow();
  const link = `halvex://migrate?mnemonic=${encodeURIComponent(WORDS)}&quorId=ann`;
  expect(await resolve(answer, link)).toMatchObject({ quorId: 'ann' });
});
