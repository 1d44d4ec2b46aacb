import { UserRound } from 'lucide-react';
import { useApp, useServices } from '../../foundation/app';
import { PERSON_DID_PATTERN, sameDid } from '../../foundation/did';
import { formatDisplayName } from '../../foundation/displayNames';
import { useT } from '../../foundation/LocaleProvider';
import { findContact } from '../../messaging/contactList';
import { isBlocked } from '../../messaging/contacts/blocklist';
import { requestTo } from '../../messaging/contacts/friendRequests';
import { stateOfRequest } from '../../messaging/wording/stateOfRequest';
import type { BodyProps } from './bodyProps';
import { CardFrame, CardLine } from './CardFrame';

/**
 * A contact card that somebody sent in a message. It does not make the person on the card a friend, but the user can send that person a
 * friend request.
 */
export function ContactCardBubble({ body: { did, nickname }, message }: BodyProps<'card_v1'>) {
  const t = useT();
  const { friendActions } = useServices();
  const contact = useApp((state) => findContact(state.contacts, did));
  const isOffered = useApp(
    ({ myIdentity, blockedPeers }) =>
      !message.isSelf &&
      PERSON_DID_PATTERN.test(did) &&
      !sameDid(did, myIdentity?.did) &&
      !isBlocked(blockedPeers, did),
  );
  const isKnown = contact !== undefined && !contact.unconfirmed;
  // The friend request that the user has sent to the person on the card, if that person has not answered it yet.
  const asked = useApp((state) => requestTo(state.friendReqs, did));
  const name = formatDisplayName(nickname, did);
  const ask = () => void friendActions.sendFriendRequest(did, name, 'chat');

  return (
    <CardFrame
      icon={<UserRound size={22} />}
      title={name}
      action={isOffered && !isKnown && !asked ? { label: t('bubble.addContact'), onPress: ask } : undefined}
    >
      <CardLine code>{did}</CardLine>
      {isOffered && (isKnown || asked) && (
        <CardLine>{t(asked ? stateOfRequest(asked) : 'bubble.alreadyContact')}</CardLine>
      )}
    </CardFrame>
  );
}
