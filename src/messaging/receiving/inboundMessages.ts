/** Puts what people wrote into their threads, here and in the other tabs, and tells them that it arrived. */
import type { Store } from '../../foundation/app';
import { normalizeDid } from '../../foundation/did';
import { senderDisplayName } from '../../foundation/displayNames';
import type { Did, MessageId } from '../../foundation/records';
import { clampMessageId, decodeEnvelope, limitText } from '../../protocol/messageEnvelope';
import type { Arrival } from '../arrival';
import { isBeingRead } from '../isBeingRead';
import { sharedIdOf } from '../messageReducers';
import { perFrame } from '../perFrame';
import { placeRows, type ThreadRow } from '../placeMessages';
import { clockTimeLabel } from '../wording/timeLabels';
import type { OtherTabs } from './otherTabs';
import type { PeerSignals } from './peerSignals';
import { RECEIPT_DELAY_MS } from './unread';

/** One report for all that come closer together. */
const REPORT_PAUSE_MS = 300;

export type InboundMessagesDeps = {
  store: Store;
  services: {
    otherTabs: Pick<OtherTabs, 'post'>;
    peerSignals: Pick<PeerSignals, 'sendDeliveryAck'>;
    unread: { bumpUnread(did: Did, options: object): void; maybeSendReceiptForThread(did: Did): void };
  };
  now(): number;
};

export function createInboundMessages({ store, services, now }: InboundMessagesDeps) {
  const reports = new Map<Did, { upTo: MessageId; timer?: ReturnType<typeof setTimeout> }>();

  function reportDelivered(did: Did, id: MessageId) {
    const report = reports.get(did);
    clearTimeout(report?.timer);
    const upTo = Math.max(id, report?.upTo ?? 0);
    const timer = setTimeout(() => {
      reports.delete(did);
      void services.peerSignals.sendDeliveryAck(did, upTo);
    }, REPORT_PAUSE_MS);
    reports.set(did, { upTo, timer });
  }

  const show = perFrame<ThreadRow>((rows) => {
    store.together(() => {
      for (const { threadDid, message } of placeRows(store, rows)) {
        services.otherTabs.post(threadDid, message);
        if (!message.isSelf) services.unread.bumpUnread(threadDid, { id: message.id });
      }
    });
    const state = store.get();
    let isSomeRead = false;
    const delivered = new Map<Did, MessageId>();
    for (const { threadDid, message } of rows) {
      if (message.isSelf) continue;
      if (isBeingRead(state, threadDid)) isSomeRead = true;
      else delivered.set(threadDid, Math.max(sharedIdOf(message), delivered.get(threadDid) ?? 0));
    }
    for (const [did, upTo] of delivered) reportDelivered(did, upTo);
    if (isSomeRead)
      setTimeout(() => services.unread.maybeSendReceiptForThread(state.activeContactDid), RECEIPT_DELAY_MS);
  });

  return {
    /** What was added stands in the state when this returns. */
    flush: show.flush,

    /** A text that disappeared on its way leaves no trace. */
    add(sent: string, { senderDid, fromMe, relayedAt }: Arrival): void {
      const text = limitText(sent);
      const { id: claimedId, expireAt } = decodeEnvelope(text);
      if (expireAt !== undefined && expireAt <= now()) return;
      const { contacts, myIdentity } = store.get();
      const id = clampMessageId(claimedId, relayedAt);
      show.add({
        threadDid: normalizeDid(senderDid),
        message: {
          id,
          ...(claimedId !== undefined && claimedId !== id && { claimedId }),
          sender: senderDisplayName(senderDid, contacts, myIdentity),
          senderDid,
          text,
          time: clockTimeLabel(relayedAt),
          isSelf: fromMe,
          expireAt,
        },
      });
    },
  };
}
