/**
 * The user's key for a cloud service. It is stored encrypted by another key that the browser does not reveal, and deleted when the user
 * signs out. If local storage has an unencrypted key, it is encrypted and then removed from local storage.
 */

import { decryptStoredRecord, encryptRecord, generateWrapKey } from '../../crypto/recordCipher';
import type { Kv } from '../../device/kv';
import { readLocal, removeLocal } from '../../device/localStore';
import type { KvKey, LocalKey } from '../../device/persistedNames';
import { readFields } from '../../foundation/readers';

const ENCRYPTED_KEY_RECORD: KvKey = 'halvex_assistant_key_v1';
export const AI_API_KEY_STORAGE_KEY: LocalKey = 'halvex_gemini_api_key';

/** Reads and writes the user's key for a cloud service. None of the methods rejects: if the storage fails, there is no key. */
export function createStoredKey(kv: Kv) {
  const { subtle } = crypto;

  async function encryptKey(key: string) {
    const wrapKey = await generateWrapKey(subtle);
    return { wrapKey, sealed: await encryptRecord(subtle, wrapKey, key) };
  }

  async function encryptOldKey(plain: string): Promise<void> {
    const record = await encryptKey(plain.trim());
    // The user may sign out while the API key is being encrypted. Signing out clears local storage first and then the database. So the
    // encrypted key is only written if the unencrypted one is still in local storage. Otherwise it would stay on the device after signing
    // out.
    await kv.update(ENCRYPTED_KEY_RECORD, () => (readLocal(AI_API_KEY_STORAGE_KEY) === plain ? record : undefined));
    removeLocal(AI_API_KEY_STORAGE_KEY);
  }

  async function read(): Promise<string> {
    const plain = readLocal(AI_API_KEY_STORAGE_KEY);
    if (plain?.trim()) {
      // If the API key cannot be encrypted, it stays in local storage and can still be used.
      await encryptOldKey(plain).catch(() => {});
      return plain.trim();
    }
    const record = readFields(await kv.get(ENCRYPTED_KEY_RECORD));
    if (!record) return '';
    const opened = await decryptStoredRecord(subtle, record.sealed, record.wrapKey as CryptoKey, async () => []);
    return opened?.text.trim() ?? '';
  }

  async function clearApiKey(): Promise<void> {
    removeLocal(AI_API_KEY_STORAGE_KEY);
    await kv.delete(ENCRYPTED_KEY_RECORD).catch(() => {});
  }

  return {
    clearApiKey,

    /** Returns the user's key for a cloud service, or an empty text if there is none. */
    getApiKey: (): Promise<string> => read().catch(() => ''),

    async setApiKey(key: string): Promise<void> {
      if (!key.trim()) return clearApiKey();
      try {
        await kv.put(ENCRYPTED_KEY_RECORD, await encryptKey(key.trim()));
        removeLocal(AI_API_KEY_STORAGE_KEY);
      } catch {
        // If the API key could not be stored, no error is thrown. The calling code reads the key again to find out whether it was stored.
      }
    },
  };
}
