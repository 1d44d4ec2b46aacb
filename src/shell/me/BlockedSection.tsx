import { Ban } from 'lucide-react';
import { Haptics } from '../../device/haptics';
import { useApp, useServices } from '../../foundation/app';
import { formatDisplayName } from '../../foundation/displayNames';
import { useT } from '../../foundation/LocaleProvider';
import { Avatar, Button, ListRow, SettingsSection } from '../../ui';

export function BlockedSection() {
  const t = useT();
  const { conversationActions } = useServices();
  const blocked = useApp((state) => state.blockedPeers);

  function unblock(did: string) {
    Haptics.light();
    conversationActions.unblockContact(did);
  }

  return (
    <SettingsSection
      id="blocked"
      icon={<Ban size={20} />}
      title={t('profile.blocked')}
      value={blocked.length || t('profile.blockedNone')}
      intro={t(blocked.length ? 'profile.blockedIntro' : 'profile.blockedEmpty')}
    >
      {blocked.map(({ did, name }) => (
        <ListRow
          key={did}
          avatar={<Avatar name={formatDisplayName(name, did)} seed={did} size={36} />}
          title={formatDisplayName(name, did)}
          actions={
            <Button small onClick={() => unblock(did)}>
              {t('profile.unblock')}
            </Button>
          }
        />
      ))}
    </SettingsSection>
  );
}
