/** A Blob as it is stored. In private windows, Safari's database refuses Blobs, so their bytes and type are stored there instead. */
export type StoredBlob = Blob | { type: string; bytes: ArrayBuffer };

/** Stores a Blob with `write`, which may be called twice. So a call of it that fails must change nothing. */
export async function storeBlob<T>(content: Blob, write: (stored: StoredBlob) => Promise<T>): Promise<T> {
  try {
    return await write(content);
  } catch {
    return write({ type: content.type, bytes: await content.arrayBuffer() });
  }
}

/** Null if `stored` is not a stored Blob. */
export function readBlob(stored: unknown): Blob | null {
  if (stored instanceof Blob) return stored;
  const { type, bytes } = (stored ?? {}) as { type?: string; bytes?: unknown };
  return bytes instanceof ArrayBuffer ? new Blob([bytes], { type }) : null;
}
