/**
 * Opens and deletes all IndexedDB databases. Opening one has a time limit. Every open connection is registered here, so that it can be
 * closed when another tab upgrades or deletes the database, or when the user signs out.
 */
import type { DatabaseName } from './persistedNames';

type Connection = { db: IDBDatabase; onClosed?: () => void };
const connections = new Map<string, Set<Connection>>();
let isUpgraded = false;
const listeners = new Set<() => void>();

/** Calls `tell` when a newer build in another tab has upgraded a database that this page had open. Returns a function to unsubscribe. */
export function onIdbUpgraded(tell: () => void): () => void {
  if (isUpgraded) tell();
  listeners.add(tell);
  return () => void listeners.delete(tell);
}

/** Closes a database connection and removes it from the list of open ones. Also calls its `onClosed`, because `close()` fires no event. */
function drop(name: string, connection: Connection): void {
  if (!connections.get(name)?.delete(connection)) return;
  connection.db.close();
  connection.onClosed?.();
}

/**
 * `onClosed` is called once, when this page or the browser has closed the database connection. The connection cannot be used after that.
 */
export function registerIdbConnection(name: DatabaseName, db: IDBDatabase, onClosed?: () => void): void {
  const connection = { db, onClosed };
  const open = connections.get(name) ?? new Set();
  connections.set(name, open.add(connection));
  db.onclose = () => drop(name, connection);
  db.onversionchange = ({ newVersion }) => {
    drop(name, connection);
    // If the `versionchange` event has no new version, the database is being deleted, not upgraded.
    if (!newVersion) return;
    isUpgraded = true;
    for (const tell of listeners) tell();
  };
}

/**
 * Closes this page's connections to the database `name`, or to all databases if there is no `name`. The databases can be opened again
 * afterwards.
 */
export function closeIdbConnections(name?: DatabaseName): void {
  for (const [key, open] of name ? [[name, connections.get(name) ?? []] as const] : connections)
    for (const connection of [...open]) drop(key, connection);
}

/**
 * Opens a database, even if a newer build of the app has already upgraded it. This works because upgrades only add object stores. So a tab
 * that still runs the older build can save its data, and the operator of a gateway can go back to an older build.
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
          // If creating the object stores fails, abort the upgrade. Otherwise the database would have its new version number without its
          // new object stores, and every later attempt to open it would fail.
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

/**
 * If deleting a database takes longer than this, `onHeldOpen` is called. The reason may be another tab that the browser has frozen, so that
 * it does not close its connection.
 */
const TELL_USER_OF_SLOW_DATABASE_DELETION_AFTER_MS = 3_000;

/** Deletes a database. Never fails. Calls `onHeldOpen` if this takes long, because another tab may still have the database open. */
export function deleteIdbDatabase(name: DatabaseName, onHeldOpen?: () => void): Promise<void> {
  closeIdbConnections(name);
  return new Promise((resolve) => {
    const timer = onHeldOpen && setTimeout(onHeldOpen, TELL_USER_OF_SLOW_DATABASE_DELETION_AFTER_MS);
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

/**
 * Returns a function that opens a database once, and gives all callers the same connection. If that connection was closed, the next call
 * opens a new one.
 */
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

/** Increase this version number when records that all tabs use get a new format. Tabs that run the former build then load the new build. */
const APP_DB_VERSION = 1;
/** Opens the database that contains the app's key-value store. */
export const openAppDb = sharedIdb('halvex-app-v1', APP_DB_VERSION, createStores('kv'));

/**
 * Opens the database in which the page stores what the service worker needs for notifications, such as the app's language and which chats
 * are muted.
 */
export const openSwContactsDb = sharedIdb('halvex-sw-contacts-v1', 3, createStores('names', 'muted', 'prefs'));
