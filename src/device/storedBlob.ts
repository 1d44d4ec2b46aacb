/**
 * A Blob in the form in which the database stores it. In private windows, Safari's database refuses Blobs, so there the bytes and the type
 * are stored instead.
 */
export type StoredBlob = Blob | { type: string; bytes: ArrayBuffer };

/**
 * Stores a Blob by calling `write`. If that fails, this calls `write` again with the Blob's bytes instead. So a failed call of `write` must
 * not have stored anything.
 */
export async function storeBlob<T>(content: Blob, write: (stored: StoredBlob) => Promise<T>): Promise<T> {
  try {
    return await write(content);
  } catch {
    return write({ type: content.type, bytes: await content.arrayBuffer() });
  }
}

/** Returns the Blob that was stored in the database. Null if `stored` does not contain one. */
export function readBlob(stored: unknown): Blob | null {
  if (stored instanceof Blob) return stored;
  const { type, bytes } = (stored ?? {}) as { type?: string; bytes?: unknown };
  return bytes instanceof ArrayBuffer ? new Blob([bytes], { type }) : null;
}
