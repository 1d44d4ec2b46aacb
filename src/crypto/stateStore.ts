/**
 * The core's state at rest, shared by the workers of all tabs. Each leader takes the next number when it begins, and
 * every store checks in its own transaction that this number is still the newest: whoever lost the lead, was frozen
 * meanwhile or outlived a sign-out can no longer write. The wrap key changes only when a leader begins, so the same
 * check proves that the records can be read again.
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
  /** All sessions in one record: only read. One record per peer and per group is written. */
  | 'sessions'
  | `sessions:${string}`
  /** A text that was decrypted but is not yet saved by the page, by its `keptName`. */
  | `unsaved:${string}`
  | 'storage_wrap_key'
  /** For records under a key from the seed, which are only read. */
  | 'storage_salt'
  | 'spk_rotated_at'
  | 'prefetched_bundles'
  | 'leader';
export type CryptoKv = Kv<CryptoRecordKey>;

/** The leader's number and tab. A number alone would come again after the database was deleted. */
export type Term = { epoch: number; owner: string };

/** Another tab leads by now; nothing was stored. */
export class LeadershipLost extends Error {
  constructor() {
    super('another tab leads');
  }
}

export type StoredState = {
  /** A secret export of the core. */
  identity: string | null;
  peerKeys: string | null;
  sessions: string | null;
  spkRotatedAt: number;
  /** Something was unreadable, or in a form that is only read, so everything is to be written anew. */
  outdated: boolean;
};

/** What one store step writes. */
export type StateStep = {
  changes: StateChanges;
  /** Decrypted texts to keep until the page has saved them, by `keptName`. */
  unsaved?: ReadonlyMap<string, string>;
  spkRotatedAt?: number;
  /**
   * "everything": `changes` is the whole state, and records that are not among it go. "new account": so do texts,
   * times and bundles that belonged to the former one.
   */
  scope?: 'everything' | 'new account';
};

/** Texts that the page never reported as saved; the gateway has given up on their envelopes by then. */
const KEEP_UNSAVED_MS = 30 * 86_400_000;
type UnsavedText = { at: number; record: string };

export type StateStore = ReturnType<typeof createStateStore>;

export function createStateStore({ kv, subtle, now }: { kv: CryptoKv; subtle: Subtle; now(): number }) {
  let wrapKey: CryptoKey | null = null;
  const seal = (text: string) => encryptRecord(subtle, wrapKey, text);
  const unseal = async (sealed: unknown): Promise<string | null> =>
    (await decryptStoredRecord(subtle, sealed, wrapKey, async () => []).catch(() => null))?.text ?? null;

  return {
    /** What others keep like the records here. */
    seal,
    unseal,

    /** Begins a leadership: from here on nobody else's stores succeed. */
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
     * Fails when the storage does. Of content that cannot be read, sessions and peer keys are left out one by one;
     * an identity counts as none when a seed is at hand to restore it, and fails the call otherwise.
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

    /** The store step: all or nothing. Fails with `LeadershipLost` when `term` is over. */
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
          writes.set(`unsaved:${id}`, { at: now(), record: await seal(text) } satisfies UnsavedText),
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
      const old = [...kept].filter(([, value]) => !((value as UnsavedText).at > now() - KEEP_UNSAVED_MS));
      if (old.length) await kv.delete(old.map(([key]) => key));
    },
  };
}

function readTerm(stored: unknown): Term {
  const term = readFields(stored);
  return { epoch: readWhole(term?.epoch) ?? 0, owner: readText(term?.owner) ?? '' };
}
