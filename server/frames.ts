/** Parses the frames that clients send. */
import { type Fields, parseFields, readFields } from '../src/foundation/readers';

export type Frame = {
  action: string;
  /**
   * The fields of the frame as the client sent them. No field is too long, but each handler has to check the types of those that it reads.
   */
  data: Fields;
  /**
   * The JSON text of the envelope as the client sent it. Undefined if the text cannot be passed on unchanged, and has to be encoded again.
   */
  envelopeText?: string;
};

/** How many characters a field of a frame may have if `LONG_FIELD_LIMITS` does not name it. This is enough for an id, name or mode. */
const DEFAULT_MAX_FIELD_LENGTH_IN_FRAME = 500;
/**
 * Fields of a frame that may be longer than the others, and how many characters each may have. The same limit holds for each text inside
 * such a field, unless that text has a limit of its own here.
 */
const LONG_FIELD_LIMITS: ReadonlyMap<string, number> = new Map([
  ['ct', Number.POSITIVE_INFINITY],
  ['data_b64', Number.POSITIVE_INFINITY],
  ['payload_hex', 1024 * 1024],
  ['bundle', 64 * 1024],
  ['hs', 64 * 1024],
  ['data', 16 * 1024],
]);
/**
 * How deeply objects and arrays in a frame may be nested. Frames of our apps have five levels. With thousands of levels, functions that
 * call themselves for each level would fail.
 */
const MAX_NESTED_JSON_LEVELS = 32;

/** Frames up to this length are always parsed quickly, so `isSlowToParse` does not check them. */
const MAX_JSON_LENGTH_WITHOUT_COMPLEXITY_CHECK = 8_192;
/** How many brackets and commas a frame may contain. Long frames of our apps contain only a few long fields or a list of names. */
const MAX_NUMBER_OF_EACH_BRACKET_AND_COMMA_IN_JSON = [
  ['{', 5_000],
  ['[', 5_000],
  [',', 50_000],
] as const;

/** Whether parsing this JSON would take so long that all other clients have to wait. A megabyte of brackets takes half a second. */
export function isSlowToParse(text: string): boolean {
  if (text.length <= MAX_JSON_LENGTH_WITHOUT_COMPLEXITY_CHECK) return false;
  return MAX_NUMBER_OF_EACH_BRACKET_AND_COMMA_IN_JSON.some(([mark, most]) => {
    let count = 0;
    for (let at = text.indexOf(mark); at >= 0; at = text.indexOf(mark, at + 1)) if (++count > most) return true;
    return false;
  });
}

const FRAME_BEGINNING_KNOWN_TO_FAST_PARSER = '{"action":"Relay","data":{"envelope":';
const FRAME_ENDINGS_KNOWN_TO_FAST_PARSER = [
  [',"notify":true}}', true],
  [',"notify":false}}', false],
] as const;

function isWithinLimits(
  value: unknown,
  most = DEFAULT_MAX_FIELD_LENGTH_IN_FRAME,
  levels = MAX_NESTED_JSON_LEVELS,
): boolean {
  if (typeof value === 'string') return value.length <= most;
  if (typeof value !== 'object' || !value) return true;
  if (!levels) return false;
  if (Array.isArray(value)) return value.every((entry) => isWithinLimits(entry, most, levels - 1));
  for (const name in value) {
    const field = value[name as never] as unknown;
    if (name.length > DEFAULT_MAX_FIELD_LENGTH_IN_FRAME) return false;
    // No field has a limit below DEFAULT_MAX_FIELD_LENGTH_IN_FRAME, so for short texts the limit need not be looked up.
    if (typeof field === 'string' && field.length <= DEFAULT_MAX_FIELD_LENGTH_IN_FRAME) continue;
    if (!isWithinLimits(field, LONG_FIELD_LIMITS.get(name) ?? most, levels - 1)) return false;
  }
  return true;
}

/**
 * Used for a frame with a field that is too long. Keeps only the id of its envelope, so that the gateway can tell the sender that the
 * envelope was refused.
 */
function onlyEnvelopeId({ envelope }: Fields): Fields {
  const id = readFields(envelope)?.id;
  return isWithinLimits(id) ? { envelope: { id } } : {};
}

/**
 * A faster parser for frames with an envelope for one person, as nearly all frames are. Our apps always write them in the same way, so the
 * envelope is the text between a fixed beginning and end. It is passed on unchanged, because encoding it again would take a tenth of the
 * gateway's time. The text has to be valid JSON by itself. Otherwise a sender could hide further fields in it.
 */
function readRelay(text: string): Frame | undefined {
  if (!text.startsWith(FRAME_BEGINNING_KNOWN_TO_FAST_PARSER)) return undefined;
  for (const [end, notify] of FRAME_ENDINGS_KNOWN_TO_FAST_PARSER) {
    if (!text.endsWith(end)) continue;
    const envelopeText = text.slice(FRAME_BEGINNING_KNOWN_TO_FAST_PARSER.length, -end.length);
    const envelope = parseFields(envelopeText);
    if (!envelope) continue;
    const data = { envelope, notify };
    return isWithinLimits(envelope)
      ? { action: 'Relay', data, envelopeText }
      : { action: 'Relay', data: onlyEnvelopeId(data) };
  }
  return undefined;
}

export function readFrame(text: string): Frame | undefined {
  if (isSlowToParse(text)) return undefined;
  const relay = readRelay(text);
  if (relay) return relay;
  const frame = parseFields(text);
  if (typeof frame?.action !== 'string') return undefined;
  const data = readFields(frame.data) ?? {};
  return { action: frame.action, data: isWithinLimits(data) ? data : onlyEnvelopeId(data) };
}
