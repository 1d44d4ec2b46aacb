/** Links and tapped notifications that open the app: to add a person, join a group, or show a conversation. */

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
  /** The link leads to a group. `invitation` is the group's id or the whole link. */
  | { kind: 'group'; invitation: string }
  | ChatLink;

/** What the app asks because of a link: whether to add this person, or to join the group to which this person invites. */
export type Invitation = { did: Did; toGroup?: string };

/** After a tap on the notification about a new group, the app waits at most this long for the group. */
const WAIT_FOR_NEW_GROUP_AFTER_NOTIFICATION_TAP_MS = 30_000;

/** URL parameters that may name the conversation. The app itself only writes `chatWith`. */
const CHAT_ID_URL_PARAMETERS = ['chatWith', 'chat', 'did', 'groupId', 'group'];

/** All URL parameters of the app's own links. They are removed from the address once the link was followed. Other parameters stay. */
const APP_LINK_URL_PARAMETERS = [
  ...CHAT_ID_URL_PARAMETERS,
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
  const chatWith = CHAT_ID_URL_PARAMETERS.map((name) => searchParams.get(name)).find(Boolean) ?? '';
  const focusMsgId = readMessageId(searchParams);
  // A link to a group invites the user to join it, but a tapped notification about a group only opens the group.
  const isTapped = searchParams.get('source') === 'pwa';
  if (isGroupDid(normalizeDid(chatWith)) && !focusMsgId && !isTapped) return { kind: 'group', invitation: address };
  return chatLink(chatWith, focusMsgId);
}

export function withoutOpeningLink(address: string): string {
  const url = new URL(address);
  for (const name of APP_LINK_URL_PARAMETERS) url.searchParams.delete(name);
  return url.pathname + url.search + (readLinkToken(url.hash) ? '' : url.hash);
}

/**
 * Removes the link from the page's address, once it was followed, or the user has answered the question about it. Until then it stays
 * there, so that a reload asks again.
 */
export const settleOpeningLink = (): void => history.replaceState(history.state, '', withoutOpeningLink(location.href));

/**
 * Follows a link that has opened the app. Any web page can link to the app, so the user is asked before a link adds a friend or joins a
 * group. Call this after the stored state has loaded, because only then the app knows who is a friend.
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
  else openWhenAdded({ store, services }, link.did);
}

/** The question that the user has to answer before the link is followed. Null if no question is needed. */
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

/** The user may tap a notification about a new group before this page has read its invitation. So wait until the group appears. */
function openWhenAdded({ store, services }: App, did: Did): void {
  const stop = store.subscribe(() => {
    const { contacts, inThread } = store.get();
    const isThere = findContact(contacts, did) !== undefined;
    if (!isThere && !inThread) return;
    end();
    if (!inThread) services.threads.openThread(did, { fromDeepLink: true });
  });
  const timer = setTimeout(() => end(), WAIT_FOR_NEW_GROUP_AFTER_NOTIFICATION_TAP_MS);
  function end() {
    clearTimeout(timer);
    stop();
  }
}
