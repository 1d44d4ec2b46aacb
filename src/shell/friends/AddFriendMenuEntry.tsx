import { UserPlus } from 'lucide-react';
import { useApp, useServices } from '../../foundation/app';
import { sameDid } from '../../foundation/did';
import { useT } from '../../foundation/LocaleProvider';
import type { Contact } from '../../foundation/records';
import { conversationKind } from '../../messaging/conversationKind';
import { MenuEntry } from '../../ui';

/** For somebody who is no friend, such as after unblocking them. A request that is under way has its own strip in the conversation. */
export function AddFriendMenuEntry({ contact }: { contact: Contact }) {
  const t = useT();
  const { friendActions } = useServices();
  const { did, name, unconfirmed } = contact;
  const isUnderway = useApp((state) => state.friendReqs.some((request) => sameDid(request.did, did)));
  if (conversationKind(contact) !== 'person' || !unconfirmed || isUnderway) return null;
  return (
    <MenuEntry
      icon={UserPlus}
      title={t('chats.addFriendCta')}
      onPress={() => void friendActions.sendFriendRequest(did, name, 'chat')}
    />
  );
}
