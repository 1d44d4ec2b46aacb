import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { stubPage } from '../../device/testing/stubPage';
import { buildInviteUrl } from '../../foundation/contactInput';
import { setLocale } from '../../foundation/translate';
import { createQuorIdService } from '../../messaging/contacts/quorIdService';
import { BEA, GROUP_DID, ME } from '../../messaging/testing/fixtures';
import { type FriendSearch, searchFriend } from './friendSearch';

beforeEach(() => {
  stubPage();
  setLocale('en');
});
afterEach(() => vi.unstubAllGlobals());

/** The gateway's directory knows Bea. */
const directory: Record<string, object> = {
  '/quorid/search/bea': { found: true, did: BEA, quor_id: 'bea', nickname: 'Bea', avatar: '🐝' },
  [`/quorid/by-did/${encodeURIComponent(BEA)}`]: { found: true, quor_id: 'bea', nickname: 'Bea', avatar: '🐝' },
};
const fetchEntry = async (url: string) => Response.json(directory[new URL(url).pathname] ?? { found: false });

async function answers(text: string): Promise<FriendSearch[]> {
  const service = createQuorIdService({ fetch: fetchEntry as never });
  const all: FriendSearch[] = [];
  for await (const answer of searchFriend(service, text, { did: ME, quorId: 'ada' })) all.push(answer);
  return all;
}

const bea = { did: BEA, nickname: 'Bea', quorId: 'bea', avatarEmoji: '🐝' };

test.each<[string, string, object[]]>([
  ['a handle', '@Bea', [{ status: 'searching' }, { status: 'found', peer: bea }]],
  ['an unknown handle', 'nobody', [{ status: 'searching' }, { status: 'not_found' }]],
  ['a handle that is too short', 'ab', [{ status: 'searching' }, { status: 'invalid' }]],
  ["the user's own handle", '@ada', [{ status: 'self' }]],
  ["the user's own DID", ME, [{ status: 'self' }]],
  [
    'a DID',
    BEA,
    [
      { status: 'found', peer: { nickname: 'bbbbbbbb' } },
      { status: 'found', peer: bea },
    ],
  ],
  ['half a DID', BEA.slice(0, 20), [{ status: 'invalid' }]],
  ['the DID of a group', GROUP_DID, [{ status: 'found', peer: { nickname: 'Group', isGroup: true } }]],
])('searching for a person by %s gives the right results', async (_what, text, expected) => {
  expect(await answers(text)).toMatchObject(expected);
});

test('an invite link cannot give its owner another person’s name or handle', async () => {
  const link = buildInviteUrl('https://halvex.example', BEA, 'Your bank', 'your_bank');
  expect(await answers(link)).toMatchObject([
    { peer: { did: BEA, nickname: 'bbbbbbbb', quorId: undefined } },
    { peer: bea },
  ]);
});
