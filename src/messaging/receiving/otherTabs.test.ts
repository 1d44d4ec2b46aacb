import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { writeLocalJson } from '../../device/localStore';
import { stubPage } from '../../device/testing/stubPage';
import type { AppState } from '../../foundation/app';
import { encodeTypingControl } from '../../protocol/controlMessage';
import { BLOCKLIST_KEY, blockPeer, saveBlocklist } from '../contacts/blocklist';
import { systemRow } from '../systemRow';
import { BEA, CAL, GROUP, message, messagingStore, T } from '../testing/fixtures';
import { createOtherTabs } from './otherTabs';

afterEach(() => vi.unstubAllGlobals());

function open(isCryptoLeader: boolean, more: Partial<AppState> = {}, applyPeerTyping = vi.fn()) {
  const store = messagingStore({ contacts: [], isCryptoLeader, storedStateLoaded: true, ...more });
  const unread = { bumpUnread() {}, maybeSendReceiptForThread() {} };
  const services = { features: { inbound: {} }, unread, peerSignals: { applyPeerTyping } } as never;
  const tabs = createOtherTabs({ store, services, now: () => T });
  onTestFinished(tabs.start());
  return { store, tabs };
}

test('whoever writes is a contact in every tab, but not a member of some group who only sends signals', async () => {
  const applyPeerTyping = vi.fn();
  const [leading, other] = [open(true), open(false, {}, applyPeerTyping)];
  leading.tabs.post(BEA, systemRow(BEA, T, encodeTypingControl(true)));
  leading.tabs.post(CAL, { ...systemRow(CAL, T, 'Hello'), isSystem: undefined });
  await expect.poll(() => other.store.get().contacts.map(({ did }) => did)).toEqual([CAL]);
  expect(applyPeerTyping).toHaveBeenCalledWith(BEA, true);
});

test('a message that can be decrypted at last takes the id of the row that waited for it in every tab', async () => {
  const waiting = message(T, '', { canSyncGroup: true, groupId: GROUP });
  const [leading, other] = [open(true), open(false, { conversations: { [GROUP]: [waiting] } })];
  const opened = message(T, 'Hello', { claimedId: T - 3_600_000, groupId: GROUP });
  leading.tabs.post(GROUP, opened);
  await expect.poll(() => other.store.get().conversations[GROUP]).toEqual([opened]);
});

test('whom two tabs block at the same moment is blocked in both', async () => {
  stubPage();
  const page = new EventTarget();
  for (const name of ['addEventListener', 'removeEventListener'] as const) vi.stubGlobal(name, page[name].bind(page));
  const store = messagingStore({ blockedPeers: [] });
  const stop = createOtherTabs({ store, services: {} as never, now: () => T }).start();
  store.set('blockedPeers', (all) => blockPeer(all, BEA, 'Bea'));
  saveBlocklist(store.get().blockedPeers, []);
  // The other one has not seen that.
  writeLocalJson(BLOCKLIST_KEY, [{ did: CAL, name: 'Cal', updatedAt: T }]);
  page.dispatchEvent(Object.assign(new Event('storage'), { key: BLOCKLIST_KEY, newValue: '' }));
  const blocked = () => store.get().blockedPeers.map(({ did }) => did);
  await vi.waitFor(() => expect(blocked().sort()).toEqual([BEA, CAL]), 60_000);
  stop();
});
