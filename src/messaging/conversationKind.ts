/** What kind of conversation a chat is, and whether the user may write in it. */
import type { AppState } from '../foundation/app';
import { includesDid, isAgentDid, isChannelDid, isGroupDid, sameDid } from '../foundation/did';
import type { Contact } from '../foundation/records';
import { type NotJoinedReason, whyNotJoined } from './contactList';

export type ConversationKind = 'person' | 'group' | 'channel' | 'assistant';

export function conversationKind({ did, isAi, isGroup, isChannel }: Contact): ConversationKind {
  if (isAi || isAgentDid(did)) return 'assistant';
  if (isGroup || isGroupDid(did)) return 'group';
  return isChannel || isChannelDid(did) ? 'channel' : 'person';
}

/** Whether a chat is end-to-end encrypted. Channels and chats with the assistant are not, because no other person receives them. */
export const isEncrypted = (contact: Contact): boolean =>
  ({ person: true, group: true, channel: false, assistant: false })[conversationKind(contact)];

/**
 * Why the user cannot write in a conversation. 'removed': the user was removed from the group. 'blocked': the user has blocked the other
 * person on another device, and the chat is still on this one.
 */
export type ReadOnlyReason = NotJoinedReason | 'removed' | 'dissolved' | 'readOnly' | 'blocked';

export function readOnlyReasonOf(
  { groups, myIdentity, blockedPeers }: Pick<AppState, 'groups' | 'myIdentity' | 'blockedPeers'>,
  contact: Contact,
): ReadOnlyReason | null {
  const { groupClosed, removedFromGroup, channelCreatorDid, channelAdmins } = contact;
  switch (conversationKind(contact)) {
    case 'group':
      if (groupClosed) return 'dissolved';
      return removedFromGroup ? 'removed' : whyNotJoined(groups, contact);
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
