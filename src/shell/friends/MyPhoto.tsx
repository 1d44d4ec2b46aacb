/*
 * Shows the user's picture as a button that lets them replace it. The chosen file goes to the
 * profilePhoto service, and the new picture comes back through the app state, not through state of
 * this component.
 */
import { Camera } from 'lucide-react';
import { Haptics } from '../../device/haptics';
import { useApp, useServices } from '../../foundation/app';
import { chooseFile, PICTURE_FILES } from '../../foundation/chooseFile';
import { errorMessageFor } from '../../foundation/errorMessageFor';
import { useT } from '../../foundation/LocaleProvider';
import { Avatar, useAvatarPhoto } from '../../ui';
import styles from './MyPhoto.module.css';
import type { MyCard } from './useMyCard';

/** The user's own picture. A press chooses another one, which shows at once, with or without a connection. */
export function MyPhoto({ card: { name, did } }: { card: MyCard }) {
  const t = useT();
  const { profilePhoto, toast } = useServices();
  // The waiting photo comes first, so a new choice replaces the old picture before it is uploaded.
  const src = useAvatarPhoto(useApp((state) => state.myWaitingPhoto ?? state.myAvatarPhoto));

  async function choose() {
    Haptics.light();
    const file = await chooseFile(PICTURE_FILES);
    // Without a file there is nothing to change, so no message appears.
    if (!file) return;
    await profilePhoto.choose(file).catch((error) => toast(errorMessageFor(error, 'profile.avatarFail')));
  }

  // The camera icon is hidden from screen readers, so this text names the button.
  const label = t('profile.avatarHint');
  return (
    <button type="button" className={styles.photo} aria-label={label} title={label} onClick={() => void choose()}>
      <Avatar name={name} seed={did} src={src} size={56} />
      <span className={styles.mark}>
        <Camera size={13} aria-hidden="true" />
      </span>
    </button>
  );
}
