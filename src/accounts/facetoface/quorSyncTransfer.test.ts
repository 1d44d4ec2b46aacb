import { expect, test } from 'vitest';
import { messagingStore } from '../../messaging/testing/fixtures';
import { buildPairingUri } from './pairing';
import { idleTransfer } from './quorSyncState';
import { transferOf } from './quorSyncTransfer';

test("a pairing code without the hash of the old device's certificate is refused as soon as it is scanned", async () => {
  const store = messagingStore({ quorSync: idleTransfer });
  const code = buildPairingUri({ pairId: '1', sessionSecret: 'a1'.repeat(32), senderNickname: 'Ann', createdAt: 1 });
  await transferOf({ store, services: {} as never }).handleScannedPairingUri(code, 'secret');
  expect(store.get().quorSync.error).toEqual({ key: 'quorSync.invalidCode' });
});
