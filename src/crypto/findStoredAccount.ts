import type { Did } from '../foundation/records';
import { CryptoWorkerClient } from './CryptoWorkerClient';

/** The DID of the account whose keys are stored on this device. Fails if there is none, or if its keys cannot be read. */
export async function findStoredAccount(httpBase: string): Promise<Did> {
  const crypto = new CryptoWorkerClient();
  try {
    return (await crypto.init(httpBase, undefined, undefined, { requireStored: true })).identity.did;
  } finally {
    crypto.terminate();
  }
}
