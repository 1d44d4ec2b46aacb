import { useApp } from '../../foundation/app';
import { Avatar, useAvatarPhoto } from '../../ui';
import { useMyCard } from './useMyCard';

/** The user's own photo, even before it is uploaded. */
export function MyAvatar({ size }: { size: number }) {
  const { name, did } = useMyCard();
  const src = useAvatarPhoto(useApp((state) => state.myWaitingPhoto ?? state.myAvatarPhoto));
  return <Avatar name={name} seed={did} src={src} size={size} />;
}
