/**
 * Creates the services of messaging, for the app and for simulated users in tests. The services for received messages and for scheduled
 * ones are created elsewhere, by the features `receiving` and `schedule`.
 */
import type { Kv } from '../device/kv';
import { privateFiles } from '../device/privateFiles';
import { StorageQuota } from '../device/storageQuota';
import type { Services, Store } from '../foundation/app';
import type { SharedClock } from '../foundation/clock';
import type { MessageId } from '../foundation/records';
import { openSheet } from '../foundation/sheets';
import { createAttachments } from './media/attachments';
import { createMediaCache } from './media/mediaCache';
import { createMediaFiles } from './media/mediaFiles';
import { createMediaOutbox } from './media/mediaOutbox';
import { createProfilePhoto } from './media/profilePhoto';
import { createMessageOutbox } from './sending/messageOutbox';
import { createMessageSender } from './sending/messageSender';
import { createNetworkWatchdog, type NetworkDeps } from './sending/networkWatchdog';
import { createOutboxSync } from './sending/outboxSync';
import { createSendControl } from './sending/sendControl';
import { createSendRateLimiter } from './sending/sendRateLimiter';
import type { ContactStore } from './stored/contactStore';
import { createHistoryStore } from './stored/historyStore';
import { createStateSaver } from './stored/stateSaver';

export type MessagingDeps = {
  store: Store;
  /** All services of the app. They look each other up here when they are called. */
  services: Services;
  kv: Kv;
  contactStore: ContactStore;
  now(): number;
  clock: Pick<SharedClock, 'isKnown' | 'onKnown' | 'whenKnown'>;
  nextMessageId(): MessageId;
  network: Omit<NetworkDeps, 'now'>;
  /** Browser locks, so that two tabs never send the same message at the same time. */
  locks?: LockManager;
};

/** The code that draws photos is loaded on demand, because it is only needed when a picture was chosen. */
const drawing = () => import('./media/prepareFile');

export function createMessaging({ kv, locks, contactStore, network, ...common }: MessagingDeps) {
  const { store, services, now } = common;
  const historyStore = createHistoryStore({ kv, contactStore, now });
  historyStore.onQuotesEmptied((did, isGone) => {
    const emptied = services.messageOutbox.emptyQuotes(did, isGone);
    emptied.catch((error) => console.warn('[MessageOutbox] still quotes what is gone', error));
  });
  return {
    historyStore,
    stateSaver: createStateSaver({ store, historyStore }),

    sendRateLimiter: createSendRateLimiter(),
    networkWatchdog: createNetworkWatchdog({ ...network, now }),
    messageOutbox: createMessageOutbox({ ...common, kv, locks }),
    outboxSync: createOutboxSync(common),
    sendControl: createSendControl(common),
    messageSender: createMessageSender({
      ...common,
      stopTyping: () => services.peerSignals.stopTypingSignal(),
      sendEdit: (...edit) => services.messageActions.sendEdit(...edit),
      quote: (...name) => services.messageActions.quote(...name),
    }),

    mediaCache: createMediaCache({
      kv,
      now,
      files: privateFiles('media-cache'),
      estimate: StorageQuota.estimate,
      mayGo: () => services.mediaFiles.mayGo(),
      ownNames: () => services.mediaFiles.ownNames(),
    }),
    mediaFiles: createMediaFiles(common),
    mediaOutbox: createMediaOutbox({
      ...common,
      kv,
      locks,
      prepare: async (file) => (await drawing()).prepareFile(file),
    }),
    attachments: createAttachments({
      ...common,
      offerLarge: (did, files) => openSheet(store, 'offerFiles', { did, files }),
    }),
    profilePhoto: createProfilePhoto({ ...common, kv, prepare: async (file) => (await drawing()).prepareAvatar(file) }),
  };
}
