import { Camera } from 'lucide-react';
import { type DragEvent, useEffect, useEffectEvent, useState } from 'react';
import { Haptics } from '../../device/haptics';
import { useApp, useServices, useStore } from '../../foundation/app';
import { chooseFile, PICTURE_FILE_TYPES } from '../../foundation/chooseFile';
import { errorMessageFor } from '../../foundation/errorMessageFor';
import { useT } from '../../foundation/LocaleProvider';
import { MyAvatar } from '../friends/MyAvatar';
import { useMyCard } from '../friends/useMyCard';
import { useIsWide } from '../home/useIsWide';
import styles from './ProfileHero.module.css';

const IGNORE_PICTURES_PASTED_INTO_FIELDS_SELECTOR = 'input, textarea, [contenteditable]';

/** The user's photo and name, as others see them. A new photo can be chosen, dragged here or pasted, and shows at once, even offline. */
export function ProfileHero() {
  const t = useT();
  const store = useStore();
  const { profilePhoto, overlays } = useServices();
  const { layers } = overlays;
  const { name, quorId } = useMyCard();
  const isWide = useIsWide();
  const isUploading = useApp((state) => state.myWaitingPhoto !== null && state.gatewayStatus === 'ok');
  const [isDragging, setDragging] = useState(false);
  const [error, setError] = useState('');

  async function use(file: File | null | undefined) {
    if (!file) return;
    if (file.type && !file.type.startsWith('image/')) return setError(t('me.notPicture'));
    setError('');
    try {
      await profilePhoto.choose(file);
      Haptics.light();
    } catch (failure) {
      setError(errorMessageFor(failure, 'profile.avatarFail'));
    }
  }

  const paste = useEffectEvent((event: ClipboardEvent) => {
    // Ignore a pasted picture if it is meant for an open sheet, or for the conversation that wide screens show beside the Me tab.
    if (layers.depth() > 0 || layers.isCovering() || (isWide && store.get().inThread)) return;
    if (event.target instanceof Element && event.target.closest(IGNORE_PICTURES_PASTED_INTO_FIELDS_SELECTOR)) return;
    const picture = [...(event.clipboardData?.files ?? [])].find(({ type }) => type.startsWith('image/'));
    if (!picture) return;
    event.preventDefault();
    void use(picture);
  });
  useEffect(() => {
    const onPaste = (event: ClipboardEvent) => paste(event);
    addEventListener('paste', onPaste);
    return () => removeEventListener('paste', onPaste);
  }, []);

  const drag = (isOver: boolean) => (event: DragEvent) => {
    event.preventDefault();
    event.stopPropagation();
    setDragging(isOver);
  };

  async function choose() {
    Haptics.light();
    await use(await chooseFile(PICTURE_FILE_TYPES));
  }

  const hint = isDragging
    ? t('me.dropPhoto')
    : isUploading
      ? t('profile.avatarUploading')
      : quorId
        ? t('me.photoHint', { id: quorId })
        : t('profile.avatarHint');
  return (
    <>
      <button
        type="button"
        className={styles.hero}
        data-dragging={isDragging || undefined}
        // Ignore the second tap of a double tap, which would open a second file chooser.
        onClick={({ detail }) => detail < 2 && void choose()}
        onDragOver={drag(true)}
        onDragLeave={drag(false)}
        onDrop={(event) => {
          drag(false)(event);
          void use(event.dataTransfer.files[0]);
        }}
      >
        <span className={styles.photo}>
          <MyAvatar size={64} />
          <span className={styles.badge}>
            <Camera size={13} aria-hidden="true" />
          </span>
        </span>
        <span className={styles.text}>
          <strong>{name}</strong>
          <span>{hint}</span>
        </span>
      </button>
      {error && (
        <p role="alert" className={styles.error}>
          {error}
        </p>
      )}
    </>
  );
}
