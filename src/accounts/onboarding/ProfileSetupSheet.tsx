import { UserRound } from 'lucide-react';
import { useEffect } from 'react';
import { isDefaultNickname } from '../../foundation/displayNames';
import { useT } from '../../foundation/LocaleProvider';
import { PROFILE_KEY, ProfileStore } from '../../messaging/stored/profileStore';
import { Dialog } from '../../ui';
import styles from './onboarding.module.css';
import { ProfileSetupForm } from './ProfileSetupForm';

/** Asks for a nickname if the user still has the default one. The dialog cannot be closed without choosing one. */
export function ProfileSetupSheet({ onClose }: { onClose(): void }) {
  const t = useT();
  // Close this dialog if the user has chosen a nickname in another tab.
  useEffect(() => {
    const look = ({ key }: StorageEvent) => {
      if (key === PROFILE_KEY && !isDefaultNickname(ProfileStore.load().nickname ?? '')) onClose();
    };
    addEventListener('storage', look);
    return () => removeEventListener('storage', look);
  }, [onClose]);
  return (
    <Dialog
      head={<UserRound className={styles.icon} size={30} aria-hidden="true" />}
      title={t('onboarding.profileTitle')}
      text={t('onboarding.profileDesc')}
    >
      <ProfileSetupForm submitLabel={t('onboarding.profileSave')} onSaved={onClose} />
    </Dialog>
  );
}
