/** What the page lends the account's services: its stores, its directory, and the say over what runs. */
import { kv } from '../../device/kv';
import type { App } from '../../foundation/app';
import { createAccountPort } from '../../messaging/stored/accountPort';
import type { AccountHost } from '../../vault/accountServices';

export function createAccountHost({ store, services }: App): AccountHost {
  return {
    port: createAccountPort({ store, kv, services }),
    currentDid: () => store.get().myIdentity?.did,
    stopSession: () => services.sessionRunner.stop(),
    async resetStores() {
      services.profileStore.clear();
      services.sessionRunner.forgetState();
      await Promise.allSettled([services.messageOutbox.clear(), services.historyStore.clearAll()]);
    },
    checkAvailability: (quorId, did) => services.quorIdService.checkAvailability(quorId, did),
  };
}
