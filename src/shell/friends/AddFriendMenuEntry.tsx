import { UserPlus } from 'lucide-react';
import { useServices } from '../../foundation/app';
import { useT } from '../../foundation/LocaleProvider';
import type { Contact } from '../../foundation/records';
import { useCanAddFriend } from '../../messaging/contacts/useCanAddFriend';
import { MenuEntry } from '../../ui';

export function AddFriendMenuEntry({ contact }: { contact: Contact }) {
  const t = useT();
  const { friendActions } = useServices();
  const canAdd = useCanAddFriend(contact);
  if (!canAdd) return null;
  return (
    <MenuEntry
      icon={UserPlus}
      title={t('chats.addFriendCta')}
      onPress={() => void friendActions.sendFriendRequest(contact.did, contact.name, 'chat')}
    />
  );
}
