import { isChannelDid } from '../foundation/did';
import { contactDisplayName } from '../foundation/displayNames';
import type { Contact } from '../foundation/records';
import { Avatar } from './Avatar';
import { useAvatarPhoto } from './shownMedia';

export type ContactAvatarProps = {
  contact: Contact;
  /** The avatar's width and height in px. */
  size?: number;
  /** Whether the contact is online. The avatar then has a dot, except for groups, channels and the assistant. */
  online?: boolean;
};

/** The avatar of a person, a group, a channel or the assistant. */
export function ContactAvatar({ contact, size, online }: ContactAvatarProps) {
  const { did, isGroup, isAi, avatarRef, avatarEmoji } = contact;
  const isChannel = isChannelDid(did);
  const emoji = isAi ? '🤖' : isGroup ? '👥' : isChannel ? '📢' : null;
  return (
    <Avatar
      name={contactDisplayName(contact)}
      seed={did}
      src={useAvatarPhoto(isAi ? null : avatarRef)}
      emoji={emoji && (avatarEmoji || emoji)}
      size={size}
      online={online && !emoji}
      group={isGroup || isChannel}
    />
  );
}
