/*
 * Collects a nickname and an optional photo and hands both to `handleCompleteProfile`. The typed
 * text, the chosen file, the error and the busy flag are local state, and the form itself only
 * reads the store. `PhotoField` reports an accepted file through `onChange`, and the form passes
 * that file back down for the preview. The button and the Enter key run the same `save`, which
 * checks the nickname first and calls `onSaved` only after the save has resolved.
 */
import { Camera } from 'lucide-react';
import { type DragEvent, useEffect, useState } from 'react';
import { Haptics } from '../../device/haptics';
import { useApp, useServices, useStore } from '../../foundation/app';
import { chooseFile, PICTURE_FILE_TYPES } from '../../foundation/chooseFile';
import { displayNickname, isDefaultNickname } from '../../foundation/displayNames';
import { errorMessageFor } from '../../foundation/errorMessageFor';
import { useT } from '../../foundation/LocaleProvider';
import { MAX_NICKNAME_LENGTH } from '../../foundation/nickname';
import { Avatar, Button, isEnter, TextField, useAvatarPhoto } from '../../ui';
import { handleCompleteProfile } from '../handleCompleteProfile';
import styles from './onboarding.module.css';

/** How long the keyboard of a phone takes to open. The form scrolls to its field after that. */
const ON_SCREEN_KEYBOARD_OPENING_TIME_MS = 180;

/** The form for the user's nickname and photo. Calls `onSaved` when both are saved. */
export function ProfileSetupForm({ submitLabel, onSaved }: { submitLabel: string; onSaved(): void }) {
  const t = useT();
  const store = useStore();
  const services = useServices();
  // The initializer runs on the first render only, so a later change of the stored nickname does
  // not disturb what the user is typing. Without an identity it is an empty string.
  const [initialNickname] = useState(() => store.get().myIdentity?.nickname.trim() ?? '');
  // A default nickname is not filled in, so the user sees the placeholder and has to enter a name.
  // A nickname of their own stays and can be edited.
  const [typed, setTyped] = useState(isDefaultNickname(initialNickname) ? '' : initialNickname);
  const [photo, setPhoto] = useState<File>();
  const [error, setError] = useState('');
  const [isBusy, setBusy] = useState(false);
  // The checks and the save use this trimmed text, while the field keeps what was typed: “ Ann ”
  // is saved as “Ann”, and a field with only spaces counts as empty.
  const nickname = typed.trim();

  // `undefined` takes the chosen photo away again. An error from an earlier save is cleared, as it
  // may have been about the previous photo.
  function choosePhoto(next: File | undefined) {
    setPhoto(next);
    setError('');
  }

  async function save() {
    // Enter in the text field also gets here while a save is running, so the state of the button
    // alone would not prevent a second save.
    if (isBusy) return;
    if (!nickname) return setError(t('onboarding.profileNickRequired'));
    if (isDefaultNickname(nickname)) return setError(t('onboarding.profileNickDefault'));
    setBusy(true);
    setError('');
    try {
      // If this rejects, the vibration and `onSaved` are skipped, and the form stays with its
      // input and an error message.
      await handleCompleteProfile({ store, services }, nickname, photo);
      Haptics.light();
      onSaved();
    } catch (failure) {
      setError(errorMessageFor(failure, 'profile.saveFail'));
    }
    // Reached after success and after failure, because the catch block does not throw again. If
    // the flag stayed set, the first line of `save` would refuse each further attempt.
    setBusy(false);
  }

  return (
    <>
      <PhotoField name={nickname || displayNickname(initialNickname)} photo={photo} onChange={choosePhoto} />
      {photo && (
        <Button small onClick={() => choosePhoto(undefined)}>
          {t('onboarding.profileNoPhoto')}
        </Button>
      )}
      <TextField
        label={t('profile.nickname')}
        placeholder={t('onboarding.profileNickPh')}
        maxLength={MAX_NICKNAME_LENGTH}
        autoComplete="nickname"
        autoFocus
        value={typed}
        onChange={(text) => {
          setTyped(text);
          setError('');
        }}
        onFocus={({ target }) =>
          setTimeout(
            () => target.scrollIntoView({ behavior: 'smooth', block: 'center' }),
            ON_SCREEN_KEYBOARD_OPENING_TIME_MS,
          )
        }
        onKeyDown={(event) => {
          if (isEnter(event)) void save();
        }}
        error={error}
      />
      <Button variant="primary" wide busy={isBusy && t('profile.processing')} onClick={() => void save()}>
        {submitLabel}
      </Button>
    </>
  );
}

/**
 * `onChange` takes no `undefined`: this button can only set or replace a photo. Removing one is
 * left to the separate button in the form.
 */
type PhotoFieldProps = { name: string; photo: File | undefined; onChange(photo: File): void };

/** A button that chooses the profile photo, also by drag and drop, and shows a preview. */
function PhotoField({ name, photo, onChange }: PhotoFieldProps) {
  const t = useT();
  const did = useApp((state) => state.myIdentity?.did);
  // The waiting photo goes before the avatar photo. Either is only the fallback for the preview of
  // a newly chosen file.
  const present = useAvatarPhoto(useApp((state) => state.myWaitingPhoto ?? state.myAvatarPhoto));
  const preview = usePreview(photo);
  const [isDragging, setDragging] = useState(false);

  async function choose() {
    // Without a file, the photo chosen before stays.
    const file = await chooseFile(PICTURE_FILE_TYPES);
    if (file) onChange(file);
  }
  // The first call fixes the new highlight state, the second handles the event. Browsers allow a
  // drop only if the default action of `dragover` is prevented, and on a drop this also keeps them
  // from opening the file.
  const drag = (isOver: boolean) => (event: DragEvent) => {
    event.preventDefault();
    event.stopPropagation();
    setDragging(isOver);
  };

  return (
    <button
      type="button"
      className={styles.photo}
      data-dragging={isDragging || undefined}
      onClick={() => void choose()}
      onDragOver={drag(true)}
      onDragLeave={drag(false)}
      onDrop={(event) => {
        // No `dragleave` follows a drop, so the highlight has to be switched off here.
        drag(false)(event);
        // Only the first of several files counts. It is undefined if something other than a file
        // was dropped, such as selected text.
        const file = event.dataTransfer.files[0];
        // Browsers leave the type empty if they do not recognize the file, so an empty type is let
        // through: “image/png” and “” pass, “text/plain” is ignored.
        if (file && (!file.type || file.type.startsWith('image/'))) onChange(file);
      }}
    >
      <span className={styles.face}>
        <Avatar name={name} seed={did} src={preview ?? present} size={72} />
        <span className={styles.badge}>
          <Camera size={14} aria-hidden="true" />
        </span>
      </span>
      {t('onboarding.profileAvatarHint')}
    </button>
  );
}

/** Returns an object URL for showing the chosen photo. It is released when the photo changes. */
function usePreview(photo: File | undefined): string | undefined {
  const [address, setAddress] = useState<string>();
  useEffect(() => {
    // The cleanup has already revoked the previous address, so it must not be shown any longer.
    // Until the new one is set, the avatar falls back to the present photo.
    setAddress(undefined);
    if (!photo) return;
    const made = URL.createObjectURL(photo);
    setAddress(made);
    // Runs when the photo changes and when the component unmounts. An address that is not revoked
    // keeps its file in memory as long as the page lives.
    return () => URL.revokeObjectURL(made);
  }, [photo]);
  return address;
}
