/*
 * Shows a menu entry that opens the safety sheet for a contact. Its icon and title depend on
 * whether the store has a verified record for the contact's DID. Conversations that are not with a
 * person get no entry.
 */
import { ShieldCheck, ShieldQuestion } from 'lucide-react';
import { useApp, useStore } from '../foundation/app';
import { useT } from '../foundation/LocaleProvider';
import type { Contact } from '../foundation/records';
import { openSheet } from '../foundation/sheets';
import { conversationKind } from '../messaging/conversationKind';
import { verifiedRecordFor } from '../messaging/stored/contactStore';
import { MenuEntry } from '../ui';

export function SafetyMenuEntry({ contact }: { contact: Contact }) {
  const { did } = contact;
  const t = useT();
  const store = useStore();
  const isVerified = useApp((state) => verifiedRecordFor(state.verifiedPeers, did) !== undefined);
  // This return must stay below the hooks, because React needs the same hooks in each render.
  if (conversationKind(contact) !== 'person') return null;
  return (
    <MenuEntry
      icon={isVerified ? ShieldCheck : ShieldQuestion}
      title={t(isVerified ? 'sessionMenu.safetyOk' : 'sessionMenu.safety')}
      onPress={() => openSheet(store, 'safety', { did })}
    />
  );
}
