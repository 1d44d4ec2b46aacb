import { Search } from 'lucide-react';
import { useServices, useStore } from '../foundation/app';
import { sameDid } from '../foundation/did';
import { useT } from '../foundation/LocaleProvider';
import type { Contact } from '../foundation/records';
import { conversationKind } from '../messaging/conversationKind';
import { MenuEntry } from '../ui';

/** The menu entry that opens the search in a conversation. Phones need it, because their narrow header has no room for a search button. */
export function SearchMenuEntry({ contact }: { contact: Contact }) {
  const { did } = contact;
  const t = useT();
  const store = useStore();
  const { threads } = useServices();
  // There is no search in a chat with an assistant: the header of such a chat has no search button, which is needed to close the search.
  if (conversationKind(contact) === 'assistant') return null;
  function search() {
    const { inThread, activeContactDid } = store.get();
    // Do not open the thread again if it is open already, because that would remove the line "New messages" above its unread messages.
    if (!inThread || !sameDid(activeContactDid, did)) threads.openThread(did);
    store.set('threadSearch', { did, query: '' });
  }
  return <MenuEntry icon={Search} title={t('thread.searchTitle')} onPress={search} />;
}
