/**
 * The app's key-value store. Each kind of data has one record, or one record for each thread or contact: its key then ends with the id of
 * that thread or contact. Change records by `update`, which reads and writes in one transaction, so that two tabs never overwrite each
 * other's changes.
 */
import { freeDiskReserve } from './diskReserve';
import { openAppDb } from './idb';
import type { KvKey } from './persistedNames';

export type KvRecordKey = KvKey | `${KvKey}:${string}`;
/** Which records to read or delete: those with the listed keys, or all whose key begins with `prefix`. */
export type KvSelection<K extends string = KvRecordKey> = readonly K[] | { prefix: K };
export type KvRecords<K extends string = KvRecordKey> = ReadonlyMap<K, unknown>;
export type KvChanges<K extends string = KvRecordKey> = Iterable<readonly [K, unknown]>;

/** A key-value store. `K` is the type of its keys; by default, these are the keys of the app's own database. */
export type Kv<K extends string = KvRecordKey> = {
  /**
   * Reads a record. Null if it does not exist. The caller has to check the value's type, because an older or newer build of the app may
   * have stored it.
   */
  get(key: K): Promise<unknown>;
  /** Reads several records one after another, so that the page can redraw between two of them. */
  getMany(selection: KvSelection<K>): Promise<KvRecords<K>>;
  /**
   * Reads all records whose key begins with `prefix` in one step. Use this only for small records, because the page cannot redraw until all
   * are read.
   */
  getSmall(prefix: K): Promise<KvRecords<K>>;
  getKeys(prefix: K): Promise<readonly K[]>;
  /** Writes a record without reading its former value. */
  put(key: K, value: unknown): Promise<void>;
  delete(selection: K | KvSelection<K>): Promise<void>;
  /**
   * Changes a record. `change` gets its stored value, or null if there is none, and returns the new value. If it returns null, the record
   * is deleted, and if it returns undefined, the record stays as it is. `change` must be synchronous, and is called again if the disk was
   * full at first. If it throws, nothing is written, and `update` fails with that error.
   */
  update<T>(key: K, change: (stored: unknown) => T): Promise<T>;
  /**
   * Updates several records in one transaction. `change` gets those records that exist, and returns the records to write. The value null
   * deletes a record.
   */
  updateMany(keys: readonly K[], change: (stored: KvRecords<K>) => KvChanges<K>): Promise<void>;
  /** Resolves when all earlier writes are safely on the disk, so that even a power cut could not undo them. Never fails. */
  flush(): Promise<void>;
};

const isPrefix = <K extends string>(selection: KvSelection<K>): selection is { prefix: K } => 'prefix' in selection;
const rangeOf = (prefix: string) => IDBKeyRange.bound(prefix, `${prefix}\uffff`);

/** Reads records and passes them to `then` while the database transaction is still open. */
function read<K extends string>(
  store: IDBObjectStore,
  selection: KvSelection<K>,
  then: (records: Map<K, unknown>) => void,
): void {
  if (isPrefix(selection)) {
    // Read the keys first and then each record, so that the page can redraw between two large records.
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

/**
 * Creates a key-value store. With "strict" durability, even a power cut cannot undo a completed write, but each write takes some
 * milliseconds longer.
 */
export function createKv<K extends string = KvRecordKey>(
  open: () => Promise<IDBDatabase>,
  durability: IDBTransactionDurability = 'default',
): Kv<K> {
  /**
   * Reads records and runs `work` on them in one transaction. Resolves when the transaction has ended, because nothing is stored before
   * that.
   */
  async function transactOnce(
    mode: IDBTransactionMode,
    selection: KvSelection<K>,
    work: (records: KvRecords<K>, store: IDBObjectStore) => void,
    options: IDBTransactionOptions = { durability },
  ): Promise<void> {
    const begin = async () => (await open()).transaction('kv', mode, options);
    // The database connection may be closed just before this transaction begins. The second attempt opens a new connection.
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
      await freeDiskReserve();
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
      // Browsers write changes to the disk in the order in which they were made. So when this write with "strict" durability is on the
      // disk, all earlier writes are, too.
      const touch = (_: unknown, store: IDBObjectStore) => {
        store.put(0, '');
        store.delete('');
      };
      // On a full disk, only this extra write fails, which does not matter: all earlier writes are stored.
      await transactOnce('readwrite', [], touch, { durability: 'strict' }).catch(() => undefined);
    },
  };
}

/** The key-value store in the app's own database. Services get it as a dependency of type `Kv`, so that tests can replace it. */
export const kv: Kv = createKv(openAppDb);
