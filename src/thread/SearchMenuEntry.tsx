import { Search } from 'lucide-react';
import { useServices, useStore } from '../foundation/app';
import { sameDid } from '../foundation/did';
import { useT } from '../foundation/LocaleProvider';
import type { Contact } from '../foundation/records';
import { conversationKind } from '../messaging/conversationKind';
import { MenuEntry } from '../ui';

/** The menu entry that searches a conversation. On phones there is no room for the search button in the header. */
export function SearchMenuEntry({ contact }: { contact: Contact }) {
  const { did } = contact;
  const t = useT();
  const store = useStore();
  const { threads } = useServices();
  // A chat with an assistant cannot be searched, because its header has no button that could close the search.
  if (conversationKind(contact) === 'assistant') return null;
  function search() {
    const { inThread, activeContactDid } = store.get();
    // Do not open a thread that is open already, because that would remove the line above its unread messages.
    if (!inThread || !sameDid(activeContactDid, did)) threads.openThread(did);
    store.set('threadSearch', { did, query: '' });
  }
  return <MenuEntry icon={Search} title={t('thread.searchTitle')} onPress={search} />;
}
