import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { writeLocalJson } from '../../device/localStore';
import { stubPage } from '../../device/testing/stubPage';
import type { AppState } from '../../foundation/app';
import { encodeTypingControl } from '../../protocol/controlMessage';
import { BLOCKLIST_KEY, blockPeer, saveBlocklist } from '../contacts/blocklist';
import { systemRow } from '../systemRow';
import { BEA, CAL, GROUP_DID, message, messagingStore, T } from '../testing/fixtures';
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

test('people who write to the user become contacts in every tab, but group members who only send signals do not', async () => {
  const applyPeerTyping = vi.fn();
  const [leading, other] = [open(true), open(false, {}, applyPeerTyping)];
  leading.tabs.post(BEA, systemRow(BEA, T, encodeTypingControl(true)));
  leading.tabs.post(CAL, { ...systemRow(CAL, T, 'Hello'), isSystem: undefined });
  await expect.poll(() => other.store.get().contacts.map(({ did }) => did)).toEqual([CAL]);
  expect(applyPeerTyping).toHaveBeenCalledWith(BEA, true);
});

test('in every tab, a group message that can finally be decrypted replaces its placeholder', async () => {
  const waiting = message(T, '', { canSyncGroup: true, groupId: GROUP_DID });
  const [leading, other] = [open(true), open(false, { conversations: { [GROUP_DID]: [waiting] } })];
  const opened = message(T, 'Hello', { claimedId: T - 3_600_000, groupId: GROUP_DID });
  leading.tabs.post(GROUP_DID, opened);
  await expect.poll(() => other.store.get().conversations[GROUP_DID]).toEqual([opened]);
});

test('two people who are blocked in two tabs at the same moment are blocked in both tabs', async () => {
  stubPage();
  const page = new EventTarget();
  for (const name of ['addEventListener', 'removeEventListener'] as const) vi.stubGlobal(name, page[name].bind(page));
  const store = messagingStore({ blockedPeers: [] });
  const stop = createOtherTabs({ store, services: {} as never, now: () => T }).start();
  store.set('blockedPeers', (all) => blockPeer(all, BEA, 'Bea'));
  saveBlocklist(store.get().blockedPeers, []);
  // The other tab blocks Cal without having seen that this one has blocked Bea.
  writeLocalJson(BLOCKLIST_KEY, [{ did: CAL, name: 'Cal', updatedAt: T }]);
  page.dispatchEvent(Object.assign(new Event('storage'), { key: BLOCKLIST_KEY, newValue: '' }));
  const blocked = () => store.get().blockedPeers.map(({ did }) => did);
  await vi.waitFor(() => expect(blocked().sort()).toEqual([BEA, CAL]), 60_000);
  stop();
});
