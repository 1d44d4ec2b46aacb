import { UserRound } from 'lucide-react';
import { useApp, useServices, useStore } from '../../foundation/app';
import { PERSON_DID, sameDid } from '../../foundation/did';
import { formatDisplayName } from '../../foundation/displayNames';
import { useT } from '../../foundation/LocaleProvider';
import { findContact } from '../../messaging/contactList';
import { isBlocked } from '../../messaging/contacts/blocklist';
import { addUnconfirmed } from '../../messaging/contacts/isConfirmedPeer';
import type { BodyProps } from './bodyProps';
import { CardFrame, CardLine } from './CardFrame';

/** Somebody is introduced. They are no friend by that: they hear of the user only from the user's first message. */
export function ContactCardBubble({ body: { did, nickname }, message }: BodyProps<'card_v1'>) {
  const t = useT();
  const store = useStore();
  const { threads } = useServices();
  const contact = useApp((state) => findContact(state.contacts, did));
  const isOffered = useApp(
    ({ myIdentity, blockedPeers }) =>
      !message.isSelf && PERSON_DID.test(did) && !sameDid(did, myIdentity?.did) && !isBlocked(blockedPeers, did),
  );
  const isKnown = contact !== undefined && !contact.unconfirmed;
  const name = formatDisplayName(nickname, did);

  function open() {
    store.set('contacts', (all) => addUnconfirmed(all, did, name));
    threads.openThread(did);
  }

  return (
    <CardFrame
      icon={<UserRound size={22} />}
      title={name}
      action={isOffered && !isKnown ? { label: t('bubble.addContact'), onPress: open } : undefined}
    >
      <CardLine code>{did}</CardLine>
      {isOffered && isKnown && <CardLine>{t('bubble.alreadyContact')}</CardLine>}
    </CardFrame>
  );
}
