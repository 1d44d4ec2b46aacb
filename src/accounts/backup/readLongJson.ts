import { type Fields, parseFields } from '../../foundation/readers';

const [QUOTE, COMMA, BACKSLASH] = [0x22, 0x2c, 0x5c];
const [OPEN_LIST, CLOSE_LIST, OPEN, CLOSE] = [0x5b, 0x5d, 0x7b, 0x7d];

/**
 * Reads a JSON object as it comes in. Nearly all of it lies in one of its members, `long`, an object whose own members go to `take`,
 * one by one; the answer holds the others. Null when it is no JSON object.
 */
export async function readLongJson(
  pieces: AsyncIterable<string>,
  long: string,
  take: (member: Fields) => Promise<void>,
): Promise<Fields | null> {
  const others: [string, unknown][] = [];
  /** What is not read yet: it begins with a member. */
  let text = '';
  let at = 0;
  let start = 0;
  let depth = 0;
  /** How deep the members lie that are read now: 2 within the long one. */
  let level = 1;
  let isQuoted = false;
  let isEscaped = false;

  /** False for what is none. */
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
      else if (code === OPEN || code === OPEN_LIST) {
        depth++;
        const isLong = depth === 2 && code === OPEN && text.slice(start, at).trim() === `${JSON.stringify(long)}:`;
        if (isLong) level = 2;
        if (depth === 1 || isLong) start = at + 1;
      } else if (code === COMMA || code === CLOSE || code === CLOSE_LIST) {
        if (depth === level && !(await readMember())) return null;
        if (code === COMMA) continue;
        depth--;
        if (depth < level) level = 1;
      }
    }
  }
  return depth || isQuoted ? null : Object.fromEntries(others);
}
