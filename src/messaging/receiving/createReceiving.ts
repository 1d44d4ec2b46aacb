/** Creates all services that receive deliveries and answer them. */
import type { Services, Store } from '../../foundation/app';
import type { SharedClock } from '../../foundation/clock';
import type { fetchWithTimeout } from '../../foundation/fetchWithTimeout';
import type { MessageId } from '../../foundation/records';
import { createDiscretion } from './discretion';
import { createInboundControls } from './inboundControls';
import { createInboundDispatcher } from './inboundDispatcher';
import { createInboundMessages } from './inboundMessages';
import { createMailLanes } from './mailLanes';
import { createOtherDevice, type OtherDeviceRecord } from './otherDevice';
import { createOtherTabs } from './otherTabs';
import { createOwnKeys, type PublishedRecord } from './ownKeys';
import { createPeerSignals } from './peerSignals';
import { createReceipts } from './receipts';
import { createSessionRecovery } from './sessionRecovery';
import { createUnread } from './unread';
import { createUnreadMail } from './unreadMail';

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
  discretion: createDiscretion(deps),
  otherDevice: createOtherDevice(deps),
  ownKeys: createOwnKeys(deps),
  sessionRecovery: createSessionRecovery(deps),
  otherTabs: createOtherTabs(deps),
  mailLanes: createMailLanes(deps),
  inboundDispatcher: createInboundDispatcher(deps),
  inboundControls: createInboundControls(deps),
  inboundMessages: createInboundMessages(deps),
  unread: createUnread(deps),
  unreadMail: createUnreadMail((deliveryIds) => deps.services.session?.gateway.confirmSaved(deliveryIds)),
  receipts: createReceipts(deps),
  peerSignals: createPeerSignals(deps),
});
