import type { Store } from '../../foundation/app';
import { encodeSessionNoticeControl } from '../../protocol/controlMessage';
import type { Arrival } from '../arrival';
import { findContact } from '../contactList';
import { messagesOf } from '../conversations';
import { placeMessages } from '../placeMessages';
import { systemRow } from '../systemRow';
import type { OtherDevice } from './otherDevice';

type Deps = { store: Store; services: { otherDevice: Pick<OtherDevice, 'isKnown' | 'whenThere' | 'hasRenewedSince'> } };

/**
 * Says in the chat that something came which only another device of the user can read, once that device is connected and does so. It
 * does not count as unread, because this device never learns what was read there. One row stands for all that came since the last message here.
 */
export async function noteElsewhere({ store, services }: Deps, { senderDid, relayedAt }: Arrival): Promise<void> {
  const { otherDevice } = services;
  const isInList = () => findContact(store.get().contacts, senderDid) !== undefined;
  // Strangers could otherwise fill the memory with what waits.
  if (!otherDevice.isKnown() || !isInList()) return;
  await otherDevice.whenThere();
  // After a new session its sender sends it again, to this device.
  if (otherDevice.hasRenewedSince(senderDid, relayedAt) || !isInList()) return;
  const row = systemRow(senderDid, relayedAt, encodeSessionNoticeControl('elsewhere'));
  store.set('conversations', (all) =>
    messagesOf(all, senderDid).at(-1)?.text === row.text ? all : placeMessages(all, senderDid, [row]),
  );
}
