/**
 * An open conversation for tests, with the app's real services. Only the crypto worker and the gateway are fakes. `sent` lists the messages
 * and signals that would have been sent.
 */

import { createDeviceServices } from '../../accounts/devices/deviceServices';
import { createAssistant } from '../../assistant/createAssistant';
import { kv } from '../../device/kv';
import { AppContext, type AppState, type Services, type Store, useApp } from '../../foundation/app';
import { sharedClock, sharedNow } from '../../foundation/clock';
import { fetchWithTimeout } from '../../foundation/fetchWithTimeout';
import { LocaleProvider } from '../../foundation/LocaleProvider';
import type { Did } from '../../foundation/records';
import { addTexts } from '../../foundation/texts/catalogs';
import { sessionTexts } from '../../foundation/texts/sessionTexts';
import { createGroups } from '../../groups/createGroups';
import { createMessaging } from '../../messaging/createMessaging';
import { nextMessageId } from '../../messaging/messageClock';
import { createReceiving } from '../../messaging/receiving/createReceiving';
import { createScheduledMessages } from '../../messaging/sending/scheduledMessages';
import { createConversationActions } from '../../shell/actions/conversationActions';
import { createGuidance } from '../../shell/actions/createGuidance';
import { createFriendActions } from '../../shell/actions/friendActions';
import { SheetHost } from '../../shell/SheetHost';
import { createServices } from '../../shell/services';
import { createAppStore } from '../../shell/state/createAppStore';
import { OverlayRoot, Toast } from '../../ui';
import { createMessageActions } from '../row/messageActions';
import { ThreadView } from '../ThreadView';
import { ME } from './ThreadFixture';

export type Sent = { did: Did; text: string };
export type LiveThread = ReturnType<typeof createLiveThread>;

export function createLiveThread(state: Partial<AppState>) {
  const store: Store = createAppStore();
  const sent: Sent[] = [];
  const gateway = { isOnline: true };
  const initial = { myIdentity: { did: ME, nickname: 'Lin', createdAt: 0 }, gatewayStatus: 'ok' as const, ...state };
  for (const key of Object.keys(initial) as (keyof typeof initial)[]) store.set(key, () => initial[key] as never);
  const services = createServices(store);
  // The real app adds these texts and services when an account is opened.
  addTexts(sessionTexts);
  const common = { store, services, kv, now: sharedNow, clock: sharedClock, nextMessageId, fetch: fetchWithTimeout };
  const network = { isOnline: () => true, page: window };
  Object.assign(
    services,
    createMessaging({ ...common, contactStore: services.contactStore, network }),
    createGuidance(common),
    createReceiving(common),
    createGroups(common),
    createDeviceServices(common),
    {
      assistant: createAssistant(common),
      scheduledMessages: createScheduledMessages(common),
      messageActions: createMessageActions(common),
      conversationActions: createConversationActions(common),
      friendActions: createFriendActions(common),
    },
  );
  services.session = {
    identity: initial.myIdentity,
    crypto: { encrypt: async (did: Did, text: string) => ({ did, text }), publicBundle: async () => undefined },
    gateway: {
      isReady: () => gateway.isOnline,
      waitForAuth: async () => gateway.isOnline,
      requestOnlinePeers() {},
      sendEnvelopeAndWait: async (envelope: Sent) => {
        if (gateway.isOnline) sent.push({ did: envelope.did, text: envelope.text });
        return gateway.isOnline;
      },
    },
  } as unknown as Services['session'];
  return { store, services, sent, gateway };
}

export function LiveThreadScreen({ thread: { store, services } }: { thread: LiveThread }) {
  return (
    <LocaleProvider>
      <AppContext value={{ store, services }}>
        <OverlayRoot overlays={services.overlays} above={<AppToast />}>
          <ThreadView />
          <SheetHost />
        </OverlayRoot>
      </AppContext>
    </LocaleProvider>
  );
}

const AppToast = () => <Toast text={useApp((state) => state.appToast?.text ?? null)} />;
