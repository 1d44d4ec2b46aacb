/*
 * Checks which results searchFriend yields, and in which order, for handles, DIDs and invite
 * links. The real handle service runs on a fake fetch that answers from a small table, so its
 * parsing is tested too. Each case collects the whole sequence of results before comparing.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { stubPage } from '../../device/testing/stubPage';
import { buildInviteUrl } from '../../foundation/contactInput';
import { setLocale } from '../../foundation/translate';
import { createQuorIdService } from '../../messaging/contacts/quorIdService';
import { BEA, GROUP_DID, ME } from '../../messaging/testing/fixtures';
import { type FriendSearch, searchFriend } from './friendSearch';

beforeEach(() => {
  stubPage();
  // The group case expects the English name "Group", so the language must be fixed.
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

// toMatchObject ignores extra fields of a result but compares the length of the list, so a surplus
// or lacking step fails. A group, for example, must give exactly one result, because the directory
// is not asked about it.
test.each<[string, string, object[]]>([
  ['a handle finds its owner', '@Bea', [{ status: 'searching' }, { status: 'found', peer: bea }]],
  ['an unknown handle finds nobody', 'nobody', [{ status: 'searching' }, { status: 'not_found' }]],
  ['a handle that is too short says that it is invalid', 'ab', [{ status: 'searching' }, { status: 'invalid' }]],
  ["the user's own handle says that it is theirs", '@ada', [{ status: 'self' }]],
  ["the user's own DID says that it is theirs", ME, [{ status: 'self' }]],
  [
    'a DID finds the person, and then their name in the directory',
    BEA,
    [
      { status: 'found', peer: { nickname: 'bbbbbbbb' } },
      { status: 'found', peer: bea },
    ],
  ],
  ['half a DID says that it is invalid', BEA.slice(0, 20), [{ status: 'invalid' }]],
  ['the DID of a group finds the group', GROUP_DID, [{ status: 'found', peer: { nickname: 'Group', isGroup: true } }]],
])('searching finds people by handle or DID, and says if a text is neither: %s', async (_what, text, expected) => {
  expect(await answers(text)).toMatchObject(expected);
});

test('an invite link cannot give its owner another person’s name or handle', async () => {
  // The name and handle in this link are false on purpose. The first result must fall back to
  // eight characters of the DID, and the second must bring the directory's entry.
  const link = buildInviteUrl('https://halvex.example', BEA, 'Your bank', 'your_bank');
  expect(await answers(link)).toMatchObject([
    { peer: { did: BEA, nickname: 'bbbbbbbb', quorId: undefined } },
    { peer: bea },
  ]);
});
