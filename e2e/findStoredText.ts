/** Searches everything that the browser stores for the app, so that it also finds data under new names. */
import type { Page } from 'playwright';

/** Lists the databases, records and files that contain these words, in their name or content. */
export const findStoredText = (page: Page, words: string): Promise<string[]> =>
  page.evaluate(async (words) => {
    const places: string[] = [];
    const note = (place: string, text: string) => void ((place + text).includes(words) && places.push(place));
    const textOf = async (value: unknown): Promise<string> => {
      if (value instanceof Blob) return value.text();
      if (value instanceof ArrayBuffer || ArrayBuffer.isView(value))
        return new TextDecoder('latin1').decode(value as ArrayBuffer);
      if (!value || typeof value !== 'object') return String(value);
      return (await Promise.all(Object.entries(value).flat().map(textOf))).join(' ');
    };
    const done = <T>(request: IDBRequest<T>) =>
      new Promise<T>((resolve, reject) => {
        request.onsuccess = () => resolve(request.result);
        request.onerror = () => reject(request.error);
      });
    for (const storage of [localStorage, sessionStorage])
      for (const [name, value] of Object.entries(storage)) note(name, value);
    for (const { name } of await indexedDB.databases()) {
      const database = await done(indexedDB.open(name!));
      for (const store of database.objectStoreNames) {
        const records = database.transaction(store).objectStore(store);
        const [keys, values] = await Promise.all([done(records.getAllKeys()), done(records.getAll())]);
        for (const [i, key] of keys.entries()) note(`${name} ${store} ${await textOf(key)}`, await textOf(values[i]));
      }
      database.close();
    }
    for (const name of await caches.keys()) {
      const cache = await caches.open(name);
      for (const request of await cache.keys())
        note(`${name} ${request.url}`, (await (await cache.match(request))?.text()) ?? '');
    }
    const look = async (folder: FileSystemDirectoryHandle, path: string): Promise<void> => {
      for await (const [name, entry] of (
        folder as unknown as { entries(): AsyncIterable<[string, FileSystemHandle]> }
      ).entries()) {
        const place = `${path}/${name}`;
        note(place, entry.kind === 'file' ? await (await (entry as FileSystemFileHandle).getFile()).text() : '');
        if (entry.kind === 'directory') await look(entry as FileSystemDirectoryHandle, place);
      }
    };
    await look(await navigator.storage.getDirectory(), 'files');
    return places;
  }, words);
