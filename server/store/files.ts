/** Files that are whole or not there. A gateway alone has them in its data folder, several share those in their database. */
/** Readers under different names take turns where they have to wait. */
export type StoredFile = { size: number; read(reader?: string): AsyncIterable<Uint8Array> };
export type Files = {
  /** `place` says where the file goes once all of it was read, or undefined to throw it away. */
  write(chunks: Iterable<Uint8Array> | AsyncIterable<Uint8Array>, place: () => string | undefined): Promise<boolean>;
  find(name: string): Promise<StoredFile | undefined>;
  remove(name: string): Promise<unknown>;
  /** Names in a folder, sorted; none when there is no such folder. */
  list(folder: string): Promise<string[]>;
};
