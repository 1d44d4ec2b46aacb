/*
 * Puts the transfer settings into a section of the settings list. The panel inside loads its code
 * and texts on demand through `TransferPanel`.
 */
import { ArrowLeftRight } from 'lucide-react';
import { useT } from '../../foundation/LocaleProvider';
import { SettingsSection } from '../../ui';
import { TransferPanel } from './TransferPanel';

export function TransferSection() {
  const t = useT();
  return (
    <SettingsSection
      id="account"
      icon={<ArrowLeftRight size={20} />}
      title={t('profile.accountTransfer')}
      value={t('profile.keepNumber')}
    >
      <TransferPanel />
    </SettingsSection>
  );
}
