/** The way in, and what others are told in return: all services of it, put together once. */
import type { Services, Store } from '../../foundation/app';
import type { SharedClock } from '../../foundation/clock';
import type { MessageId } from '../../foundation/records';
import { createInboundControls } from './inboundControls';
import { createInboundDispatcher } from './inboundDispatcher';
import { createInboundMessages } from './inboundMessages';
import { createOtherTabs } from './otherTabs';
import { createPeerSignals } from './peerSignals';
import { createReceipts } from './receipts';
import { createSessionRecovery } from './sessionRecovery';
import { createUnread } from './unread';

type Deps = {
  store: Store;
  services: Services;
  now(): number;
  clock: Pick<SharedClock, 'isKnown'>;
  nextMessageId(): MessageId;
};

export const createReceiving = (deps: Deps) => ({
  sessionRecovery: createSessionRecovery(deps),
  otherTabs: createOtherTabs(deps),
  inboundDispatcher: createInboundDispatcher(deps),
  inboundControls: createInboundControls(deps),
  inboundMessages: createInboundMessages(deps),
  unread: createUnread(deps),
  receipts: createReceipts(deps),
  peerSignals: createPeerSignals(deps),
});
