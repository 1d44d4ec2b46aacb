import { mustBeReadable } from '../../device/mustBeReadable';
import { type Fields, parseFields } from '../../foundation/readers';

/** No more than this stands before the long text, and no more behind it. */
const MOST_AROUND = 10_000;

export type Opened = { fields: Fields; letters: Blob };

/**
 * A file of JSON that is nearly all one sealed text. The text of this name stays in the file; an empty one stands for it among the
 * other fields. Null where there is none.
 */
export async function openObject(file: Blob, name: string): Promise<Opened | null> {
  await mustBeReadable(file);
  const textAt = async (from: number, to: number) =>
    new TextDecoder('latin1').decode(await file.slice(from, to).arrayBuffer());
  const head = await textAt(0, MOST_AROUND);
  const begin = new RegExp(`"${name}"\\s*:\\s*"`).exec(head);
  if (!begin) return null;
  const start = begin.index + begin[0].length;
  const restAt = Math.max(start, file.size - MOST_AROUND);
  const rest = await textAt(restAt, file.size);
  const length = rest.indexOf('"');
  const fields = parseFields(head.slice(0, start) + rest.slice(length));
  return fields && { fields, letters: file.slice(start, restAt + length) };
}
