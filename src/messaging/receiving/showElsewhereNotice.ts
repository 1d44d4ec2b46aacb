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
 * Adds a notice to the chat if a message arrived that only another device of the user can decrypt, as soon as that device is connected.
 * The notice does not count as unread, because this device never learns what was read there. One notice covers all such messages since
 * the last one that this device could read.
 */
export async function showElsewhereNotice({ store, services }: Deps, { senderDid, relayedAt }: Arrival): Promise<void> {
  const { otherDevice } = services;
  const isInList = () => findContact(store.get().contacts, senderDid) !== undefined;
  // Only for contacts, because strangers could fill the memory with notices that wait.
  if (!otherDevice.isKnown() || !isInList()) return;
  await otherDevice.whenOnline();
  // After a new session, the sender's app sends the message again to this device.
  if (otherDevice.hasRenewedSince(senderDid, relayedAt) || !isInList()) return;
  const row = systemRow(senderDid, relayedAt, encodeSessionNoticeControl('elsewhere'));
  store.set('conversations', (all) =>
    messagesOf(all, senderDid).at(-1)?.text === row.text ? all : placeMessages(all, senderDid, [row]),
  );
}
