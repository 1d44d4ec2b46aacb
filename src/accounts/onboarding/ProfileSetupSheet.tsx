import { UserRound } from 'lucide-react';
import { useT } from '../../foundation/LocaleProvider';
import { Dialog } from '../../ui';
import styles from './onboarding.module.css';
import { ProfileSetupForm } from './ProfileSetupForm';

/** Asks whoever still goes by the name that the system gave them. It stays until they have one of their own. */
export function ProfileSetupSheet({ onClose }: { onClose(): void }) {
  const t = useT();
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
