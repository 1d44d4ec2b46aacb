/** In a private window, Safari's database takes no Blobs: there it keeps their bytes and their type. */
export type StoredBlob = Blob | { type: string; bytes: ArrayBuffer };

/** `write` changes nothing when it fails, and may be asked a second time. */
export async function storeBlob<T>(content: Blob, write: (stored: StoredBlob) => Promise<T>): Promise<T> {
  try {
    return await write(content);
  } catch {
    return write({ type: content.type, bytes: await content.arrayBuffer() });
  }
}

/** Null when it is none. */
export function readBlob(stored: unknown): Blob | null {
  if (stored instanceof Blob) return stored;
  const { type, bytes } = (stored ?? {}) as { type?: string; bytes?: unknown };
  return bytes instanceof ArrayBuffer ? new Blob([bytes], { type }) : null;
}
