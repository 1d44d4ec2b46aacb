import { AtSign, Check, Copy, Pencil } from 'lucide-react';
import { useState } from 'react';
import { changeNickname } from '../../accounts/changeNickname';
import { Haptics } from '../../device/haptics';
import { useApp, useServices, useStore } from '../../foundation/app';
import { displayNickname } from '../../foundation/displayNames';
import { errorMessageFor } from '../../foundation/errorMessageFor';
import { useT } from '../../foundation/LocaleProvider';
import { MAX_NICKNAME_LENGTH } from '../../foundation/nickname';
import { Button, isEnter, SettingsRow, TextField, useCopy, useEscape } from '../../ui';
import { useMyCard } from '../friends/useMyCard';
import styles from './AccountRows.module.css';

const COPIED_NOTICE_DURATION_MS = 2_000;
const MAX_SHOWN_DID_LENGTH = 8;

export function NicknameRow() {
  const t = useT();
  const name = useApp((state) => displayNickname(state.myIdentity?.nickname ?? ''));
  const [isEditing, setEditing] = useState(false);

  function toggle() {
    Haptics.light();
    setEditing(!isEditing);
  }

  return (
    <SettingsRow
      icon={<Pencil size={20} />}
      title={t('profile.nickname')}
      value={name}
      expanded={isEditing}
      onPress={toggle}
    >
      {isEditing && <NicknameEditor shown={name} onDone={() => setEditing(false)} />}
    </SettingsRow>
  );
}

function NicknameEditor({ shown, onDone }: { shown: string; onDone(): void }) {
  const t = useT();
  const store = useStore();
  const services = useServices();
  const [typed, setTyped] = useState(shown);
  const [error, setError] = useState('');
  const [isBusy, setBusy] = useState(false);
  useEscape(onDone);

  async function save() {
    const name = typed.trim();
    if (!name) return setError(t('profile.nameRequired'));
    if (name === shown) return onDone();
    setBusy(true);
    try {
      await changeNickname({ store, services }, name);
      Haptics.light();
      onDone();
    } catch (failure) {
      setError(errorMessageFor(failure, 'profile.saveFail'));
      setBusy(false);
    }
  }

  return (
    <div className={styles.editor}>
      <TextField
        label={t('profile.nickname')}
        hideLabel
        placeholder={t('profile.nicknamePh')}
        maxLength={MAX_NICKNAME_LENGTH}
        value={typed}
        onChange={setTyped}
        onKeyDown={(event) => {
          if (isEnter(event)) void save();
        }}
        error={error}
        autoFocus
      />
      <Button variant="primary" busy={isBusy && t('profile.processing')} onClick={() => void save()}>
        {t('common.save')}
      </Button>
    </div>
  );
}

/** Shows the handle by which others find the user. A tap copies it. */
export function QuorIdRow() {
  const t = useT();
  const { quorId, code } = useMyCard();
  const [isCopied, copy] = useCopy(COPIED_NOTICE_DURATION_MS);
  return (
    <SettingsRow
      icon={<AtSign size={20} />}
      title={t('profile.quorIdAccount')}
      value={
        <span className={styles.id}>
          {quorId ? code : code.slice(0, MAX_SHOWN_DID_LENGTH)}
          {isCopied ? (
            <Check size={16} role="img" aria-label={t('addFriend.copied')} />
          ) : (
            <Copy size={16} aria-hidden="true" />
          )}
        </span>
      }
      chevron={false}
      onPress={() => copy(code)}
    />
  );
}
