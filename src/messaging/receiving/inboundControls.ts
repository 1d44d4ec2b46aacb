/** Signals from another person, in the tab that decrypts them. What each kind may and does stands in `controlKinds`. */

import type { Store } from '../../foundation/app';
import { atMostEvery } from '../../foundation/atMostEvery';
import { isGroupDid } from '../../foundation/did';
import type { Rooms } from '../../foundation/features';
import type { ChatMessage } from '../../foundation/records';
import { type PeerControl, parsePeerControl } from '../../protocol/controlMessage';
import { withinRecallWindow } from '../../protocol/messageEnvelope';
import type { Arrival } from '../arrival';
import { isConfirmedPeer } from '../contacts/isConfirmedPeer';
import { rankOf } from '../contacts/standing';
import { applyControl, type FeatureControl, findTarget, kindOf, type SignalTarget } from '../controlKinds';
import { messagesOf } from '../conversations';
import { noteRefused } from '../formerTexts';
import { sharedIdOf } from '../messageReducers';
import type { StateSaver } from '../stored/stateSaver';
import { systemRow } from '../systemRow';
import type { InboundMessages } from './inboundMessages';
import type { OtherTabs } from './otherTabs';
import type { PeerSignals } from './peerSignals';

type Deps = {
  store: Store;
  services: SignalTarget['services'] & {
    features: Pick<Rooms, 'controls'>;
    otherTabs: Pick<OtherTabs, 'post'>;
    inboundMessages: Pick<InboundMessages, 'flush'>;
    peerSignals: Pick<PeerSignals, 'maybeExchangeProfile'>;
    stateSaver: Pick<StateSaver, 'reread'>;
  };
};

/** Each look costs as much as the thread is long, and a signal about nothing costs its sender next to nothing. */
const LOOK_PAUSE_MS = 1_000;

/** False for a text that is no signal. */
export type InboundControls = (text: string, arrival: Arrival) => Promise<boolean>;

export function createInboundControls({ store, services }: Deps): InboundControls {
  const mayLook = atMostEvery(LOOK_PAUSE_MS, () => performance.now());

  function isAllowed(control: PeerControl, arrival: Arrival): boolean {
    const { from, takesBack, inGroups } = kindOf(control);
    if (isGroupDid(arrival.threadDid) && !inGroups) {
      console.warn(`[InboundControl] rejecting ${control.kind} control sent to a group by:`, arrival.senderDid);
      return false;
    }
    if (typeof from === 'function') return from(control, arrival, store.get());
    // Nor from whoever once held the account: they can write under its own DID, and would post in its owner's name.
    const isFine = () => takesBack?.(control) || isConfirmedPeer(store.get(), arrival.senderDid);
    if (from === 'anybody' || (!arrival.fromMe && isFine())) return true;
    console.warn(`[InboundControl] rejecting ${control.kind} control from non-friend:`, arrival.senderDid);
    return false;
  }

  /** Whether it is about a text that is not there. */
  function isAhead(control: PeerControl, { senderDid, threadDid }: Arrival): boolean {
    if ('msgId' in control) return !findTarget(control, { senderDid, threadDid }, store.get());
    if (control.kind !== 'receipt' && control.kind !== 'delivered') return false;
    const did = (control.kind === 'receipt' && control.groupId) || threadDid;
    const isCovered = (row: ChatMessage) => row.isSelf && sharedIdOf(row) >= control.upTo;
    // Mostly the last one.
    return !messagesOf(store.get().conversations, did).findLast(isCovered);
  }

  return async (text, arrival) => {
    const { senderDid, threadDid, fromMe, relayedAt } = arrival;
    const control = parsePeerControl(text);
    if (!control) return false;
    // It may be about a message that has just arrived.
    services.inboundMessages.flush();
    if (control.kind === 'refused') {
      console.warn('[InboundControl] refusing control:', control.name, senderDid);
      return true;
    }
    // It may have been written or received in another tab, which was closed right then, and this one has yet to read that.
    const spokenOf = (control.kind === 'receipt' && control.groupId) || threadDid;
    if (isAhead(control, arrival) && (!rankOf(store.get(), senderDid) || mayLook(spokenOf)))
      await services.stateSaver.reread([spokenOf]);
    if (!isAllowed(control, arrival)) {
      // Its text is not here. If the gateway had lost it or held it back, it may still come, and nobody is to read it.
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
