/** Signals from another person, in the tab that decrypts them: who may send what, and who hears of it. */
import type { Store } from '../../foundation/app';
import { includesDid, sameDid } from '../../foundation/did';
import type { Did, GroupId, MessageId } from '../../foundation/records';
import { type PeerControl, parsePeerControl } from '../../protocol/controlMessage';
import { withinEditWindow, withinRecallWindow } from '../../protocol/messageEnvelope';
import { findGroup } from '../contactList';
import { isConfirmedPeer } from '../contacts/isConfirmedPeer';
import { messagesOf } from '../conversations';
import { sharedIdOf } from '../messageReducers';
import { systemRow } from '../systemRow';
import { type ControlReducerDeps, createControlReducer } from './controlReducer';
import type { Arrival, InboundPorts } from './inboundPorts';
import type { OtherTabs } from './otherTabs';
import type { PeerSignals } from './peerSignals';

export type InboundControlsDeps = {
  store: Store;
  services: ControlReducerDeps['services'] & {
    inboundPorts: InboundPorts;
    otherTabs: Pick<OtherTabs, 'post'>;
    peerSignals: Pick<PeerSignals, 'maybeExchangeProfile'>;
  };
};

/** False for a text that is no signal. */
export type HandleInboundControl = (text: string, arrival: Arrival) => Promise<boolean>;

export function createInboundControls({ store, services }: InboundControlsDeps): HandleInboundControl {
  const reduceControl = createControlReducer({ store, services });
  const isMember = (groupId: GroupId, did: Did) => {
    const group = findGroup(store.get().groups, groupId);
    return Boolean(
      group &&
        !includesDid(group.bannedDids, did) &&
        (sameDid(group.createdBy, did) || includesDid(group.members, did)),
    );
  };

  /**
   * When the message was sent, by the gateway's clock as far as this device knows: the sender's may be wrong. The request may
   * have waited too, so it is tested against the time at which the gateway took it.
   */
  function isWithin(window: typeof withinRecallWindow, msgId: MessageId, { senderDid, relayedAt }: Arrival) {
    const message = messagesOf(store.get().conversations, senderDid).find(
      (entry) => sharedIdOf(entry) === msgId && sameDid(entry.senderDid, senderDid),
    );
    const sentAt = message?.id ?? msgId;
    return window(sentAt, Math.max(relayedAt, sentAt));
  }

  function isAllowed(control: PeerControl, arrival: Arrival): boolean {
    const { senderDid, fromMe } = arrival;
    switch (control.kind) {
      case 'receipt':
        if (!control.groupId || isMember(control.groupId, senderDid)) return true;
        console.warn('[InboundControl] rejecting spoofed group receipt from:', senderDid, control.groupId);
        return false;
      case 'recall':
        return isWithin(withinRecallWindow, control.msgId, arrival);
      case 'edit':
        return isWithin(withinEditWindow, control.msgId, arrival);
      case 'moments':
      case 'p2p_direct':
        if (fromMe || isConfirmedPeer(store.get(), senderDid)) return true;
        console.warn(`[InboundControl] rejecting ${control.kind} control from non-friend:`, senderDid, control.action);
        return false;
      default:
        return true;
    }
  }

  return async (text, arrival) => {
    const { senderDid, fromMe, relayedAt } = arrival;
    const control = parsePeerControl(text);
    if (!control) return false;
    if (control.kind === 'refused') {
      console.warn('[InboundControl] refusing control:', control.name, senderDid);
      return true;
    }
    if (!isAllowed(control, arrival)) return true;

    switch (control.kind) {
      case 'call':
      case 'group_meeting':
      case 'p2p_direct':
      case 'moments':
        await services.inboundPorts[control.kind]?.(control as never, arrival);
        return true;
    }
    reduceControl(control, { threadDid: senderDid, actorDid: senderDid, isSelf: fromMe, rowId: relayedAt });
    services.otherTabs.post(senderDid, systemRow(senderDid, relayedAt, text, fromMe));
    if (control.kind === 'profile' && !fromMe) services.peerSignals.maybeExchangeProfile(senderDid);
    return true;
  };
}
