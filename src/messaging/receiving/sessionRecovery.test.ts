import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { stubPage } from '../../device/testing/stubPage';
import { isDeviceTransferPending, markPendingDeviceTransfer } from '../../foundation/pendingDeviceTransfer';
import type { Did } from '../../foundation/records';
import { BEA, CAL, GROUP, inTheOpen, messagingStore, person } from '../testing/fixtures';
import { createSessionRecovery } from './sessionRecovery';
import { hasHeard, noteHeard } from './toldProfile';

const DAN = `did:quor:${'d'.repeat(32)}`;

beforeEach(() => {
  stubPage();
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** A page on the new device. Its line breaks after `letters`, and `unknown` have no keys at the gateway. */
function openPage({ letters = Number.POSITIVE_INFINITY, unknown = [] as Did[] } = {}) {
  const told: Did[] = [];
  const reasons: string[] = [];
  const people = [person(BEA, 'Bea'), person(GROUP, 'Trip', { isGroup: true }), person(CAL, 'Cal'), person(DAN, 'Dan')];
  const store = messagingStore({ contacts: people });
  const recovery = createSessionRecovery({
    store,
    services: {
      session: {
        crypto: {
          evictBundle: async () => {},
          async resetSession(did: Did, reason: string) {
            if (unknown.includes(did)) throw new Error('PEER_NO_KEYS');
            reasons.push(reason);
            return { recipient_did: did };
          },
        },
        gateway: {
          isReady: () => told.length < letters,
          deliverEnvelope: async ({ recipient_did }: { recipient_did: Did }) => told.push(recipient_did),
        },
      },
      historyStore: { clearAutoReset: async () => {} },
      messageOutbox: { forgetEnvelopes: async () => {}, sendAgain: async () => {} },
      discretion: inTheOpen,
      otherDevice: { noteRenewed() {}, isKnown: () => false },
      receipts: { sayAgain() {} },
    },
    nextMessageId: () => 1,
  } as never);
  return {
    ...{ recovery, store, reasons },
    async login() {
      const done = recovery.finishDeviceTransfer();
      await vi.runAllTimersAsync();
      await done;
      return told.splice(0);
    },
  };
}

test('every friend hears once that the account has moved, however often the page is closed meanwhile', async () => {
  expect(await openPage().login()).toEqual([]);
  markPendingDeviceTransfer();
  expect(await openPage({ letters: 1 }).login()).toEqual([BEA]);
  expect(await openPage({ unknown: [CAL] }).login()).toEqual([DAN]);
  expect(isDeviceTransferPending()).toBe(true);
  expect(await openPage().login()).toEqual([CAL]);
  expect(isDeviceTransferPending()).toBe(false);
  expect(await openPage().login()).toEqual([]);
});

test('a session that begins anew is spoken of in the chat only where somebody could wonder why', async () => {
  const renew = async () => {
    const { recovery, store, reasons } = openPage();
    await recovery.renewSession(BEA, 'auto');
    return [reasons, Object.keys(store.get().conversations)];
  };
  expect(await renew()).toEqual([['BROKEN_STATE'], [BEA]]);
  // A friend's letter came before they could hear that the user is back.
  markPendingDeviceTransfer();
  expect(await renew()).toEqual([['DEVICE_TRANSFER'], []]);
});

type Recovery = ReturnType<typeof openPage>['recovery'];
const bea = [person(BEA, 'Bea')];
test.each<[why: string, renew: (recovery: Recovery) => Promise<unknown>, knows: boolean]>([
  ['she uses another phone', (recovery) => recovery.peerRenewedSession(BEA, 'DEVICE_TRANSFER'), false],
  ['she came out of a backup', (recovery) => recovery.resetAllPeerSessions(bea), false],
  ['the account has moved', (recovery) => recovery.resetAllPeerSessions(bea, { soft: true }), true],
])('whether a friend knows the profile after a new session because %s', async (_why, renew, knows) => {
  noteHeard(BEA, 'newest');
  const renewed = renew(openPage().recovery);
  await vi.runAllTimersAsync();
  await renewed;
  expect(hasHeard(BEA, 'newest')).toBe(knows);
});
