import { createMemoryKv } from '../../../device/testing/memoryKv';
import type { Services } from '../../../foundation/app';
import type { ChatMessage, Contact } from '../../../foundation/records';
import { appendMessages, messagesOf } from '../../../messaging/conversations';
import { createContactStore } from '../../../messaging/stored/contactStore';
import { createHistoryStore } from '../../../messaging/stored/historyStore';
import { ProfileStore } from '../../../messaging/stored/profileStore';
import { createStateSaver } from '../../../messaging/stored/stateSaver';
import { BEA, ME, messagingStore } from '../../../messaging/testing/fixtures';
import type { FileApp } from '../backupFile';

/** A test device with its own storage and a chat with Bea. `isRunning`: an account is open on it. */
export async function backupDevice(contacts: Contact[] = [], rows: ChatMessage[] = [], isRunning = true) {
  // Each call creates its own storage, so two devices in one test share nothing through it.
  const kv = createMemoryKv();
  const contactStore = createContactStore({ kv });
  const historyStore = createHistoryStore({ kv, contactStore, now: Date.now });
  const store = messagingStore();
  // Collects the group ids from both ways of starting a group log, in the order of the calls.
  const begun: string[] = [];
  const renewed: string[] = [];
  /**
   * `agrees`: whether the user agrees to restore deleted messages. `asked`: for each time that the user was asked, the number of deleted
   * messages.
   */
  const user = { agrees: false, asked: [] as number[] };
  const vault = { lacksHistory: false };
  const services = {
    overlays: {
      // Notes the first number in the dialog's title and answers with `agrees`. The title 'Restore
      // 12 messages?' adds 12, and a title without digits adds 0. `push` returns the new length,
      // which is at least 1, so the comparison always holds and `agrees` alone decides.
      confirm: async ({ title }: { title: string }) => user.asked.push(Number(/\d+/.exec(title))) > 0 && user.agrees,
    },
    session: isRunning ? {} : null,
    accountVault: {
      // Reads the flag at each call, so it follows the two methods below and any change that a
      // test makes to `vault`.
      lacksHistory: () => vault.lacksHistory,
      awaitHistory: () => void Object.assign(vault, { lacksHistory: true }),
      settleHistory: () => void Object.assign(vault, { lacksHistory: false }),
    },
    features: { backups: {} },
    contactStore,
    profileStore: ProfileStore,
    historyStore,
    stateSaver: createStateSaver({ store, historyStore }),
    securityAuditLog: { record: () => {} },
    groupLogs: {
      begin: (did: string) => void begun.push(did),
      storeFromOtherDevice: async (known: readonly { id: string }[]) => void begun.push(...known.map(({ id }) => id)),
    },
    sessionRecovery: {
      // Records whose sessions were to be renewed, and renews none.
      resetAllPeerSessions: async (people: Contact[]) => {
        renewed.push(...people.map(({ did }) => did));
        return false;
      },
    },
  };
  const app = { store, services } as unknown as FileApp & { services: Pick<Services, 'securityAuditLog'> };
  if (isRunning) {
    // Loading comes before the state is filled, and saving comes last, so that the given contacts
    // and messages are part of what is saved.
    await Promise.all([historyStore.loadContacts(), historyStore.loadConversations(), historyStore.loadDrafts()]);
    store.set('myIdentity', { did: ME, nickname: 'Me' } as never);
    store.set('storedStateLoaded', true);
    store.set('contacts', contacts);
    store.set('conversations', (all) => appendMessages(all, BEA, rows));
    await services.stateSaver.save();
  }
  const texts = (did: string) => messagesOf(store.get().conversations, did).map(({ text }) => text);
  // `user`, `vault` and the two lists are the same objects that the services use. Setting
  // `user.agrees` later therefore changes the next answer.
  return { ...app, kv, vault, stores: historyStore, begun, renewed, user, texts };
}
