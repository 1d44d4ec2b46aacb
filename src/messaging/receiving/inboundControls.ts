/** Handles arriving signals in the leading tab, which decrypts them. `controlKinds` lists who may send each kind and what it does. */

import type { Store } from '../../foundation/app';
import { atMostEvery } from '../../foundation/atMostEvery';
import { isGroupDid } from '../../foundation/did';
import type { ExtensionPoints } from '../../foundation/features';
import type { ChatMessage } from '../../foundation/records';
import { type PeerControl, parsePeerControl } from '../../protocol/controlMessage';
import { withinRecallWindow } from '../../protocol/messageEnvelope';
import type { Arrival } from '../arrival';
import { isConfirmedPeer } from '../contacts/isConfirmedPeer';
import { rankOf } from '../contacts/standing';
import { applyControl, type FeatureControl, findTarget, kindOf, type SignalTarget } from '../controlKinds';
import { messagesOf } from '../conversations';
import { noteRefused } from '../messageGaps';
import { sharedIdOf } from '../messageReducers';
import type { StateSaver } from '../stored/stateSaver';
import { systemRow } from '../systemRow';
import type { InboundMessages } from './inboundMessages';
import type { OtherTabs } from './otherTabs';
import type { PeerSignals } from './peerSignals';

type Deps = {
  store: Store;
  services: SignalTarget['services'] & {
    features: Pick<ExtensionPoints, 'controls'>;
    otherTabs: Pick<OtherTabs, 'post'>;
    inboundMessages: Pick<InboundMessages, 'flush'>;
    peerSignals: Pick<PeerSignals, 'maybeExchangeProfile'>;
    stateSaver: Pick<StateSaver, 'reread'>;
  };
};

/**
 * Signals about unknown messages make this tab read the stored conversation again. For people who are not friends, it does so at most this
 * often for each conversation, because reading is slow, and anybody could send many such signals.
 */
const REREAD_CHAT_WITH_NONFRIEND_AT_MOST_EVERY_MS = 1_000;

/** Applies a signal that has arrived. Returns false if the text is no such signal. */
export type InboundControls = (text: string, arrival: Arrival) => Promise<boolean>;

export function createInboundControls({ store, services }: Deps): InboundControls {
  const mayReread = atMostEvery(REREAD_CHAT_WITH_NONFRIEND_AT_MOST_EVERY_MS, () => performance.now());

  function isAllowed(control: PeerControl, arrival: Arrival): boolean {
    const { from, takesBack, inGroups } = kindOf(control);
    if (isGroupDid(arrival.threadDid) && !inGroups) {
      console.warn(`[InboundControl] rejecting ${control.kind} control sent to a group by:`, arrival.senderDid);
      return false;
    }
    if (typeof from === 'function') return from(control, arrival, store.get());
    // Signals that only friends may send are refused if they come from the user's own DID, because a person who once had the account's keys
    // could otherwise write in the user's name.
    const isFine = () => takesBack?.(control) || isConfirmedPeer(store.get(), arrival.senderDid);
    if (from === 'anybody' || (!arrival.fromMe && isFine())) return true;
    console.warn(`[InboundControl] rejecting ${control.kind} control from non-friend:`, arrival.senderDid);
    return false;
  }

  /** Whether the signal refers to a message that is not in the conversation. */
  function isTargetMissing(control: PeerControl, { senderDid, threadDid }: Arrival): boolean {
    if ('msgId' in control) return !findTarget(control, { senderDid, threadDid }, store.get());
    if (control.kind !== 'receipt' && control.kind !== 'delivered') return false;
    const did = (control.kind === 'receipt' && control.groupId) || threadDid;
    const isCovered = (row: ChatMessage) => row.isSelf && sharedIdOf(row) >= control.upTo;
    // Search from the end, because most receipts name the latest message.
    return !messagesOf(store.get().conversations, did).findLast(isCovered);
  }

  return async (text, arrival) => {
    const { senderDid, threadDid, fromMe, relayedAt } = arrival;
    const control = parsePeerControl(text);
    if (!control) return false;
    // Add the messages that have just arrived to the state first, because the signal may refer to one of them.
    services.inboundMessages.flush();
    if (control.kind === 'refused') {
      console.warn('[InboundControl] refusing control:', control.name, senderDid);
      return true;
    }
    // If the message is missing here, read the stored conversation again: another tab may have stored the message, and was closed before
    // it could tell this tab.
    const conversationDid = (control.kind === 'receipt' && control.groupId) || threadDid;
    if (isTargetMissing(control, arrival) && (!rankOf(store.get(), senderDid) || mayReread(conversationDid)))
      await services.stateSaver.reread([conversationDid]);
    if (!isAllowed(control, arrival)) {
      // If the message to unsend is not here yet, remember its id: the gateway may still deliver the message later, and then it must not be
      // shown.
      const isUnsent =
        control.kind === 'recall' && !isGroupDid(threadDid) && withinRecallWindow(control.msgId, relayedAt);
      if (isUnsent && !findTarget(control, arrival, store.get())) noteRefused(threadDid, control.msgId);
      return true;
    }
    const source = { threadDid, actorDid: senderDid, isSelf: fromMe, rowId: relayedAt };
    if (applyControl(control, source, { store, services }))
      services.otherTabs.post(threadDid, systemRow(senderDid, relayedAt, text, fromMe));
    else await services.features.controls[(control as FeatureControl).kind]?.(control as never, arrival);
    if (control.kind === 'profile' && !fromMe) services.peerSignals.maybeExchangeProfile(senderDid);
    return true;
  };
}

declare module '../../foundation/app' {
  interface Services {
    inboundControls: InboundControls;
  }
}
