/**
 * The stored state of the crypto core, shared by the workers of all tabs. A tab that takes the lead gets the next
 * leader number, and each write checks in its own transaction that this number is still the newest. So a tab that lost
 * the lead, was frozen or missed a sign-out cannot write any more. The key that encrypts the records only changes when
 * a tab takes the lead, so the same check proves that the records can be decrypted later.
 */
import type { Kv } from '../device/kv';
import { fromHex } from '../foundation/bytes';
import { readFields, readText, readWhole } from '../foundation/readers';
import { join_sessions, type StateChanges } from './core/CryptoEngine';
import {
  decryptStoredRecord,
  deriveStorageKeys,
  encryptRecord,
  generateWrapKey,
  type OpenedRecord,
  type Subtle,
} from './recordCipher';

export type CryptoRecordKey =
  | 'identity'
  | 'peer_keys'
  /** An older record with all sessions, which is only read. The app now writes one record for each peer and group. */
  | 'sessions'
  | `sessions:${string}`
  /** A message that the worker has decrypted, but that the page has not stored yet. `unsavedMessageName` makes the name of this record. */
  | `unsaved:${string}`
  | 'storage_wrap_key'
  /** The salt for older records, which are encrypted with a key from the seed. */
  | 'storage_salt'
  | 'spk_rotated_at'
  | 'prefetched_bundles'
  | 'leader';
export type CryptoKv = Kv<CryptoRecordKey>;

/**
 * Identifies a period in which one tab leads, by the leader number and the tab's id. The number alone is not enough,
 * because it begins again when the database is deleted.
 */
export type Term = { epoch: number; owner: string };

/** Thrown when another tab has taken the lead. Nothing was stored. */
export class LeadershipLost extends Error {
  constructor() {
    super('another tab leads');
  }
}

export type StoredState = {
  /** The account with its secrets, as `export_identity` of the crypto core returns it. */
  identity: string | null;
  peerKeys: string | null;
  sessions: string | null;
  spkRotatedAt: number;
  /** True if a record was unreadable or has an older form, so that all records should be written again. */
  outdated: boolean;
};

/** The changes of the crypto state that one database transaction writes. */
export type StateStep = {
  changes: StateChanges;
  /** Decrypted messages to keep until the page has stored them, by their `unsavedMessageName`. */
  unsaved?: ReadonlyMap<string, string>;
  spkRotatedAt?: number;
  /**
   * "everything": `changes` is the whole state, so all other sessions are deleted. "new account": everything else of the former account is
   * deleted as well, such as unsaved messages and cached key bundles.
   */
  scope?: 'everything' | 'new account';
};

/**
 * The worker keeps a decrypted message until the page has stored it, but no longer than this. After this time, the gateway does not deliver
 * the message again.
 */
const DECRYPTED_BUT_UNSAVED_MESSAGE_LIFETIME_MS = 30 * 86_400_000;
type UnsavedMessage = { at: number; record: string };

export type StateStore = ReturnType<typeof createStateStore>;

