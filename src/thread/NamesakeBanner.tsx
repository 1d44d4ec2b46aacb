import { useMemo } from 'react';
import { useApp, useStore } from '../foundation/app';
import { didShortCode } from '../foundation/did';
import { contactDisplayName } from '../foundation/displayNames';
import { useT } from '../foundation/LocaleProvider';
import type { Contact } from '../foundation/records';
import { openSheet } from '../foundation/sheets';
import { hasNamesake } from '../messaging/contacts/namesakes';
import { Banner } from '../ui';

/**
 * Warns that another person has the same name as this contact. To tell the two apart, the user can give one of them a name of their own
 * choice.
 */
export function NamesakeBanner({ contact }: { contact: Contact }) {
  const t = useT();
  const store = useStore();
  const contacts = useApp((state) => state.contacts);
  const blockedPeers = useApp((state) => state.blockedPeers);
  const myIdentity = useApp((state) => state.myIdentity);
  const { did } = contact;
  const name = contactDisplayName(contact);
  const isShown = useMemo(
    () => hasNamesake({ contacts, blockedPeers, myIdentity }, did, name),
    [contacts, blockedPeers, myIdentity, did, name],
  );
  if (!isShown) return null;
  return (
    <Banner
      wide
      tone="warning"
      title={t('thread.namesakeTitle', { name })}
      action={{ label: t('thread.setRemark'), onPress: () => openSheet(store, 'remark', { did }) }}
    >
      {t('thread.namesake', { code: didShortCode(did).slice(0, 6) })}
    </Banner>
  );
}
