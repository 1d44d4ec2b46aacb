/*
 * Shows a group's photo, name and announcement, with controls to change them while the group is
 * open. The photo and the name each run their request through their own useChange, so one being
 * busy does not block the other. A new photo is sent as soon as it is chosen or dropped, whereas a
 * new name is first edited as a draft and sent with Enter or the save button.
 */
import { Camera, Pencil } from 'lucide-react';
import { type DragEvent, type KeyboardEvent, useState } from 'react';
import { Haptics } from '../../device/haptics';
import { useServices } from '../../foundation/app';
import { chooseFile, PICTURE_FILE_TYPES } from '../../foundation/chooseFile';
import { useT } from '../../foundation/LocaleProvider';
import { MAX_GROUP_NAME_LENGTH } from '../../protocol/groups/groupPayloads';
import { Button, ContactAvatar, classes, isEnter, SettingsRow, TextField } from '../../ui';
import { GroupNoticeBox } from './GroupNoticeBox';
import styles from './GroupProfileSection.module.css';
import { useChange } from './GroupSheet';
import { useEditor } from './useEditor';
import type { GroupInfo, OpenGroup } from './useGroupInfo';

/** The photo, name and announcement of a group. Every member can try to change them, and is told if they may not. */
export function GroupProfileSection({ info }: { info: GroupInfo }) {
  const t = useT();
  // This check also narrows info to OpenGroup, the type that PhotoButton and NameRow require.
  if (info.status === 'open')
    return (
      <>
        <PhotoButton info={info} />
        <NameRow info={info} />
        <GroupNoticeBox info={info} />
      </>
    );
  // In every other status the photo and name are plain content that cannot be pressed. The
  // announcement is left out as well while the status is 'asked'.
  return (
    <>
      <div className={styles.photo}>
        <PhotoAndName info={info} hint={t('group.avatarLabel')} />
      </div>
      {info.status !== 'asked' && <GroupNoticeBox info={info} />}
    </>
  );
}

const PhotoAndName = ({ info: { contact, name }, hint }: { info: GroupInfo; hint: string }) => (
  <>
    <ContactAvatar contact={contact} size={52} />
    <span className={styles.who}>
      <strong>{name}</strong>
      <small>{hint}</small>
    </span>
  </>
);

/** The group's photo. The user can tap it to choose another one, or drag a picture onto it. */
function PhotoButton({ info }: { info: OpenGroup }) {
  const t = useT();
  const { groupActions } = useServices();
  const [isBusy, change] = useChange('group.avatarFail');
  const [isOver, setOver] = useState(false);

  // Both ways of getting a file end here. Without a file, nothing is started.
  const take = (file: File | null | undefined) =>
    file && void change(() => groupActions.handleGroupAvatarFile(info.groupId, file), 'light');

  function choose() {
    Haptics.light();
    // The button is only marked as aria-disabled, so it still receives clicks while a photo is
    // being sent. This check keeps the file chooser from opening then.
    if (!isBusy) void chooseFile(PICTURE_FILE_TYPES).then(take);
  }

  function onDrop(event: DragEvent) {
    // Without this, the browser would handle the drop itself and could open the picture in place
    // of the app.
    event.preventDefault();
    setOver(false);
    // Takes the first file if several are dropped.
    const [file] = event.dataTransfer.files;
    // Accepts image types and also an empty type, which browsers report if they do not recognise a
    // file. So "image/png" and "" pass, while "application/pdf" is ignored. A drop during a
    // running change gets through here, but useChange ignores it.
    if (file && /^(image\/|$)/.test(file.type)) take(file);
  }

  return (
    <button
      type="button"
      className={classes(styles.photo, isOver && !isBusy && styles.over)}
      aria-disabled={isBusy || undefined}
      onClick={choose}
      onDragOver={(event) => {
        // A browser only fires the drop event on an element that cancels dragover.
        event.preventDefault();
        setOver(true);
      }}
      onDragLeave={() => setOver(false)}
      onDrop={onDrop}
    >
      <PhotoAndName info={info} hint={t(isBusy ? 'group.avatarUploading' : 'group.avatarHint')} />
      <Camera size={18} aria-hidden="true" />
    </button>
  );
}

function NameRow({ info: { groupId, name } }: { info: OpenGroup }) {
  const t = useT();
  const { groupActions } = useServices();
  const [isBusy, change] = useChange('group.renameFail');
  const { frame, text, setText, open, close } = useEditor(name);

  async function save() {
    const next = text?.trim() ?? '';
    // An empty or unchanged name closes the editor without a request. With the name "Team", the
    // draft " Team " is trimmed to "Team" and counts as unchanged.
    if (!next || next === name) return close();
    // If the change fails, the editor stays open with the draft, so the user can try again.
    if (await change(() => groupActions.handleRenameGroup(groupId, next), 'light')) close();
  }

  function onKeyDown(event: KeyboardEvent) {
    if (isEnter(event)) void save();
    // Other keys go on to the text field. Escape during an input method's composition only
    // concerns that composition.
    if (event.key !== 'Escape' || event.nativeEvent.isComposing) return;
    // Escape closes only the editor, not the whole sheet.
    event.preventDefault();
    close();
  }

  return (
    <div ref={frame} className={styles.row}>
      {text === null ? (
        <SettingsRow
          title={t('group.nameLabel')}
          value={name}
          icon={<Pencil size={20} />}
          chevron={false}
          onPress={() => {
            Haptics.light();
            open();
          }}
        />
      ) : (
        <div className={styles.editor}>
          <TextField
            label={t('group.nameLabel')}
            value={text}
            onChange={setText}
            maxLength={MAX_GROUP_NAME_LENGTH}
            onKeyDown={onKeyDown}
            autoFocus
          />
          <Button variant="primary" busy={isBusy && '…'} onClick={() => void save()}>
            {t('common.save')}
          </Button>
        </div>
      )}
    </div>
  );
}
