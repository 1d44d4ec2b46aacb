/**
 * Stores files, each of which is either complete or missing. A single gateway has them in its data folder, and several gateways share them
 * in their database.
 */
/**
 * Reads the file in chunks. `reader` names the network from which it is downloaded. If there are many downloads, the networks take turns.
 */
export type StoredFile = { size: number; read(reader?: string): AsyncIterable<Uint8Array> };
export type Files = {
  /**
   * Stores a file. When all chunks were read, `place` is called. It returns the name of the file, or undefined if the file has to be
   * discarded.
   */
  write(chunks: Iterable<Uint8Array> | AsyncIterable<Uint8Array>, place: () => string | undefined): Promise<boolean>;
  find(name: string): Promise<StoredFile | undefined>;
  remove(name: string): Promise<unknown>;
  /** Returns the names of all files in a folder, sorted. Empty if there is no such folder. */
  list(folder: string): Promise<string[]>;
};
