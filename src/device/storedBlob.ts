/** A Blob as it is stored. In private windows, Safari's database refuses Blobs, so their bytes and type are stored there instead. */
export type StoredBlob = Blob | { type: string; bytes: ArrayBuffer };

/**
 * Stores a Blob by calling `write`. If that fails, `write` is called again with the Blob's bytes, so a failed call must not have stored
 * anything.
 */
export async function storeBlob<T>(content: Blob, write: (stored: StoredBlob) => Promise<T>): Promise<T> {
  try {
    return await write(content);
  } catch {
    return write({ type: content.type, bytes: await content.arrayBuffer() });
  }
}

/** Returns the Blob that was stored. Null if `stored` is something else. */
export function readBlob(stored: unknown): Blob | null {
  if (stored instanceof Blob) return stored;
  const { type, bytes } = (stored ?? {}) as { type?: string; bytes?: unknown };
  return bytes instanceof ArrayBuffer ? new Blob([bytes], { type }) : null;
}
