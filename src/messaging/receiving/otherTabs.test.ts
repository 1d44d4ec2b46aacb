import { expect, test, vi } from 'vitest';
import { encodeTypingControl } from '../../protocol/controlMessage';
import { systemRow } from '../systemRow';
import { BEA, CAL, messagingStore, T } from '../testing/fixtures';
import { createOtherTabs } from './otherTabs';

test('whoever writes is a contact in every tab, but not a member of some group who only sends signals', async () => {
  const applyPeerTyping = vi.fn();
  function open(isCryptoLeader: boolean) {
    const store = messagingStore({ contacts: [], isCryptoLeader, storedStateLoaded: true });
    const unread = { bumpUnread() {}, maybeSendReceiptForThread() {} };
    const services = { features: { inbound: {} }, unread, peerSignals: { applyPeerTyping } } as never;
    const tabs = createOtherTabs({ store, services, now: () => T });
    return { store, tabs, stop: tabs.start() };
  }
  const [leading, other] = [open(true), open(false)];
  leading.tabs.post(BEA, systemRow(BEA, T, encodeTypingControl(true)));
  leading.tabs.post(CAL, { ...systemRow(CAL, T, 'Hello'), isSystem: undefined });
  await expect.poll(() => other.store.get().contacts.map(({ did }) => did)).toEqual([CAL]);
  expect(applyPeerTyping).toHaveBeenCalledWith(BEA, true);
  for (const { stop } of [leading, other]) stop();
});
