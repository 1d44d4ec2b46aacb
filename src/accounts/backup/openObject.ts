import { mustBeReadable } from '../../device/mustBeReadable';
import { type Fields, parseFields } from '../../foundation/readers';

/**
 * For a JSON file that consists mostly of one very long text: its other fields may have this many bytes before that text, and as many after
 * it.
 */
const MAX_BYTES_BEFORE_OR_AFTER_BACKUP_CIPHERTEXT = 10_000;

export type Opened = { fields: Fields; longText: Blob };

/**
 * Opens a JSON file in which the field `name` is a very long text, such as an encrypted history. Returns that text as a Blob without
 * loading it, and all other fields in `fields`. Null if the file has no field `name`.
 */
export async function openObject(file: Blob, name: string): Promise<Opened | null> {
  await mustBeReadable(file);
  const textAt = async (from: number, to: number) =>
    new TextDecoder('latin1').decode(await file.slice(from, to).arrayBuffer());
  const head = await textAt(0, MAX_BYTES_BEFORE_OR_AFTER_BACKUP_CIPHERTEXT);
  const begin = new RegExp(`"${name}"\\s*:\\s*"`).exec(head);
  if (!begin) return null;
  const start = begin.index + begin[0].length;
  const restAt = Math.max(start, file.size - MAX_BYTES_BEFORE_OR_AFTER_BACKUP_CIPHERTEXT);
  const rest = await textAt(restAt, file.size);
  const length = rest.indexOf('"');
  const fields = parseFields(head.slice(0, start) + rest.slice(length));
  return fields && { fields, longText: file.slice(start, restAt + length) };
}
