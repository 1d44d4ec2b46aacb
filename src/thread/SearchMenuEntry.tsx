import { Search } from 'lucide-react';
import { useServices, useStore } from '../foundation/app';
import { sameDid } from '../foundation/did';
import { useT } from '../foundation/LocaleProvider';
import type { Contact } from '../foundation/records';
import { conversationKind } from '../messaging/conversationKind';
import { MenuEntry } from '../ui';

/** Where the header of a conversation has no room for its button, this is the way to search it. */
export function SearchMenuEntry({ contact }: { contact: Contact }) {
  const { did } = contact;
  const t = useT();
  const store = useStore();
  const { threads } = useServices();
  // Its header has nothing that would close the search.
  if (conversationKind(contact) === 'assistant') return null;
  function search() {
    const { inThread, activeContactDid } = store.get();
    // Opened anew, the conversation would forget what is being edited there.
    if (!inThread || !sameDid(activeContactDid, did)) threads.openThread(did);
    store.set('threadSearch', { did, query: '' });
  }
  return <MenuEntry icon={Search} title={t('thread.searchTitle')} onPress={search} />;
}
