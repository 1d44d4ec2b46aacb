/**
 * The records that the app keeps: one per store or queue, or one per thread or peer under the store's key and a suffix.
 * Whatever changes a record does so by `update`, which reads, changes and writes in one transaction, so that two tabs never
 * write over each other's work.
 */
import { dropBallast } from './ballast';
import { openAppDb } from './idb';
import type { KvKey } from './persistedNames';

export type KvRecordKey = KvKey | `${KvKey}:${string}`;
/** Certain keys, or every key that begins so. */
export type KvSelection<K extends string = KvRecordKey> = readonly K[] | { prefix: K };
export type KvRecords<K extends string = KvRecordKey> = ReadonlyMap<K, unknown>;
export type KvChanges<K extends string = KvRecordKey> = Iterable<readonly [K, unknown]>;

/** `K` are the keys of the database: the app's, unless another one is named. */
export type Kv<K extends string = KvRecordKey> = {
  /** Null when there is none. Check what it holds: another build may have stored it. */
  get(key: K): Promise<unknown>;
  /** The page can draw between two of them. */
  getMany(selection: KvSelection<K>): Promise<KvRecords<K>>;
  /** The same for many small records, all in one step. */
  getSmall(prefix: K): Promise<KvRecords<K>>;
  getKeys(prefix: K): Promise<readonly K[]>;
  /** Replaces a record whatever it holds. */
  put(key: K, value: unknown): Promise<void>;
  delete(selection: K | KvSelection<K>): Promise<void>;
  /**
   * `change` gets the stored value, or null, and returns the next one: null deletes the record, undefined leaves it alone.
   * It must not wait for anything, and runs once more where the disk had no room at first. When it throws nothing is written, and the
   * call fails with that error.
   */
  update<T>(key: K, change: (stored: unknown) => T): Promise<T>;
  /** The same for several records at once: `change` gets those that exist and returns the ones to write, null to delete. */
  updateMany(keys: readonly K[], change: (stored: KvRecords<K>) => KvChanges<K>): Promise<void>;
  /** Resolves once everything that was written before survives a power cut, too. Never fails. */
  flush(): Promise<void>;
};

const isPrefix = <K extends string>(selection: KvSelection<K>): selection is { prefix: K } => 'prefix' in selection;
const rangeOf = (prefix: string) => IDBKeyRange.bound(prefix, `${prefix}\uffff`);

/** Calls `then` inside the transaction, from the callback of the last read. */
function read<K extends string>(
  store: IDBObjectStore,
  selection: KvSelection<K>,
  then: (records: Map<K, unknown>) => void,
): void {
  if (isPrefix(selection)) {
    // Then one by one: the page can draw between two large records.
    const keys = store.getAllKeys(rangeOf(selection.prefix));
    keys.onsuccess = () => read(store, keys.result as K[], then);
    return;
  }
  const records = new Map<K, unknown>();
  if (!selection.length) then(records);
  for (const [i, key] of selection.entries()) {
    const request = store.get(key);
    request.onsuccess = () => {
      if (request.result !== undefined) records.set(key, request.result);
      if (i === selection.length - 1) then(records);
    };
  }
}

/** With "strict" durability a finished change survives even a power cut, which costs some milliseconds a change. */
export function createKv<K extends string = KvRecordKey>(
  open: () => Promise<IDBDatabase>,
  durability: IDBTransactionDurability = 'default',
): Kv<K> {
  /** Reads, then runs `work`, and settles with the transaction: only a finished one has kept anything. */
  async function transactOnce(
    mode: IDBTransactionMode,
    selection: KvSelection<K>,
    work: (records: KvRecords<K>, store: IDBObjectStore) => void,
    options: IDBTransactionOptions = { durability },
  ): Promise<void> {
    const begin = async () => (await open()).transaction('kv', mode, options);
    // The connection may be closed while this call waits for it; the next one is new.
    const transaction = await begin().catch((error) => {
      if (error?.name !== 'InvalidStateError') throw error;
      return begin();
    });
    return new Promise((resolve, reject) => {
      let failure: unknown;
      transaction.oncomplete = () => resolve();
      transaction.onabort = () => reject(failure ?? transaction.error ?? new Error('The transaction was aborted'));
      const store = transaction.objectStore('kv');
      read(store, selection, (records) => {
        try {
          work(records, store);
        } catch (error) {
          failure = error;
          transaction.abort();
        }
      });
    });
  }

  const transact: typeof transactOnce = (...given) =>
    transactOnce(...given).catch(async (error) => {
      if (error?.name !== 'QuotaExceededError') throw error;
      await dropBallast();
      return transactOnce(...given);
    });

  const write = (store: IDBObjectStore, key: K, value: unknown) => {
    if (value === null) store.delete(key);
    else if (value !== undefined) store.put(value, key);
  };

  return {
    async get(key) {
      let value: unknown = null;
      await transact('readonly', [key], (records) => {
        value = records.get(key) ?? null;
      });
      return value;
    },
    async getMany(selection) {
      let found: KvRecords<K> = new Map();
      await transact('readonly', selection, (records) => {
        found = records;
      });
      return found;
    },
    async getSmall(prefix) {
      let keys!: IDBRequest<IDBValidKey[]>;
      let values!: IDBRequest<unknown[]>;
      await transact('readonly', [], (_, store) => {
        keys = store.getAllKeys(rangeOf(prefix));
        values = store.getAll(rangeOf(prefix));
      });
      return new Map(keys.result.map((key, i) => [key as K, values.result[i]]));
    },
    async getKeys(prefix) {
      let keys!: IDBRequest<IDBValidKey[]>;
      await transact('readonly', [], (_, store) => {
        keys = store.getAllKeys(rangeOf(prefix));
      });
      return keys.result as K[];
    },
    put: (key, value) => transact('readwrite', [], (_, store) => write(store, key, value)),
    delete: (selection) =>
      transact('readwrite', [], (_, store) => {
        if (typeof selection === 'string') store.delete(selection);
        else if (isPrefix(selection)) store.delete(rangeOf(selection.prefix));
        else for (const key of selection) store.delete(key);
      }),
    async update(key, change) {
      let next!: ReturnType<typeof change>;
      await transact('readwrite', [key], (records, store) => {
        next = change(records.get(key) ?? null);
        write(store, key, next);
      });
      return next;
    },
    updateMany: (keys, change) =>
      transact('readwrite', keys, (records, store) => {
        for (const [key, value] of change(records)) write(store, key, value);
      }),
    async flush() {
      // Browsers keep one log: a change that has to be on the disk brings along all that stands before it.
      const touch = (_: unknown, store: IDBObjectStore) => {
        store.put(0, '');
        store.delete('');
      };
      // A full disk takes nothing more, and has what it took.
      await transactOnce('readwrite', [], touch, { durability: 'strict' }).catch(() => undefined);
    },
  };
}

/** The app's own store. Services take it as a dependency of type `Kv`. */
export const kv: Kv = createKv(openAppDb);
