/**
 * Signs in the account whose vault is on this device. The `sealed` mark is removed from the vault at the very end: if the page closes
 * earlier, the next start deletes the incomplete data and asks for the password again.
 */
import { CryptoWorkerClient } from '../crypto/CryptoWorkerClient';
import { writeLocal } from '../device/localStore';
import type { LocalKey } from '../device/persistedNames';
import { sharedNow } from '../foundation/clock';
import { resolveHttpBase } from '../foundation/origin';
import type { AccountPort } from './accountPort';
import { changeVault, readSealed, type VaultData, type VaultExtras } from './vaultRecord';

/**
 * This storage entry is set while the gateway may know contacts that this device does not have yet. Until they are fetched, this device
 * uploads no contact list.
 */
export const CONTACT_LIST_DUE_KEY: LocalKey = 'halvex_vault_contacts_due_v1';

export type StartCrypto = () => Pick<CryptoWorkerClient, 'init' | 'terminate'>;
type Deps = { port: Pick<AccountPort, 'readPeople' | 'restorePeople'>; startCrypto?: StartCrypto };

export function createSignIn({ port, startCrypto = () => new CryptoWorkerClient() }: Deps) {
  /**
   * `fill` is called before the sign-in is complete. It stores further data of the account, such as its chats, and returns changes to the
   * vault.
   */
  return async ({ quorSeedHex, nickname }: VaultData, fill?: () => Promise<VaultExtras>): Promise<void> => {
    const { people, isDue } = (await readSealed(quorSeedHex)) ?? { people: null, isDue: true };
    if (isDue) writeLocal(CONTACT_LIST_DUE_KEY, '1');
    await port.restorePeople(port.readPeople(people));
    const changes = await fill?.();
    const crypto = startCrypto();
    try {
      // No timeout, because creating the keys can take long on a slow phone.
      await crypto.init(resolveHttpBase(), nickname, quorSeedHex, { timeoutMs: 0 });
    } finally {
      crypto.terminate();
    }
    changeVault({ chatsSince: sharedNow(), ...changes, sealed: undefined });
  };
}
