import { LogOut } from 'lucide-react';
import { useRef } from 'react';
import { lastBackupAt } from '../../accounts/backup/lastBackupAt';
import { useServices, useStore } from '../../foundation/app';
import { useT } from '../../foundation/LocaleProvider';
import { openSheet } from '../../foundation/sheets';
import { SettingsRow } from '../../ui';
import { leaveDevice } from '../actions/leaveDevice';

export function SignOutRow() {
  const t = useT();
  const store = useStore();
  const services = useServices();

  /**
   * True while the app looks for undelivered messages and the last backup, which it mentions when it asks whether to sign out. Further
   * presses of the button are ignored until then.
   */
  const isLooking = useRef(false);

  async function signOut() {
    if (isLooking.current) return;
    isLooking.current = true;
    const text = [t('profile.signOutText'), await services.unheard.warning()].filter(Boolean).join('\n\n');
    const hasBackup = await lastBackupAt(store.get().myIdentity?.did ?? '').catch(() => 0);
    isLooking.current = false;
    const first = [
      { label: t('profile.signOutWords'), onPress: () => openSheet(store, 'recoveryWords', {}) },
      ...(hasBackup ? [] : [{ label: t('profile.signOutBackup'), onPress: () => openSheet(store, 'cloudBackup', {}) }]),
    ];
    const question = { title: t('profile.signOutTitle'), text, first, confirmLabel: t('common.logout'), danger: true };
    if (await services.overlays.confirm(question)) await leaveDevice({ store, services });
  }

  return <SettingsRow icon={<LogOut size={20} />} title={t('common.logout')} danger onPress={() => void signOut()} />;
}
