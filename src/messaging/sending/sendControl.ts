/**
 * Sends signals. They are encrypted like messages, but show no notification, except for call invitations. If there is no connection, some
 * kinds of signals wait for the next one, and others are dropped.
 */

import type { Store } from '../../foundation/app';
import { isGroupDid } from '../../foundation/did';
import type { ChatMessage, Did, MessageId } from '../../foundation/records';
import { parsePeerControl } from '../../protocol/controlMessage';
import { callEnvelopeFields } from '../../protocol/controls/callSignal';
import { kindOf } from '../controlKinds';
import { signalIdAfter } from '../messageClock';
import { isConnected, type Session } from '../session';
import type { SendResult } from './entrySender';
import type { MessageOutbox } from './messageOutbox';

type Gateway = Pick<Session['gateway'], 'isReady' | 'sendEnvelopeAndWait' | 'sendEnvelope'>;
type Deps = {
  store: Store;
  services: {
    session: { crypto: Pick<Session['crypto'], 'encrypt'>; gateway: Gateway } | null;
    messageOutbox: Pick<MessageOutbox, 'sendNew'>;
  };
  nextMessageId(): MessageId;
  now(): number;
};

/**
 * Sends a signal. Never rejects. If the outcome is "failed" and there is no error, the signal was dropped because there is no connection.
 * The callers that send receipts and profiles then send them again later. `former`: if the signal unsends or edits a message, that
 * message as it was before.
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
      // Leave the reactions out of `former`: if the edit or unsending is undone, the message gets the fields of `former` back, and newer
      // reactions must stay.
      const withoutReactions = former && { ...former, reactions: undefined };
      return services.messageOutbox.sendNew({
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
    // A call invitation is never sent later, because the caller may have hung up by then.
    const mayWait = waits === 'in memory' && !fields.notify;
    if (!session || !(mayWait || isConnected(store.get(), session))) return { outcome: 'failed' };
    try {
      const envelope = { ...(await session.crypto.encrypt(did, text)), ...fields };
      if (mayWait) {
        session.gateway.sendEnvelope(envelope);
        return { outcome: 'sent' };
      }
      if (await session.gateway.sendEnvelopeAndWait(envelope)) return { outcome: 'sent' };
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
