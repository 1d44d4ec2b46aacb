/** The name and the profile picture that are shown beside a message. */
import { isAgentDid } from '../../foundation/did';
import { contactDisplayName, displayNickname, senderDisplayName } from '../../foundation/displayNames';
import type { ChatMessage, Contact, Identity, MediaDescriptor } from '../../foundation/records';
import { translate } from '../../foundation/translate';
import { findContact } from '../../messaging/contactList';

export type SenderVisual = { name: string; avatarRef?: MediaDescriptor | null; emoji?: string };

type Thread = {
  contact: Contact;
  contacts: readonly Contact[];
  me: Identity | null;
  myAvatarPhoto: MediaDescriptor | null;
};

/**
 * The first case that fits decides: own messages, then agents, then chats with one person, and
 * group members last. Agents are checked before the kind of chat, so they have the robot emoji and
 * no picture in groups too.
 */
export function senderVisualFor(message: ChatMessage, { contact, contacts, me, myAvatarPhoto }: Thread): SenderVisual {
  if (message.isSelf)
    return { name: me ? displayNickname(me.nickname) : translate('common.me'), avatarRef: myAvatarPhoto };
  if (isAgentDid(message.senderDid)) return { name: senderDisplayName(message.senderDid, contacts, me), emoji: '🤖' };
  if (!contact.isGroup) return { name: contactDisplayName(contact), avatarRef: contact.avatarRef };
  // In a group, `contact` is the group itself, so the picture must come from the sender's own
  // entry. Without such an entry there is a name but no `avatarRef`.
  const sender = findContact(contacts, message.senderDid);
  return { name: senderDisplayName(message.senderDid, contacts, me), avatarRef: sender?.avatarRef };
}
