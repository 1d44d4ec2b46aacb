/**
 * People for tests who can call each other within one page. They have real connections, microphones and cameras, and their signals are
 * passed on in memory.
 */
import { type AppState, createStore, type Store } from '../../foundation/app';
import type { Did } from '../../foundation/records';
import { messagesOf } from '../../messaging/conversations';
import { emptyMessagingState } from '../../messaging/state';
import { knownClock, person } from '../../messaging/testing/fixtures';
import { callLogText } from '../../messaging/wording/callLogText';
import { parseControlMessage, parsePeerControl } from '../../protocol/controlMessage';
import type { CallSignal } from '../../protocol/controls/callSignal';
import { emptyCallsState } from '../callState';
import { type Calls, createCalls } from '../createCalls';

export type Partner = {
  did: Did;
  store: Store;
  calls: Calls;
  toasts: string[];
  /** The signals that this person sent, in order. */
  sent: CallSignal[];
  /** The texts of all messages about calls in the conversation with `did`. */
  rows(did: Did): string[];
  ice: { wait: Promise<void> };
  /**
   * While `wait` is set, the signals that this person sends are held back until it resolves, except those that were encrypted in advance.
   */
  way: { wait?: Promise<void> };
};

export function callPartners<const N extends string>(names: readonly N[]) {
  const didOf = (name: string): Did => `did:quor:${name.padEnd(32, '0')}`;
  const all = new Map<Did, Partner>();
  const world = {
    isOnline: true,
    now: () => Date.now(),
    /** Passes each signal of a call to its recipient. Tests replace this function to read or change the signals. */
    carry: (signal: CallSignal, senderDid: Did, to: Did): void =>
      void setTimeout(() => all.get(to)?.calls.takeSignal(signal, { senderDid, fromMe: false })),
  };
  let lastId = 0;

  function add(name: string): Partner {
    const did = didOf(name);
    const friends = names.filter((other) => other !== name).map((other) => person(didOf(other), other));
    const store = createStore({
      ...emptyMessagingState,
      ...emptyCallsState,
      openSheets: [],
      isCryptoLeader: true,
      myIdentity: { did, nickname: name, createdAt: 0 },
      contacts: friends,
    } as unknown as AppState);
    const partner: Partial<Partner> = { did, store, toasts: [], sent: [] };
    partner.ice = { wait: Promise.resolve() };
    partner.way = {};
    partner.rows = (peer) =>
      messagesOf(store.get().conversations, peer).map(({ text }) => callLogText(parseControlMessage(text) as never));
    partner.calls = createCalls({
      store,
      services: {
        toast: (text: string) => void partner.toasts!.push(text),
        async sendControl(to: Did, text: string) {
          const signal = parsePeerControl(text) as CallSignal;
          if (partner.way!.wait) await partner.way!.wait;
          if (!world.isOnline) return { outcome: 'failed' };
          partner.sent!.push(signal);
          world.carry(signal, did, to);
          return { outcome: 'sent' };
        },
        session: {
          crypto: { encrypt: async (to: Did, text: string) => ({ to, text }) },
          gateway: {
            isReady: () => world.isOnline,
            waitForAuth: async () => world.isOnline,
            sendEnvelope: ({ to, text }: { to: Did; text: string }) =>
              world.carry(parsePeerControl(text) as CallSignal, did, to),
          },
        },
        stateSaver: { onSaved() {} },
        platformPush: {
          showNotification: async () => 1,
          cancelNotification: async () => {},
          cancelCallNotifications: async () => {},
        },
      } as never,
      phone: { cancelCallNotification: async () => {}, setCallAudioRouting: async () => {} },
      getIceServers: async () => {
        await partner.ice!.wait;
        return [];
      },
      now: () => world.now(),
      clock: knownClock(() => world.now()),
      nextMessageId: () => ++lastId,
    });
    all.set(did, partner as Partner);
    return partner as Partner;
  }
  return { world, ...(Object.fromEntries(names.map((name) => [name, add(name)])) as Record<N, Partner>) };
}
