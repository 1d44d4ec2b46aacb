/**
 * Files that are either complete or missing. A single gateway has them in its data folder, several gateways share them in their database.
 */
/** `reader` is a name. If downloads have to wait, readers with different names take turns. */
export type StoredFile = { size: number; read(reader?: string): AsyncIterable<Uint8Array> };
export type Files = {
  /** Stores a file. `place` is called when everything was read. It returns the name of the file, or undefined to discard the file. */
  write(chunks: Iterable<Uint8Array> | AsyncIterable<Uint8Array>, place: () => string | undefined): Promise<boolean>;
  find(name: string): Promise<StoredFile | undefined>;
  remove(name: string): Promise<unknown>;
  /** The sorted names in a folder. Empty if there is no such folder. */
  list(folder: string): Promise<string[]>;
};
