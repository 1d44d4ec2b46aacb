/** What another tab does to the conversation that is open here: it sends the draft, or deletes the chat. */
import type { App } from '../../foundation/app';
import { findContact } from '../../messaging/contactList';
import { emptyComposer } from '../../messaging/state';
import { draftFor } from '../../messaging/stored/historyStore';

export function followOpenThread({ store, services }: App): () => void {
  let last = store.get();
  return store.subscribe(() => {
    const before = last;
    last = store.get();
    const { composer, drafts, contacts, inThread, activeContactDid } = last;
    if (drafts !== before.drafts && composer.did && !composer.editing) {
      const [old, text] = [before.drafts, drafts].map((all) => draftFor(all, composer.did));
      // Unless somebody is writing here.
      if (text !== old && composer.text === old) store.set('composer', (now) => ({ ...now, text: text! }));
    }
    const isThere = (all: typeof contacts) => findContact(all, activeContactDid) !== undefined;
    if (!inThread || contacts === before.contacts || !isThere(before.contacts) || isThere(contacts)) return;
    // Or what stood there would come back as a draft.
    store.set('composer', emptyComposer);
    services.threads.exitThreadView();
  });
}
