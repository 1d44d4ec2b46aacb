import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { stubPage } from '../../device/testing/stubPage';
import { isDeviceTransferPending, markPendingDeviceTransfer } from '../../foundation/pendingDeviceTransfer';
import type { Did } from '../../foundation/records';
import { BEA, CAL, GROUP_DID, messagingStore, notHiding, person } from '../testing/fixtures';
import { hasProfileVersion, noteProfileSent } from './sentProfiles';
import { createSessionRecovery } from './sessionRecovery';

const DAN = `did:quor:${'d'.repeat(32)}`;

beforeEach(() => {
  stubPage();
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/**
 * Opens the app on the new device. The connection breaks after `envelopes` envelopes were sent. People in `unknown` have no keys at the
 * gateway.
 */
function openPage({ envelopes = Number.POSITIVE_INFINITY, unknown = [] as Did[] } = {}) {
  const told: Did[] = [];
  const reasons: string[] = [];
  const people = [
    person(BEA, 'Bea'),
    person(GROUP_DID, 'Trip', { isGroup: true }),
    person(CAL, 'Cal'),
    person(DAN, 'Dan'),
  ];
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
          isReady: () => told.length < envelopes,
          sendEnvelopeAndWait: async ({ recipient_did }: { recipient_did: Did }) => told.push(recipient_did),
        },
      },
      historyStore: { clearAutoReset: async () => {} },
      messageOutbox: { forgetEnvelopes: async () => {}, sendAgain: async () => {} },
      presenceGuard: notHiding,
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

test('after the account has moved, every friend is told of the new device once, however often the page is closed meanwhile', async () => {
  expect(await openPage().login()).toEqual([]);
  markPendingDeviceTransfer();
  expect(await openPage({ envelopes: 1 }).login()).toEqual([BEA]);
  expect(await openPage({ unknown: [CAL] }).login()).toEqual([DAN]);
  expect(isDeviceTransferPending()).toBe(true);
  expect(await openPage().login()).toEqual([CAL]);
  expect(isDeviceTransferPending()).toBe(false);
  expect(await openPage().login()).toEqual([]);
});

test('the chat mentions a new session, except right after the account has moved to another device', async () => {
  const renew = async () => {
    const { recovery, store, reasons } = openPage();
    await recovery.renewSession(BEA, 'auto');
    return [reasons, Object.keys(store.get().conversations)];
  };
  expect(await renew()).toEqual([['BROKEN_STATE'], [BEA]]);
  // The account has just moved to this device. So it is normal that a friend's message is still encrypted for the former device.
  markPendingDeviceTransfer();
  expect(await renew()).toEqual([['DEVICE_TRANSFER'], []]);
});

type Recovery = ReturnType<typeof openPage>['recovery'];
const bea = [person(BEA, 'Bea')];
test.each<[why: string, renew: (recovery: Recovery) => Promise<unknown>, knows: boolean]>([
  ['the friend uses another phone', (recovery) => recovery.peerRenewedSession(BEA, 'DEVICE_TRANSFER'), false],
  ['the account was restored from a backup', (recovery) => recovery.resetAllPeerSessions(bea), false],
  ['the account has moved', (recovery) => recovery.resetAllPeerSessions(bea, { soft: true }), true],
])(
  'a friend gets the user’s profile again after a new session, unless only the user’s account has moved: %s',
  async (_why, renew, knows) => {
    noteProfileSent(BEA, 'newest');
    const renewed = renew(openPage().recovery);
    await vi.runAllTimersAsync();
    await renewed;
    expect(hasProfileVersion(BEA, 'newest')).toBe(knows);
  },
);
