/** Reads a large JSON object piece by piece and keeps everything but the rest of its long texts. */
import { type Fields, parseFields } from '../src/foundation/readers';

const QUOTE = 0x22;
const BACKSLASH = 0x5c;
const KEPT_OF_A_TEXT = 200;
/** What is outside the long texts must be small, or this would hold the whole file after all. */
const MOST_KEPT = 65_536;

export function createOutline() {
  const kept: Buffer[] = [];
  let keptBytes = 0;
  let inText = false;
  let escaped = false;
  /** How much of the present text was kept. */
  let length = 0;

  const keep = (piece: Buffer) => {
    keptBytes += piece.length;
    if (keptBytes <= MOST_KEPT) kept.push(Buffer.from(piece));
  };

  return {
    add(chunk: Buffer) {
      let at = 0;
      while (at < chunk.length) {
        if (!inText) {
          const quote = chunk.indexOf(QUOTE, at);
          const end = quote < 0 ? chunk.length : quote + 1;
          keep(chunk.subarray(at, end));
          inText = quote >= 0;
          length = 0;
          at = end;
          continue;
        }
        let end = at;
        while (end < chunk.length) {
          if (escaped) escaped = false;
          else if (chunk[end] === BACKSLASH) escaped = true;
          else if (chunk[end] === QUOTE) break;
          end++;
        }
        const room = Math.max(0, KEPT_OF_A_TEXT - length);
        keep(chunk.subarray(at, Math.min(end, at + room)));
        length += end - at;
        if (end < chunk.length) {
          keep(chunk.subarray(end, end + 1));
          inText = false;
          end++;
        }
        at = end;
      }
    },
    /** Null when it was no JSON object. */
    read: (): Fields | null => (keptBytes > MOST_KEPT ? null : parseFields(Buffer.concat(kept).toString())),
  };
}
