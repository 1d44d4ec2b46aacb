/** Creates all services that process deliveries and answer their senders. */
import type { Services, Store } from '../../foundation/app';
import type { SharedClock } from '../../foundation/clock';
import type { fetchWithTimeout } from '../../foundation/fetchWithTimeout';
import type { MessageId } from '../../foundation/records';
import { createDeliveryQueue } from './deliveryQueue';
import { createInboundControls } from './inboundControls';
import { createInboundDispatcher } from './inboundDispatcher';
import { createInboundMessages } from './inboundMessages';
import { createOtherDevice, type OtherDeviceRecord } from './otherDevice';
import { createOtherTabs } from './otherTabs';
import { createOwnKeys, type PublishedRecord } from './ownKeys';
import { createPeerSignals } from './peerSignals';
import { createPresenceGuard } from './presenceGuard';
import { createReceipts } from './receipts';
import { createSessionRecovery } from './sessionRecovery';
import { createUndecryptedEnvelopes } from './undecryptedEnvelopes';
import { createUnread } from './unread';

export { createIntroduction } from './introduction';

type Deps = {
  store: Store;
  services: Services;
  now(): number;
  clock: Pick<SharedClock, 'isKnown' | 'isSure'>;
  nextMessageId(): MessageId;
  fetch: typeof fetchWithTimeout;
  otherDeviceRecord?: OtherDeviceRecord;
  publishedRecord?: PublishedRecord;
};

export const createReceiving = (deps: Deps) => ({
  presenceGuard: createPresenceGuard(deps),
  otherDevice: createOtherDevice(deps),
  ownKeys: createOwnKeys(deps),
  sessionRecovery: createSessionRecovery(deps),
  otherTabs: createOtherTabs(deps),
  deliveryQueue: createDeliveryQueue(deps),
  inboundDispatcher: createInboundDispatcher(deps),
  inboundControls: createInboundControls(deps),
  inboundMessages: createInboundMessages(deps),
  unread: createUnread(deps),
  undecryptedEnvelopes: createUndecryptedEnvelopes((deliveryIds) =>
    deps.services.session?.gateway.confirmSaved(deliveryIds),
  ),
  receipts: createReceipts(deps),
  peerSignals: createPeerSignals(deps),
});
