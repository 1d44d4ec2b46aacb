/** What a signal from another person changes here. The leading tab and those that follow it apply the same. */
import type { Store } from '../../foundation/app';
import { sameDid } from '../../foundation/did';
import type { ChatMessage, Did, MessageId } from '../../foundation/records';
import type { PeerControl } from '../../protocol/controlMessage';
import { updateMessages } from '../conversations';
import { applyMessageEdit, applyRecall, toggleReaction } from '../messageReducers';
import type { PeerSignals } from './peerSignals';

export type SignalSource = {
  threadDid: Did;
  actorDid: Did;
  /** Another device of this account. */
  isSelf: boolean;
  /** For the row of a notice: the same in all tabs. */
  rowId: MessageId;
};

export type ControlReducerDeps = {
  store: Store;
  services: {
    peerSignals: Pick<
      PeerSignals,
      'applyPeerReceipt' | 'applyPeerDelivered' | 'applyExpireSetting' | 'applyPeerProfile'
    >;
    unread: { markPeerTyping(did: Did, isTyping: boolean): void };
  };
};

/** Answers false for what changes no conversation, such as the signals of a call. */
export type ReduceControl = (control: PeerControl, source: SignalSource) => boolean;

export function createControlReducer({ store, services }: ControlReducerDeps): ReduceControl {
  return (control, { threadDid, actorDid, isSelf, rowId }) => {
    const { peerSignals, unread } = services;
    const change = (edit: (messages: readonly ChatMessage[]) => readonly ChatMessage[]) =>
      store.set('conversations', (all) => updateMessages(all, threadDid, edit));

    switch (control.kind) {
      case 'receipt':
        if (!isSelf) peerSignals.applyPeerReceipt(actorDid, control.upTo, control.groupId);
        return true;
      case 'delivered':
        if (!isSelf) peerSignals.applyPeerDelivered(actorDid, control.upTo);
        return true;
      case 'typing':
        if (!isSelf) unread.markPeerTyping(threadDid, control.active);
        return true;
      case 'react':
        change((messages) => toggleReaction(messages, control.msgId, actorDid, control.emoji));
        return true;
      case 'expire':
        peerSignals.applyExpireSetting(threadDid, control.ttlSec, !isSelf, rowId);
        return true;
      case 'profile':
        if (!isSelf) peerSignals.applyPeerProfile(actorDid, control.nickname, control.avatar);
        return true;
      case 'recall':
        change((messages) => applyRecall(messages, control.msgId, actorDid));
        // Nobody answers what is gone.
        store.set('composer', (composer) =>
          composer.replyTo?.id === control.msgId && sameDid(composer.replyTo.senderDid, actorDid)
            ? { ...composer, replyTo: null }
            : composer,
        );
        return true;
      case 'edit':
        change((messages) => applyMessageEdit(messages, control.msgId, control.newText, control.editedAt, actorDid));
        return true;
      default:
        return false;
    }
  };
}
