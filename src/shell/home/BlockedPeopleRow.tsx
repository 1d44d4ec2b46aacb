import { Ban } from 'lucide-react';
import { useState } from 'react';
import { useApp, useServices } from '../../foundation/app';
import { formatDisplayName } from '../../foundation/displayNames';
import { useT } from '../../foundation/LocaleProvider';
import { Avatar, Button, ListRow, SettingsRow } from '../../ui';

export function BlockedPeopleRow() {
  const t = useT();
  const { conversationActions } = useServices();
  const blocked = useApp((state) => state.blockedPeers);
  const [isOpen, setOpen] = useState(false);
  return (
    <SettingsRow
      icon={<Ban size={20} />}
      title={t('profile.blocked')}
      text={isOpen && t(blocked.length ? 'profile.blockedIntro' : 'profile.blockedEmpty')}
      value={blocked.length || t('profile.blockedNone')}
      onPress={() => setOpen(!isOpen)}
    >
      {isOpen &&
        blocked.length > 0 &&
        blocked.map(({ did, name }) => (
          <ListRow
            key={did}
            avatar={<Avatar name={formatDisplayName(name, did)} seed={did} size={36} />}
            title={formatDisplayName(name, did)}
            actions={
              <Button small onClick={() => conversationActions.unblockContact(did)}>
                {t('profile.unblock')}
              </Button>
            }
          />
        ))}
    </SettingsRow>
  );
}