export function createStateStore({ kv, subtle, now }: { kv: CryptoKv; subtle: Subtle; now(): number }) {
  let wrapKey: CryptoKey | null = null;
  const seal = (text: string) => encryptRecord(subtle, wrapKey, text);
  const unseal = async (sealed: unknown): Promise<string | null> =>
    (await decryptStoredRecord(subtle, sealed, wrapKey, async () => []).catch(() => null))?.text ?? null;

  return {
    /** Encrypts and decrypts secrets of other parts of the app, with the key for the records of this database. */
    seal,
    unseal,

    /** Makes this tab the leader. After that, the database refuses the changes of all other tabs. */
    async claim(owner: string, atLeast: number): Promise<Term> {
      const fresh = (await kv.get('storage_wrap_key')) ?? (await generateWrapKey(subtle));
      let term: Term | undefined;
      await kv.updateMany(['leader', 'storage_wrap_key'], (stored) => {
        const key = stored.get('storage_wrap_key') ?? fresh;
        wrapKey = key as CryptoKey;
        term = { epoch: Math.max(readTerm(stored.get('leader')).epoch, atLeast) + 1, owner };
        return [
          ['leader', term],
          ['storage_wrap_key', key],
        ];
      });
      return term!;
    },

    /**
     * Reads the stored state. Unreadable sessions and peer keys are skipped one by one. An unreadable identity counts as missing if a seed
     * is given that can restore it. Otherwise this throws, as it does if the database fails.
     */
    async load(seedText?: string): Promise<StoredState> {
      const stored = await kv.getMany(['identity', 'peer_keys', 'storage_wrap_key', 'storage_salt', 'spk_rotated_at']);
      const storedSessions = await kv.getMany({ prefix: 'sessions' });
      wrapKey = (stored.get('storage_wrap_key') as CryptoKey | undefined) ?? wrapKey;

      let derived: Promise<CryptoKey[]> | undefined;
      const seedKeys = () => {
        derived ??= seedText
          ? deriveStorageKeys(subtle, seedText, fromHex(readText(stored.get('storage_salt')) ?? ''))
          : Promise.resolve([]);
        return derived;
      };
      let outdated = false;
      const open = async (value: unknown, optional: boolean): Promise<string | null> => {
        let record: OpenedRecord | null = null;
        try {
          record = await decryptStoredRecord(subtle, value, wrapKey, seedKeys);
        } catch (error) {
          if (!optional) throw error;
          outdated = true;
        }
        if (record && !record.current) outdated = true;
        return record?.text ?? null;
      };

      const identity = await open(stored.get('identity'), Boolean(seedText));
      const peerKeys = await open(stored.get('peer_keys'), true);
      const allInOne = await open(storedSessions.get('sessions'), true);
      const records: Record<string, string> = {};
      await Promise.all(
        [...storedSessions].map(async ([key, value]) => {
          const text = key === 'sessions' ? null : await open(value, true);
          if (text !== null) records[key.slice('sessions:'.length)] = text;
        }),
      );
      return {
        identity,
        peerKeys,
        sessions: allInOne ?? join_sessions(records),
        spkRotatedAt: Number(stored.get('spk_rotated_at')) || 0,
        outdated: outdated || allInOne !== null,
      };
    },

    /** Stores changes in one transaction. Fails with `LeadershipLost` if another tab has taken the lead since `term` began. */
    async persistEngineState(term: Term, { changes, unsaved, spkRotatedAt, scope }: StateStep): Promise<void> {
      const writes = new Map<CryptoRecordKey, unknown>();
      if (scope) for (const key of (await kv.getMany({ prefix: 'sessions' })).keys()) writes.set(key, null);
      if (scope === 'new account') {
        for (const key of (await kv.getMany({ prefix: 'unsaved:' })).keys()) writes.set(key, null);
        writes.set('spk_rotated_at', null).set('prefetched_bundles', null);
      }
      if (spkRotatedAt !== undefined) writes.set('spk_rotated_at', String(spkRotatedAt));
      const texts: (readonly [CryptoRecordKey, string | null | undefined])[] = [
        ['identity', changes.identity],
        ['peer_keys', changes.peer_keys],
        ...Object.entries(changes.sessions).map(([name, text]) => [`sessions:${name}`, text] as const),
      ];
      await Promise.all([
        ...texts.map(async ([key, text]) => writes.set(key, text && (await seal(text)))),
        ...[...(unsaved ?? [])].map(async ([id, text]) =>
          writes.set(`unsaved:${id}`, { at: now(), record: await seal(text) } satisfies UnsavedMessage),
        ),
      ]);
      await kv.updateMany(['leader'], (stored) => {
        const leader = readTerm(stored.get('leader'));
        if (leader.epoch !== term.epoch || leader.owner !== term.owner) throw new LeadershipLost();
        return writes;
      });
    },

    async findUnsaved(name: string): Promise<string | null> {
      return unseal(readFields(await kv.get(`unsaved:${name}`))?.record);
    },

    forgetUnsaved: (names: readonly string[]): Promise<void> =>
      kv.delete(names.map((name) => `unsaved:${name}` as const)),

    async pruneUnsaved(): Promise<void> {
      const kept = await kv.getMany({ prefix: 'unsaved:' });
      const old = [...kept].filter(
        ([, value]) => !((value as UnsavedMessage).at > now() - DECRYPTED_BUT_UNSAVED_MESSAGE_LIFETIME_MS),
      );
      if (old.length) await kv.delete(old.map(([key]) => key));
    },
  };
}

function readTerm(stored: unknown): Term {
  const term = readFields(stored);
  return { epoch: readWhole(term?.epoch) ?? 0, owner: readText(term?.owner) ?? '' };
}
