/**
 * Every indexed database is opened and deleted here. An open never hangs, and each connection is known, so that an upgrade,
 * a deletion in another tab or a wipe can close it.
 */
import type { DatabaseName } from './persistedNames';

type Connection = { db: IDBDatabase; onClosed?: () => void };
const connections = new Map<string, Set<Connection>>();
let isUpgraded = false;
const listeners = new Set<() => void>();

/** Tells when a newer build in another tab has upgraded a database that this page had open. Returns the undo. */
export function onIdbUpgraded(tell: () => void): () => void {
  if (isUpgraded) tell();
  listeners.add(tell);
  return () => void listeners.delete(tell);
}

/** Closing a connection ourselves fires no event on it, so the registry is cleared in the same step. */
function drop(name: string, connection: Connection): void {
  if (!connections.get(name)?.delete(connection)) return;
  connection.db.close();
  connection.onClosed?.();
}

/** `onClosed` runs once, whoever closed the connection: forget it there. */
export function registerIdbConnection(name: DatabaseName, db: IDBDatabase, onClosed?: () => void): void {
  const connection = { db, onClosed };
  const open = connections.get(name) ?? new Set();
  connections.set(name, open.add(connection));
  db.onclose = () => drop(name, connection);
  db.onversionchange = ({ newVersion }) => {
    drop(name, connection);
    // There is none where the database is deleted.
    if (!newVersion) return;
    isUpgraded = true;
    for (const tell of listeners) tell();
  };
}

/** Closes the connections of one database, or of all. Whoever needs one afterwards opens it anew. */
export function closeIdbConnections(name?: DatabaseName): void {
  for (const [key, open] of name ? [[name, connections.get(name) ?? []] as const] : connections)
    for (const connection of [...open]) drop(key, connection);
}

/**
 * A database that a newer build has upgraded is opened as it is. An upgrade only adds stores, so an older tab can still save what it holds,
 * and a host can go back to the build before.
 */
export function openIdb(
  name: DatabaseName,
  version: number,
  upgrade?: (db: IDBDatabase) => void,
  onClosed?: () => void,
  limitMs = 5_000,
): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    if (!globalThis.indexedDB) throw new Error('IndexedDB not supported in this runtime');
    let settled = false;
    let upgradeError: unknown;
    const settle = (finish: () => void) => {
      if (settled) return;
      settled = true;
      clearTimeout(timer);
      finish();
    };
    const timer =
      limitMs > 0
        ? setTimeout(() => settle(() => reject(new Error(`Timed out opening IndexedDB "${name}"`))), limitMs)
        : undefined;

    const open = (wanted?: number) => {
      const request = indexedDB.open(name, wanted);
      request.onupgradeneeded = () => {
        try {
          upgrade?.(request.result);
        } catch (error) {
          // Without this the version would be kept without its stores, and every later open would fail.
          upgradeError = error;
          request.transaction?.abort();
        }
      };
      request.onblocked = () => closeIdbConnections(name);
      request.onerror = () => {
        if (wanted !== undefined && request.error?.name === 'VersionError') return open();
        settle(() => reject(upgradeError ?? request.error ?? new Error(`Failed opening IndexedDB "${name}"`)));
      };
      request.onsuccess = () => {
        if (settled) return request.result.close();
        settle(() => {
          registerIdbConnection(name, request.result, onClosed);
          resolve(request.result);
        });
      };
    };
    open(version);
  });
}

/** Other pages close their connections when they are asked to, but one that is frozen does not. */
const HELD_OPEN_AFTER_MS = 3_000;

/** Never fails, and ends once the database is gone. `onHeldOpen` hears when that takes long: another page may hold it open. */
export function deleteIdbDatabase(name: DatabaseName, onHeldOpen?: () => void): Promise<void> {
  closeIdbConnections(name);
  return new Promise((resolve) => {
    const timer = onHeldOpen && setTimeout(onHeldOpen, HELD_OPEN_AFTER_MS);
    const done = () => {
      clearTimeout(timer);
      resolve();
    };
    if (!globalThis.indexedDB) return done();
    try {
      const request = indexedDB.deleteDatabase(name);
      request.onsuccess = request.onerror = done;
      request.onblocked = () => closeIdbConnections(name);
    } catch {
      done();
    }
  });
}

/** An opener that hands out one connection for all callers, and opens a new one after it was closed. */
export function sharedIdb(
  name: DatabaseName,
  version: number,
  upgrade: (db: IDBDatabase) => void,
): () => Promise<IDBDatabase> {
  let current: Promise<IDBDatabase> | null = null;
  return () => {
    if (current) return current;
    const forget = () => {
      if (current === opening) current = null;
    };
    const opening = openIdb(name, version, upgrade, forget);
    opening.catch(forget);
    current = opening;
    return opening;
  };
}

export const createStores =
  (...stores: string[]) =>
  (db: IDBDatabase): void => {
    for (const store of stores) if (!db.objectStoreNames.contains(store)) db.createObjectStore(store);
  };

/** Raise it when the form of anything changes that tabs share: tabs of the build before then load the new one. */
const APP_DB_VERSION = 1;
/** The database of the key-value store. */
export const openAppDb = sharedIdb('halvex-app-v1', APP_DB_VERSION, createStores('kv'));

/** Written by the page, read by the service worker: names and mute flags by DID, and the language. */
export const openSwContactsDb = sharedIdb('halvex-sw-contacts-v1', 3, createStores('names', 'muted', 'prefs'));
