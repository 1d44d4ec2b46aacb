/**
 * The sealed account comes back onto this device. Its seal goes last, in one write: a page that ends before finds it at its next
 * start, clears what is there by halves, and asks for the password again.
 */
import { CryptoWorkerClient } from '../crypto/CryptoWorkerClient';
import { writeLocal } from '../device/localStore';
import type { LocalKey } from '../device/persistedNames';
import { sharedNow } from '../foundation/clock';
import { resolveHttpBase } from '../foundation/origin';
import type { AccountPort } from './accountPort';
import { changeVault, readSealed, type VaultData, type VaultExtras } from './vaultRecord';

/** The gateway may know people of this account whom this device has never seen: nothing is uploaded before they were fetched. */
export const PEOPLE_DUE_KEY: LocalKey = 'halvex_vault_contacts_due_v1';

export type StartCrypto = () => Pick<CryptoWorkerClient, 'init' | 'terminate'>;
type Deps = { port: Pick<AccountPort, 'readPeople' | 'restorePeople'>; startCrypto?: StartCrypto };

export function createSignIn({ port, startCrypto = () => new CryptoWorkerClient() }: Deps) {
  /** `fill` answers what else changes in the vault with that write. */
  return async ({ quorSeedHex, nickname }: VaultData, fill?: () => Promise<VaultExtras>): Promise<void> => {
    const { people, isDue } = (await readSealed(quorSeedHex)) ?? { people: null, isDue: true };
    if (isDue) writeLocal(PEOPLE_DUE_KEY, '1');
    await port.restorePeople(port.readPeople(people));
    const changes = await fill?.();
    const crypto = startCrypto();
    try {
      // A slow phone takes its time, and has an account in the end.
      await crypto.init(resolveHttpBase(), nickname, quorSeedHex, { timeoutMs: 0 });
    } finally {
      crypto.terminate();
    }
    changeVault({ chatsSince: sharedNow(), ...changes, sealed: undefined });
  };
}
