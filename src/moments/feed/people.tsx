/**
 * Names and photos of people in the feed. For contacts, these are the same as everywhere in the app, and for other people those in the
 * post.
 */
import { useApp } from '../../foundation/app';
import { contactByDid } from '../../foundation/contactByDid';
import { sameDid } from '../../foundation/did';
import { contactDisplayName, didFallbackName, displayNickname, strangerName } from '../../foundation/displayNames';
import { useT } from '../../foundation/LocaleProvider';
import type { Did, MediaDescriptor } from '../../foundation/records';
import { selectNamed } from '../../messaging/selectNamed';
import { Avatar, useAvatarPhoto } from '../../ui';

export function useNames(): (did: Did, given?: string) => string {
  const t = useT();
  const named = useApp(selectNamed);
  const me = useApp((state) => state.myIdentity?.did);
  return (did, given) => {
    if (sameDid(did, me)) return t('moments.me');
    const known = contactByDid(named, did);
    if (known) return contactDisplayName(known);
    return given ? displayNickname(strangerName(given)) : didFallbackName(did);
  };
}

type Props = { did: Did; name: string; photo?: MediaDescriptor; size: number };

/** Prefers the person's current photo to the one that was sent with the post. */
export function PersonAvatar({ did, name, photo, size }: Props) {
  const me = useApp((state) => (sameDid(did, state.myIdentity?.did) ? state.myIdentity : null));
  const current = useApp((state) =>
    me ? (state.myWaitingPhoto ?? state.myAvatarPhoto) : contactByDid(state.contacts, did)?.avatarRef,
  );
  return <Avatar name={me?.nickname || name} seed={did} src={useAvatarPhoto(current ?? photo)} size={size} />;
}
