/** What a conversation is, and whether the user may write there. Menus, sheets and headers are tables over it. */
import type { AppState } from '../foundation/app';
import { includesDid, isAgentDid, isChannelDid, isGroupDid, sameDid } from '../foundation/did';
import type { Contact } from '../foundation/records';
import { askedToJoin, type Outside } from './contactList';

export type ConversationKind = 'person' | 'group' | 'channel' | 'assistant';

export function conversationKind({ did, isAi, isGroup, isChannel }: Contact): ConversationKind {
  if (isAi || isAgentDid(did)) return 'assistant';
  if (isGroup || isGroupDid(did)) return 'group';
  return isChannel || isChannelDid(did) ? 'channel' : 'person';
}

/** What stays on this device is not sent, and so not encrypted for anybody. */
export const isEncrypted = (contact: Contact): boolean =>
  ({ person: true, group: true, channel: false, assistant: false })[conversationKind(contact)];

/**
 * Why the user cannot write there: nobody has let them in yet, or nobody will, since their link is over or the group full; they were put out, there is no
 * group any more, or only others may. Of somebody whom the user has blocked on another device the chat is still here.
 */
export type Closure = Outside | 'removed' | 'dissolved' | 'readOnly' | 'blocked';

export function closureOf(
  { groups, myIdentity, blockedPeers }: Pick<AppState, 'groups' | 'myIdentity' | 'blockedPeers'>,
  contact: Contact,
): Closure | null {
  const { groupClosed, removedFromGroup, channelCreatorDid, channelAdmins } = contact;
  switch (conversationKind(contact)) {
    case 'group':
      if (groupClosed) return 'dissolved';
      return removedFromGroup ? 'removed' : askedToJoin(groups, contact);
    case 'channel': {
      const me = myIdentity?.did ?? '';
      return sameDid(channelCreatorDid, me) || includesDid(channelAdmins, me) ? null : 'readOnly';
    }
    case 'person':
      return blockedPeers.some(({ did }) => sameDid(did, contact.did)) ? 'blocked' : null;
    case 'assistant':
      return null;
  }
}
