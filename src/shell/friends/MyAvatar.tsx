import { useApp } from '../../foundation/app';
import { Avatar, useAvatarPhoto } from '../../ui';
import { useMyCard } from './useMyCard';

/** The newest photo that the user chose, also while it waits for its upload. */
export function MyAvatar({ size }: { size: number }) {
  const { name, did } = useMyCard();
  const src = useAvatarPhoto(useApp((state) => state.myWaitingPhoto ?? state.myAvatarPhoto));
  return <Avatar name={name} seed={did} src={src} size={size} />;
}
