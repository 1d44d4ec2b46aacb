import { useApp } from '../../foundation/app';
import { sameDid } from '../../foundation/did';
import type { Did } from '../../foundation/records';
import { findContact } from '../../messaging/contactList';
import { Avatar, useAvatarPhoto } from '../../ui';

/** The avatar of a group member, who need not be a contact of the user. */
export function MeetingAvatar({ did, name, size }: { did: Did; name: string; size: number }) {
  const photo = useApp((state) =>
    sameDid(state.myIdentity?.did, did) ? state.myAvatarPhoto : findContact(state.contacts, did)?.avatarRef,
  );
  return <Avatar name={name} seed={did} src={useAvatarPhoto(photo)} size={size} />;
}
