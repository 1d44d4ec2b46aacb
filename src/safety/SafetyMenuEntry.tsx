import { ShieldCheck, ShieldQuestion } from 'lucide-react';
import { useApp, useStore } from '../foundation/app';
import { isChannelDid } from '../foundation/did';
import { useT } from '../foundation/LocaleProvider';
import type { Contact } from '../foundation/records';
import { openSheet } from '../foundation/sheets';
import { verifiedRecordFor } from '../messaging/stored/contactStore';
import { MenuEntry } from '../ui';

export function SafetyMenuEntry({ contact: { did, isAi, isGroup } }: { contact: Contact }) {
  const t = useT();
  const store = useStore();
  const isVerified = useApp((state) => verifiedRecordFor(state.verifiedPeers, did) !== undefined);
  if (isAi || isGroup || isChannelDid(did)) return null;
  return (
    <MenuEntry
      icon={isVerified ? ShieldCheck : ShieldQuestion}
      title={t(isVerified ? 'sessionMenu.safetyOk' : 'sessionMenu.safety')}
      onPress={() => openSheet(store, 'safety', { did })}
    />
  );
}
