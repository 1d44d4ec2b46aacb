import { mustBeReadable } from '../../device/mustBeReadable';
import { type Fields, parseFields } from '../../foundation/readers';

/** In a JSON file with one very long text: the limit for all other fields before that text, and again for those after it. */
const MAX_OTHER_FIELDS_BYTES = 10_000;

export type Opened = { fields: Fields; longText: Blob };

/**
 * Opens a JSON file with one very long text, such as an encrypted history, without loading that text. `name` is its field, which is
 * empty in `fields`. Null if the file has no such field.
 */
export async function openObject(file: Blob, name: string): Promise<Opened | null> {
  await mustBeReadable(file);
  const textAt = async (from: number, to: number) =>
    new TextDecoder('latin1').decode(await file.slice(from, to).arrayBuffer());
  const head = await textAt(0, MAX_OTHER_FIELDS_BYTES);
  const begin = new RegExp(`"${name}"\\s*:\\s*"`).exec(head);
  if (!begin) return null;
  const start = begin.index + begin[0].length;
  const restAt = Math.max(start, file.size - MAX_OTHER_FIELDS_BYTES);
  const rest = await textAt(restAt, file.size);
  const length = rest.indexOf('"');
  const fields = parseFields(head.slice(0, start) + rest.slice(length));
  return fields && { fields, longText: file.slice(start, restAt + length) };
}
