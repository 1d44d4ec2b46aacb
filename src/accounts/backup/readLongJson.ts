import { type Fields, parseFields } from '../../foundation/readers';

const [QUOTE, COMMA, BACKSLASH] = [0x22, 0x2c, 0x5c];
const [OPEN_LIST, CLOSE_LIST, OPEN_OBJECT, CLOSE_OBJECT] = [0x5b, 0x5d, 0x7b, 0x7d];

/**
 * Parses a JSON object that arrives in pieces. `long` names its longest field, an object whose own fields are passed to `take` one by one.
 * Returns the other fields, or null if the text is not a JSON object.
 */
export async function readLongJson(
  pieces: AsyncIterable<string>,
  long: string,
  take: (member: Fields) => Promise<void>,
): Promise<Fields | null> {
  const others: [string, unknown][] = [];
  /** The JSON text that was received but not parsed yet. The field that is being read begins at `start`. */
  let text = '';
  let at = 0;
  let start = 0;
  let depth = 0;
  /** The depth of the fields that are parsed now: 1 for fields of the whole object, 2 for fields of the long object in it. */
  let level = 1;
  let isQuoted = false;
  let isEscaped = false;

  /** Parses the field between the positions `start` and `at` of the text. Returns false if it is not valid JSON. */
  async function readMember(): Promise<boolean> {
    const member = parseFields(`{${text.slice(start, at)}}`);
    if (member && level === 2) await take(member);
    else if (member) others.push(...Object.entries(member));
    start = at + 1;
    return member !== null;
  }

  for await (const piece of pieces) {
    text = text.slice(start) + piece;
    at -= start;
    start = 0;
    for (; at < text.length; at++) {
      const code = text.charCodeAt(at);
      if (isQuoted) {
        if (isEscaped) isEscaped = false;
        else if (code === BACKSLASH) isEscaped = true;
        else if (code === QUOTE) isQuoted = false;
      } else if (code === QUOTE) isQuoted = true;
      else if (code === OPEN_OBJECT || code === OPEN_LIST) {
        depth++;
        const isLong =
          depth === 2 && code === OPEN_OBJECT && text.slice(start, at).trim() === `${JSON.stringify(long)}:`;
        if (isLong) level = 2;
        if (depth === 1 || isLong) start = at + 1;
      } else if (code === COMMA || code === CLOSE_OBJECT || code === CLOSE_LIST) {
        if (depth === level && !(await readMember())) return null;
        if (code === COMMA) continue;
        depth--;
        if (depth < level) level = 1;
      }
    }
  }
  return depth || isQuoted ? null : Object.fromEntries(others);
}
