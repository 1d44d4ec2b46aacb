/**
 * The way out for control traffic: encrypted like a message, but it wakes nobody, unless it invites to a call. Without
 * a connection it waits for the next one or is dropped, as its kind says.
 */

import type { Store } from '../../foundation/app';
import { isGroupDid } from '../../foundation/did';
import type { ChatMessage, Did, MessageId } from '../../foundation/records';
import { parsePeerControl } from '../../protocol/controlMessage';
import { callEnvelopeFields } from '../../protocol/controls/callSignal';
import { kindOf } from '../controlKinds';
import { signalIdAfter } from '../messageClock';
import { isConnected, type Session } from '../session';
import type { Delivery } from './leave';
import type { MessageOutbox } from './messageOutbox';

type Gateway = Pick<Session['gateway'], 'isReady' | 'deliverEnvelope' | 'sendEnvelope'>;
type Deps = {
  store: Store;
  services: {
    session: { crypto: Pick<Session['crypto'], 'encrypt'>; gateway: Gateway } | null;
    messageOutbox: Pick<MessageOutbox, 'deliver'>;
  };
  nextMessageId(): MessageId;
  now(): number;
};

/**
 * Never rejects. "failed" without an error means dropped for lack of a connection: a receipt or profile is sent again by its owner.
 * `former`: the message that it changes, as it was.
 */
export type SendControl = (did: Did, text: string, former?: ChatMessage) => Promise<Delivery>;

export function createSendControl({ store, services, nextMessageId, now }: Deps): SendControl {
  return async (did, text, former) => {
    const control = parsePeerControl(text);
    const waits = control && control.kind !== 'refused' && kindOf(control).waits;
    if (waits === true || waits === 'for good') {
      // Without a row of its own it needs no whole number, and cannot take the place of what another tab sends in the same millisecond.
      const id = signalIdAfter(nextMessageId());
      const isGroup = isGroupDid(did);
      // No word of its writer changes what others have said to it.
      const words = former && { ...former, reactions: undefined };
      return services.messageOutbox.deliver({ id, conversationId: did, isGroup, text, notify: false, former: words });
    }
    const { session } = services;
    const fields =
      control?.kind === 'call'
        ? callEnvelopeFields(control, now())
        : { notify: false, ...(control?.kind === 'typing' && { fleeting: true as const }) };
    // An invitation that rings later than it was sent would find nobody.
    const mayWait = waits === 'in memory' && !fields.notify;
    if (!session || !(mayWait || isConnected(store.get(), session))) return { outcome: 'failed' };
    try {
      const envelope = { ...(await session.crypto.encrypt(did, text)), ...fields };
      if (mayWait) {
        session.gateway.sendEnvelope(envelope);
        return { outcome: 'sent' };
      }
      if (await session.gateway.deliverEnvelope(envelope)) return { outcome: 'sent' };
      const isRefused = isConnected(store.get(), session);
      return { outcome: 'failed', error: isRefused ? new Error('No room for it at the gateway') : undefined };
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
