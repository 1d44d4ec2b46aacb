/**
 * Control traffic to one person: encrypted like a message, but it wakes nobody. Without a connection it waits for the next one or
 * is dropped, as its kind says.
 */
import type { Store } from '../../foundation/app';
import type { Did, MessageId } from '../../foundation/records';
import { parsePeerControl } from '../../protocol/controlMessage';
import { kindOf } from '../controlKinds';
import { isConnected, type Session } from '../session';
import type { Delivery, MessageOutbox } from './messageOutbox';

type Gateway = Pick<Session['gateway'], 'isReady' | 'deliverEnvelope'>;
type Deps = {
  store: Store;
  services: {
    session: { crypto: Pick<Session['crypto'], 'encrypt'>; gateway: Gateway } | null;
    messageOutbox: Pick<MessageOutbox, 'deliver'>;
  };
  nextMessageId(): MessageId;
};

/** Never rejects. "failed" also means dropped for lack of a connection: a receipt or profile is sent again by its owner. */
export type SendControl = (peerDid: Did, text: string) => Promise<Delivery>;

export function createSendControl({ store, services, nextMessageId }: Deps): SendControl {
  return async (peerDid, text) => {
    const control = parsePeerControl(text);
    if (control && control.kind !== 'refused' && kindOf(control).waits)
      return services.messageOutbox.deliver({
        id: nextMessageId(),
        conversationId: peerDid,
        isGroup: false,
        text,
        notify: false,
      });
    const { session } = services;
    if (!session || !isConnected(store.get(), session)) return { outcome: 'failed' };
    try {
      const envelope = await session.crypto.encrypt(peerDid, text);
      const isAccepted = await session.gateway.deliverEnvelope({ ...envelope, notify: false });
      return { outcome: isAccepted ? 'sent' : 'failed' };
    } catch (error) {
      return { outcome: 'failed', error };
    }
  };
}

declare module '../../foundation/app' {
  interface Services {
    sendControl: SendControl;
  }
}
