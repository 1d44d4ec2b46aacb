/** Receives messages of the service worker: taps on notifications, and what came by push while no page was open. */
import type { FromWorker, PushPayload } from '../../device/workerMessages';
import type { App } from '../../foundation/app';
import { sameDid } from '../../foundation/did';
import { readFields, readText } from '../../foundation/readers';
import type { Did } from '../../foundation/records';
import { dispatchWindowEvent } from '../../foundation/windowEvents';
import { readDelivery } from '../../gateway/readDelivery';
import type { InboundDelivery } from '../../gateway/wire';
import { chatLink } from '../session/chatLink';

/**
 * Reads an envelope that came by push. Null if there is none, or if it is for another account that used this browser: this app could not
 * decrypt it, and would begin a new session with its sender.
 */
export function deliveryOf({ envelope, relayed_at }: PushPayload, me: Did, now: number): InboundDelivery | null {
  const fields = readFields(envelope);
  const recipient = readText(fields?.recipient_did);
  // Envelopes to groups do not contain a recipient, so there is nothing to check.
  if (!fields || (recipient !== undefined && !sameDid(recipient, me))) return null;
  return readDelivery({ envelope, relayed_at }, now);
}

/** Listens from the start of the page, so that a tap on a notification is kept until the conversation can be opened. */
export function listenToServiceWorker({ store, services }: App): void {
  function takeInbox(items: readonly PushPayload[]) {
    const { session } = services;
    if (!session) return;
    for (const item of items) {
      const delivery = deliveryOf(item, session.identity.did, Date.now());
      if (delivery) session.gateway.injectIncoming(delivery);
    }
    const wakeId = items.map(({ w }) => readText(w)).find(Boolean);
    if (wakeId) dispatchWindowEvent('halvex:native-wake', { w: wakeId });
  }

  globalThis.navigator?.serviceWorker?.addEventListener(
    'message',
    ({ data, ports }: MessageEvent<FromWorker | null>) => {
      if (data?.type === 'OPEN_CHAT') store.set('openingLink', (now) => chatLink(data.chatWith) ?? now);
      else if (data?.type === 'INBOX_DRAINED') takeInbox(data.items);
      // The gateway sent a push because this page did not answer it, although the page is visible. So check the connection.
      else if (data?.type === 'PUSH_WAKE_SYNC') {
        ports[0]?.postMessage(true);
        dispatchWindowEvent('halvex:native-wake', { w: data.wakeId ?? undefined });
      }
    },
  );
}
