import { useApp, useServices } from '../../foundation/app';
import { useT } from '../../foundation/LocaleProvider';
import { Banner } from '../../ui';
import { Notice } from './Notice';

/** Shown above all screens while the disk is full. Its button opens the storage settings, where the user can delete files. */
export function FullDiskBanner() {
  const t = useT();
  const { threads } = useServices();
  const isFull = useApp((state) => state.isDiskFull);
  const isThere = useApp((state) => state.activeTab === 'profile' && state.settingsSection === 'storage');
  if (!isFull) return null;
  const makeRoom = () => threads.openTab('profile', 'storage');
  return (
    <Notice>
      <Banner
        wide
        tone="danger"
        title={t('shell.diskFull')}
        action={isThere ? undefined : { label: t('shell.makeRoom'), onPress: makeRoom }}
      >
        {t('shell.diskFullBody')}
      </Banner>
    </Notice>
  );
}
