/**
 * Sends signals. They are encrypted like messages, but show no notification, except for call invitations. Without a connection a signal
 * waits for the next one or is dropped, depending on its kind.
 */

import type { Store } from '../../foundation/app';
import { isGroupDid } from '../../foundation/did';
import type { ChatMessage, Did, MessageId } from '../../foundation/records';
import { parsePeerControl } from '../../protocol/controlMessage';
import { callEnvelopeFields } from '../../protocol/controls/callSignal';
import { kindOf } from '../controlKinds';
import { signalIdAfter } from '../messageClock';
import { isConnected, type Session } from '../session';
import type { SendResult } from './leave';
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
 * Never rejects. "failed" without an error: the signal was dropped because there is no connection. Receipts and profiles are sent again by
 * the code that sent them. `former`: the message that the signal changes, before the change.
 */
export type SendControl = (did: Did, text: string, former?: ChatMessage) => Promise<SendResult>;

export function createSendControl({ store, services, nextMessageId, now }: Deps): SendControl {
  return async (did, text, former) => {
    const control = parsePeerControl(text);
    const waits = control && control.kind !== 'refused' && kindOf(control).waits;
    if (waits === true || waits === 'for good') {
      // A signal is not listed in the conversation, so its id can have a fraction. This way it never replaces a message that another tab
      // sends in the same millisecond.
      const id = signalIdAfter(nextMessageId());
      const isGroup = isGroupDid(did);
      // If an edit or unsending is undone, reactions by others must stay, so they are not part of `former`.
      const withoutReactions = former && { ...former, reactions: undefined };
      return services.messageOutbox.deliver({
        id,
        conversationId: did,
        isGroup,
        text,
        notify: false,
        former: withoutReactions,
      });
    }
    const { session } = services;
    const fields =
      control?.kind === 'call'
        ? callEnvelopeFields(control, now())
        : { notify: false, ...(control?.kind === 'typing' && { fleeting: true as const }) };
    // A call invitation must not wait, because the caller may be gone when it rings.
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
