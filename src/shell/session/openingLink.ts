/** What an address or a tapped notification asks for: a person to befriend, a group to join, or a conversation to show. */

import type { App, AppState } from '../../foundation/app';
import { parseContactInput, readLinkToken } from '../../foundation/contactInput';
import { isGroupDid, isPersonDid, normalizeDid, sameDid } from '../../foundation/did';
import { readTime } from '../../foundation/readers';
import type { Did, MessageId } from '../../foundation/records';
import { openSheet } from '../../foundation/sheets';
import { findContact, findGroup } from '../../messaging/contactList';
import { awaitsAnswer } from '../../messaging/contacts/friendRequests';
import { type ChatLink, chatLink } from './chatLink';

export type OpeningLink =
  | { kind: 'befriend'; did: Did }
  /** Names the group by its id, or by a link that lets somebody in. */
  | { kind: 'group'; invitation: string }
  | ChatLink;

/** What a link asks the user: to befriend this person, or to join the group that they let people into. */
export type Invitation = { did: Did; toGroup?: string };

const GROUP_WAIT_MS = 30_000;

/** Whom a link is about; only `chatWith` is written today. */
const SUBJECTS = ['chatWith', 'chat', 'did', 'groupId', 'group'];

/** Everything that a link of ours may carry; what else stands in the address stays there. */
const OWN_PARAMETERS = [
  ...SUBJECTS,
  'code',
  'invite',
  'addFriend',
  'msgId',
  'source',
  'type',
  'name',
  'owner',
  'quorId',
  'call',
];

export const readMessageId = (params: URLSearchParams): MessageId | undefined =>
  readTime(Number(params.get('msgId') || params.get('focusMsgId'))) || undefined;

export function readOpeningLink(address: string): OpeningLink | null {
  const { searchParams } = new URL(address);
  if (searchParams.has('code') || searchParams.get('invite') === '1' || searchParams.has('addFriend')) {
    const parsed = parseContactInput(address);
    const did = normalizeDid(parsed?.did || searchParams.get('addFriend') || '');
    if (isPersonDid(did)) return { kind: 'befriend', did };
  }
  const chatWith = SUBJECTS.map((name) => searchParams.get(name)).find(Boolean) ?? '';
  const focusMsgId = readMessageId(searchParams);
  // A notification is no invitation.
  const isTapped = searchParams.get('source') === 'pwa';
  if (isGroupDid(normalizeDid(chatWith)) && !focusMsgId && !isTapped) return { kind: 'group', invitation: address };
  return chatLink(chatWith, focusMsgId);
}

export function withoutOpeningLink(address: string): string {
  const url = new URL(address);
  for (const name of OWN_PARAMETERS) url.searchParams.delete(name);
  return url.pathname + url.search + (readLinkToken(url.hash) ? '' : url.hash);
}

/** A link is followed once, and asks until it was answered: a reload must neither repeat nor lose it. */
export const settleOpeningLink = (): void => history.replaceState(history.state, '', withoutOpeningLink(location.href));

/**
 * Once the stored state is there: only then is it known who is a friend. Any page can lead here, so whatever would make friends or
 * join asks first.
 */
export function followOpeningLink({ store, services }: App, link: OpeningLink): void {
  store.set('openSheets', (open) => open.filter(({ name }) => name !== 'invitation'));
  const { myIdentity, contacts, friendReqs } = store.get();
  const invitation = myIdentity && invitationOf(link, store.get());
  if (invitation) return void openSheet(store, 'invitation', invitation);
  settleOpeningLink();
  if (!myIdentity) return;
  if (link.kind === 'group') return void services.groupActions.joinGroupFromUrlOrInput(link.invitation);
  if (sameDid(link.did, myIdentity.did)) return;
  if (link.kind === 'befriend') return void services.threads.openThread(link.did);
  const contact = findContact(contacts, link.did);
  const hasAsked = friendReqs.some((request) => awaitsAnswer(request) && sameDid(request.did, link.did));
  if (hasAsked || (!contact && isPersonDid(link.did))) openSheet(store, 'friendRequests', {});
  else if (contact) services.threads.openThread(link.did, { focusMsgId: link.focusMsgId, fromDeepLink: true });
  else openOnceThere({ store, services }, link.did);
}

/** Null where there is nothing to agree to. */
function invitationOf(link: OpeningLink, { myIdentity, contacts, groups }: Readonly<AppState>): Invitation | null {
  if (link.kind === 'befriend') {
    const contact = findContact(contacts, link.did);
    const isThere = sameDid(link.did, myIdentity?.did) || (contact && !contact.unconfirmed);
    return isThere ? null : { did: link.did };
  }
  if (link.kind !== 'group') return null;
  const { did: groupId = '', owner, token } = parseContactInput(link.invitation) ?? {};
  const group = findGroup(groups, groupId);
  const isIn = group ? group.standing !== 'asked' : findContact(contacts, groupId)?.removedFromGroup;
  return isIn || !owner || !token ? null : { did: owner, toGroup: link.invitation };
}

/** Whoever was just added to a group taps the notification before this page has read the invitation. */
function openOnceThere({ store, services }: App, did: Did): void {
  const stop = store.subscribe(() => {
    const { contacts, inThread } = store.get();
    const isThere = findContact(contacts, did) !== undefined;
    if (!isThere && !inThread) return;
    end();
    if (!inThread) services.threads.openThread(did, { fromDeepLink: true });
  });
  const timer = setTimeout(() => end(), GROUP_WAIT_MS);
  function end() {
    clearTimeout(timer);
    stop();
  }
}
