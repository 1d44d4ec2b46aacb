/** Parses a JSON object of hundreds of megabytes while it arrives in chunks. Only the beginning of each long text in it is kept. */
import { type Fields, parseFields } from '../src/foundation/readers';

const QUOTATION_MARK_BYTE = 0x22;
const BACKSLASH_BYTE = 0x5c;
/** How many bytes are kept of each text in a JSON object. */
const TEXTS_IN_PARSED_BACKUP_JSON_CUT_TO_BYTES = 200;
/**
 * How many bytes of a JSON object may remain after its long texts were cut. Without a limit, an object with thousands of short texts could
 * fill the memory.
 */
const MAX_BACKUP_JSON_BYTES_AFTER_CUTTING_LONG_TEXTS = 65_536;

export function createOutline() {
  const kept: Buffer[] = [];
  let keptBytes = 0;
  let inText = false;
  let escaped = false;
  /** How many bytes of the current text in the JSON object have arrived so far. */
  let length = 0;

  const keep = (piece: Buffer) => {
    keptBytes += piece.length;
    if (keptBytes <= MAX_BACKUP_JSON_BYTES_AFTER_CUTTING_LONG_TEXTS) kept.push(Buffer.from(piece));
  };

  return {
    add(chunk: Buffer) {
      let at = 0;
      while (at < chunk.length) {
        if (!inText) {
          const quote = chunk.indexOf(QUOTATION_MARK_BYTE, at);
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
          else if (chunk[end] === BACKSLASH_BYTE) escaped = true;
          else if (chunk[end] === QUOTATION_MARK_BYTE) break;
          end++;
        }
        const room = Math.max(0, TEXTS_IN_PARSED_BACKUP_JSON_CUT_TO_BYTES - length);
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
    /**
     * Returns the object with shortened texts. Null if the data is not a JSON object, or if too much is left after the long texts were cut.
     */
    read: (): Fields | null =>
      keptBytes > MAX_BACKUP_JSON_BYTES_AFTER_CUTTING_LONG_TEXTS ? null : parseFields(Buffer.concat(kept).toString()),
  };
}
