import type { Did } from '../foundation/records';
import { CryptoWorkerClient } from './CryptoWorkerClient';

/** Whose keys this device holds. Fails when it has none that can be read. */
export async function findStoredAccount(httpBase: string): Promise<Did> {
  const crypto = new CryptoWorkerClient();
  try {
    return (await crypto.init(httpBase, undefined, undefined, { requireStored: true })).identity.did;
  } finally {
    crypto.terminate();
  }
}
