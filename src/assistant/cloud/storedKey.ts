/**
 * The key of a cloud service. It lies in one record, sealed under a key that the browser holds and never hands out, and goes with
 * the account. One that lies readable in local storage is sealed, and removed there.
 */

import { decryptStoredRecord, encryptRecord, generateWrapKey } from '../../crypto/recordCipher';
import { buildSettings } from '../../device/buildSettings';
import type { Kv } from '../../device/kv';
import { readLocal, removeLocal, writeLocal } from '../../device/localStore';
import type { KvKey, LocalKey } from '../../device/persistedNames';
import { readFields } from '../../foundation/readers';

const RECORD: KvKey = 'halvex_assistant_key_v1';
export const AI_API_KEY_STORAGE_KEY: LocalKey = 'halvex_gemini_api_key';
export const AI_KEY_CLEANUP_FLAG_KEY: LocalKey = 'halvex_ai_key_cleanup_v1';

type Retired = { retiredAssistantKey: string; retiredAssistantKeyPrefix: string };

function isRetired(key: string, { retiredAssistantKey }: Retired): boolean {
  try {
    return key === atob(retiredAssistantKey);
  } catch {
    return false;
  }
}

/** Storage that fails holds no key, and none of this ever throws. */
export function createStoredKey(kv: Kv, retired: Retired = buildSettings) {
  const { subtle } = crypto;

  async function seal(key: string) {
    const wrapKey = await generateWrapKey(subtle);
    return { wrapKey, sealed: await encryptRecord(subtle, wrapKey, key) };
  }

  async function carryOver(plain: string): Promise<void> {
    const record = await seal(plain.trim());
    // Signing out empties local storage before the database: whatever is written after that would stay behind.
    await kv.update(RECORD, () => (readLocal(AI_API_KEY_STORAGE_KEY) === plain ? record : undefined));
    removeLocal(AI_API_KEY_STORAGE_KEY);
  }

  async function read(): Promise<string> {
    const plain = readLocal(AI_API_KEY_STORAGE_KEY);
    if (plain?.trim()) {
      // Where it cannot be sealed it stays where it is, and still serves.
      await carryOver(plain).catch(() => {});
      return plain.trim();
    }
    const record = readFields(await kv.get(RECORD));
    if (!record) return '';
    const opened = await decryptStoredRecord(subtle, record.sealed, record.wrapKey as CryptoKey, async () => []);
    return opened?.text.trim() ?? '';
  }

  async function runLegacyKeyCleanup(): Promise<void> {
    if (readLocal(AI_KEY_CLEANUP_FLAG_KEY)) return;
    try {
      const key = await read();
      const { retiredAssistantKeyPrefix: prefix } = retired;
      if (key && ((prefix && key.startsWith(prefix)) || isRetired(key, retired))) await clearApiKey();
      writeLocal(AI_KEY_CLEANUP_FLAG_KEY, '1');
    } catch {
      // The next start tries again.
    }
  }

  async function clearApiKey(): Promise<void> {
    removeLocal(AI_API_KEY_STORAGE_KEY);
    await kv.delete(RECORD).catch(() => {});
  }

  return {
    runLegacyKeyCleanup,
    clearApiKey,

    /** Empty when there is none. */
    async getApiKey(): Promise<string> {
      await runLegacyKeyCleanup();
      const key = await read().catch(() => '');
      if (!key || !isRetired(key, retired)) return key;
      await clearApiKey();
      return '';
    },

    async setApiKey(key: string): Promise<void> {
      // It looks for what lay here before, not for what the user brings now.
      await runLegacyKeyCleanup();
      if (!key.trim()) return clearApiKey();
      try {
        await kv.put(RECORD, await seal(key.trim()));
        removeLocal(AI_API_KEY_STORAGE_KEY);
      } catch {
        // Whoever shows what is stored asks for it.
      }
    },
  };
}
