import type { Store } from '../../foundation/app';
import { encodeSessionNoticeControl } from '../../protocol/controlMessage';
import type { Arrival } from '../arrival';
import { findContact } from '../contactList';
import { messagesOf } from '../conversations';
import { placeMessages } from '../placeMessages';
import { systemRow } from '../systemRow';
import type { OtherDevice } from './otherDevice';

type Deps = {
  store: Store;
  services: { otherDevice: Pick<OtherDevice, 'isKnown' | 'whenOnline' | 'hasRenewedSince'> };
};

/**
 * To be called when a message arrived that only another device of the user can decrypt. As soon as that device is connected, says in the
 * chat on this device that there is a message on the other one. The notice does not count as unread, because this device is never told what
 * the user has read on the other one. If several such messages arrive in a row, there is one notice for all of them.
 */
export async function showElsewhereNotice({ store, services }: Deps, { senderDid, relayedAt }: Arrival): Promise<void> {
  const { otherDevice } = services;
  const isInList = () => findContact(store.get().contacts, senderDid) !== undefined;
  // Do nothing for people who are not in the contact list. Otherwise strangers could fill the memory with notices, which wait there until
  // the other device is connected.
  if (!otherDevice.isKnown() || !isInList()) return;
  await otherDevice.whenOnline();
  // If this device has begun a new session since the message was sent, the sender's app sends the message again, to this device. So the
  // chat need not say that the message is on the other device.
  if (otherDevice.hasRenewedSince(senderDid, relayedAt) || !isInList()) return;
  const row = systemRow(senderDid, relayedAt, encodeSessionNoticeControl('elsewhere'));
  store.set('conversations', (all) =>
    messagesOf(all, senderDid).at(-1)?.text === row.text ? all : placeMessages(all, senderDid, [row]),
  );
}
