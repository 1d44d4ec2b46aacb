/**
 * Two tabs of one person: the leading one, which receives, and another one that follows it. Messaging is real; crypto worker, gateway and
 * screens are plain functions that note what they are asked.
 */

import { vi } from 'vitest';
import { readFailure } from '../../crypto/CryptoError';
import { createMemoryKv } from '../../device/testing/memoryKv';
import type { AppState, Services } from '../../foundation/app';
import { didFromIdentityKey } from '../../foundation/did';
import type { CipherEnvelope, Did, PrekeyBundle } from '../../foundation/records';
import type { InboundDelivery, RelayEnvelope } from '../../gateway/wire';
import { createKnownPeople } from '../contacts/knownPeople';
import { createMessaging } from '../createMessaging';
import { createMessageClock } from '../messageClock';
import { createReceiving } from '../receiving/createReceiving';
import type { SendResult } from '../sending/entrySender';
import { knownClock, messagingStore, T } from './fixtures';

export type InboundHarness = ReturnType<typeof createInboundHarness>;

export const keyOf = (digit: string): PrekeyBundle => ({ identity_key: digit.repeat(64) });
export const ownerOf = (digit: string): Did =>
  didFromIdentityKey(Uint8Array.from(Buffer.from(digit.repeat(64), 'hex')));

function createTab(state: Partial<AppState>) {
  const store = messagingStore({ storedStateLoaded: true, ...state });
  /** What the simulated device sent, what the user was told, and which deliveries were confirmed. */
  const sent: [to: Did, text: string][] = [];
  const relayed: RelayEnvelope[] = [];
  const told: string[] = [];
  const confirmed: string[] = [];
  const waitingForDisk: (() => void)[] = [];
  const kv = createMemoryKv();
  const now = () => Date.now() - world.behindMs;
  const nextMessageId = createMessageClock(now);
  const world = {
    isOnline: true,
    /** How far the gateway's clock is behind that of the device. */
    behindMs: 0,
    /** Presses the button of the last toast. */
    pressToast: undefined as (() => void) | undefined,
    decrypt: async ({ text, fails, type }: CipherEnvelope) => {
      // If the envelope has `fails`, decrypting it throws this error: an error code of the crypto worker, or another text.
      if (fails) throw readFailure({ error: fails, code: fails });
      return {
        text: text as string,
        msgType: type,
        senderDid: '',
        isSessionReset: type === 'SESSION_RESET',
        shouldRepublishBundle: false,
        tookMs: 0,
      };
    },
  };
  const done = async () => true as const;
  const bundles = new Map<Did, PrekeyBundle>();
  const send = async (to: Did, text: string): Promise<SendResult> => {
    if (world.isOnline) sent.push([to, text]);
    return { outcome: world.isOnline ? 'sent' : 'failed' };
  };
  const services = {} as Services;
  const fetch = async () => new Response(null, { status: 503 });
  const common = { store, services, now, clock: knownClock(now), nextMessageId, fetch };
  const known = createKnownPeople({ kv, fetch });
  const messaging = {
    ...known,
    ...createReceiving(common),
    ...createMessaging({
      ...common,
      kv,
      contactStore: known.contactStore,
      network: { isOnline: () => world.isOnline, page: new EventTarget() },
    }),
  };
  Object.assign(services, messaging, {
    session: {
      crypto: {
        decrypt: (envelope: CipherEnvelope) => world.decrypt(envelope),
        async confirmSaved(names: string[]) {
          confirmed.push(...names.map((name) => name.split(' ', 1)[0]!));
          return true as const;
        },
        publicBundle: async () => ({ bundle: keyOf('a'), spkRotated: false }),
        async setPeerBundle(did: Did, bundle: PrekeyBundle) {
          bundles.set(did, bundle);
          return true as const;
        },
        evictBundle: done,
        prefetchBundles: async () => ({ fetched: 0 }),
        safetyNumber: async () => '12345 67890',
        resetSession: async (recipient_did: Did) =>
          ({ type: 'SESSION_RESET', id: 'reset', sender_did: '', recipient_did }) as CipherEnvelope,
      },
      gateway: {
        isReady: () => world.isOnline,
        publishBundle: () => {},
        forceReconnect: () => {},
        confirmSaved: (ids: readonly string[]) => void confirmed.push(...ids),
        sendEnvelopeAndWait: async (envelope: RelayEnvelope) => world.isOnline && relayed.push(envelope) > 0,
      },
    },
    features: { inbound: {}, controls: {}, outbound: {} },
    stateSaver: {
      onSaved: (then: () => void) => void waitingForDisk.push(then),
      reread: async () => {},
      changeMessages: () => {},
    },
    sendControl: send,
    messageOutbox: {
      forgetEnvelopes: async () => {},
      sendAgain: async () => {},
      sendNew: ({ conversationId, text }: { conversationId: Did; text: string }) => send(conversationId, text),
    },
    toast(text: string, _ms?: number, action?: { onPress(): void }) {
      told.push(text);
      world.pressToast = action?.onPress;
    },
    offlineCatchUp: { countMessage: () => {} },
    incoming: { arrived: () => {}, seen: () => {} },
    platformPush: { showNotification: async () => undefined },
    mayInterrupt: () => !store.get().inThread,
  });
  services.unread.start();
  const saveToDisk = () => {
    for (const then of waitingForDisk.splice(0)) then();
  };
  return {
    store,
    services,
    receive: services.inboundDispatcher,
    world,
    sent,
    relayed,
    told,
    confirmed,
    bundles,
    saveToDisk,
  };
}

export function createInboundHarness(state: Partial<AppState> = {}) {
  const [leader, follower] = [createTab(state), createTab({ ...state, isCryptoLeader: false })];
  const stops = [leader, follower].map(({ services }) => services.otherTabs.start());
  let count = 0;

  return {
    ...leader,
    follower,

    /** Creates a delivery as it comes from the gateway. Fields in `content` replace the default ones. */
    delivery: (from: Did, content: string | Partial<RelayEnvelope>, relayedAt = T): InboundDelivery => {
      const id = `e${++count}`;
      const fields = typeof content === 'string' ? { text: content } : content;
      const envelope = { type: 'MESSAGE', sender_did: from, recipient_did: '', id, ...fields } as RelayEnvelope;
      return { envelope, relayed_at: relayedAt, delivery_id: `d${count}` };
    },

    /** Waits until timers have fired and the other tab has reacted. Nothing is stored on the disk before the test calls `saveToDisk`. */
    async settle(): Promise<void> {
      for (let i = 0; i < 6; i++) {
        await vi.advanceTimersByTimeAsync(100);
        await new Promise((resolve) => setImmediate(resolve));
      }
    },

    stop(): void {
      for (const stop of stops) stop();
    },
  };
}
