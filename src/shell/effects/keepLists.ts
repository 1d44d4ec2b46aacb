/** Stores friend requests and the blocklist when they change, and tells the service worker who is muted or blocked. */

import { deviceSettings } from '../../device/deviceSettings';
import type { App, AppState, Store } from '../../foundation/app';
import { normalizeDid } from '../../foundation/did';
import { contactDisplayName, displayNickname } from '../../foundation/displayNames';
import { syncContactsToServiceWorker } from '../../foundation/serviceWorkerContacts';
import { watch } from '../../foundation/watch';
import { type KeptList, keptLists } from '../../messaging/contacts/keptLists';

const SEND_CONTACTS_TO_SERVICE_WORKER_DELAY_MS = 400;

function keepList<K extends KeptList>(store: Store, name: K) {
  const save = keptLists[name] as (list: AppState[K], before: AppState[K]) => boolean;
  let before = store.get()[name];
  return watch(
    store,
    (state) => state[name],
    (list) => {
      save(list, before);
      before = list;
    },
  );
}

export function keepLists({ store }: App): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const tellWorker = () => {
    clearTimeout(timer);
    timer = setTimeout(() => {
      const { contacts, blockedPeers } = store.get();
      const people = contacts.filter((contact) => !contact.isAi && (!contact.isGroup || contact.muted));
      void syncContactsToServiceWorker([
        ...people.map((contact) => ({
          did: normalizeDid(contact.did),
          name: contactDisplayName(contact),
          muted: contact.muted === true,
        })),
        ...blockedPeers.map(({ did, name }) => ({ did, name: displayNickname(name), muted: true })),
      ]).catch(() => undefined);
    }, SEND_CONTACTS_TO_SERVICE_WORKER_DELAY_MS);
  };
  const undo = [
    keepList(store, 'friendReqs'),
    keepList(store, 'blockedPeers'),
    watch(store, (state) => state.contacts, tellWorker),
    watch(store, (state) => state.blockedPeers, tellWorker),
    deviceSettings.notificationPrivacy.subscribe(tellWorker),
  ];
  return () => {
    clearTimeout(timer);
    for (const stop of undo) stop();
  };
}
