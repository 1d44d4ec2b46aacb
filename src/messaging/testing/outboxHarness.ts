/** A message outbox with a simulated gateway and crypto worker. */

import type { Kv } from '../../device/kv';
import { createMemoryKv } from '../../device/testing/memoryKv';
import type { ExtensionPoints } from '../../foundation/features';
import type { CipherEnvelope, Did } from '../../foundation/records';
import type { Accepted } from '../../gateway/connectionRequest';
import type { RelayEnvelope } from '../../gateway/wire';
import { changeRows, type RowChange } from '../changeRows';
import { createMessageOutbox } from '../sending/messageOutbox';
import { BEA, knownClock, message, messagingStore, noUploads, ownSignals, T } from './fixtures';

export function outboxHarness(kv: Kv = createMemoryKv(), locks?: LockManager) {
  const ids = [T, T + 1, T + 2, T + 3];
  const store = messagingStore({
    conversations: { [BEA]: ids.map((id) => message(id, `text ${id}`, { isSelf: true, status: 'sending' })) },
  });
  const world = {
    isOnline: true,
    /**
     * What the simulated gateway answers when it gets a message. This outbox does not encrypt, so the texts of these messages are in
     * `relayed`.
     */
    accepts: (_text: string): Accepted | Promise<Accepted> => true,
    relayed: [] as string[],
    envelopes: [] as RelayEnvelope[],
    toasts: [] as string[],
    withdrawn: [] as string[],
    encrypt: async (_did: Did, _text: string): Promise<void> => {},
  };
  let sealed = 0;
  const take = async (envelope: RelayEnvelope) => {
    if (!world.isOnline) return false;
    world.relayed.push(envelope.text as string);
    world.envelopes.push(envelope);
    return world.accepts(envelope.text as string);
  };
  const services = {
    session: {
      crypto: {
        encrypt: async (did: Did, text: string, _bundle?: unknown, id = `envelope ${++sealed}`) => {
          await world.encrypt(did, text);
          return { type: 'MESSAGE', id, recipient_did: did, text } as unknown as CipherEnvelope;
        },
      },
      gateway: {
        isReady: () => world.isOnline,
        sendEnvelopeAndWait: take,
        withdraw: (ids: readonly string[]) => void world.withdrawn.push(...ids),
        sendFanoutAndWait: (_members: readonly Did[], envelope: RelayEnvelope) => take(envelope),
      },
    },
    features: { outbound: {} as ExtensionPoints['outbound'] },
    stateSaver: {
      save: async () => {},
      saveOrFail: async () => {},
      storeFirst: <T>(write: () => Promise<T>) => write(),
      reread: async (_threads?: readonly Did[]) => {},
      onSaved: () => {},
      changeMessages: (changes: readonly RowChange[]) => store.set('conversations', (all) => changeRows(all, changes)),
    },
    mediaOutbox: noUploads,
    toast: (text: string) => void world.toasts.push(text),
    ...ownSignals(store),
  };
  const outbox = createMessageOutbox({
    kv,
    locks,
    now: Date.now,
    clock: knownClock(Date.now),
    store,
    services,
  });
  const text = (id: number) => ({ id, conversationId: BEA, isGroup: false, text: `text ${id}` });
  const statuses = () => store.get().conversations[BEA]?.map(({ status }) => status);
  return { outbox, services, store, world, text, statuses };
}
