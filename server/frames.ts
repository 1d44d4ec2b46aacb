/** Reads what clients send. */
import { type Fields, parseFields, readFields } from '../src/foundation/readers';

export type Frame = {
  action: string;
  /** As the client sent it, within the limits for each field: each handler checks what it reads. */
  data: Fields;
  /** The envelope as JSON text, if it could be taken as it stands. */
  envelopeText?: string;
};

/** Ids, names and modes: whatever is not named below. */
const MOST_IN_A_FIELD = 500;
/** Fields that are made for more. What lies within one may be as long, unless it has a limit of its own. */
const MADE_FOR_MORE: ReadonlyMap<string, number> = new Map([
  ['ct', Number.POSITIVE_INFINITY],
  ['data_b64', Number.POSITIVE_INFINITY],
  ['payload_hex', 1024 * 1024],
  ['bundle', 64 * 1024],
  ['hs', 64 * 1024],
  ['data', 16 * 1024],
]);
/** Real frames have five. Whatever reads JSON has a limit, and not everything says so politely. */
const MOST_LEVELS = 32;

/** Shorter ones are read in no time. */
const LONG_TEXT = 8_192;
/** Real ones are long for what stands in a few fields, or for a list of names. */
const MOST_MARKS = [
  ['{', 5_000],
  ['[', 5_000],
  [',', 50_000],
] as const;

/** Whether to read this JSON would hold up everybody: a megabyte of brackets takes half a second. */
export function isTangled(text: string): boolean {
  if (text.length <= LONG_TEXT) return false;
  return MOST_MARKS.some(([mark, most]) => {
    let count = 0;
    for (let at = text.indexOf(mark); at >= 0; at = text.indexOf(mark, at + 1)) if (++count > most) return true;
    return false;
  });
}

const BEFORE_ENVELOPE = '{"action":"Relay","data":{"envelope":';
const BEHIND_ENVELOPE = [
  [',"notify":true}}', true],
  [',"notify":false}}', false],
] as const;

function isInOrder(value: unknown, most = MOST_IN_A_FIELD, levels = MOST_LEVELS): boolean {
  if (typeof value === 'string') return value.length <= most;
  if (typeof value !== 'object' || !value) return true;
  if (!levels) return false;
  if (Array.isArray(value)) return value.every((entry) => isInOrder(entry, most, levels - 1));
  for (const name in value) {
    const field = value[name as never] as unknown;
    if (name.length > MOST_IN_A_FIELD) return false;
    // None may be shorter, so nobody has to look for its limit.
    if (typeof field === 'string' && field.length <= MOST_IN_A_FIELD) continue;
    if (!isInOrder(field, MADE_FOR_MORE.get(name) ?? most, levels - 1)) return false;
  }
  return true;
}

/** All that is heard of a frame with too much in a field: which envelope it was, so that its sender learns that nobody gets it. */
function leftOf({ envelope }: Fields): Fields {
  const id = readFields(envelope)?.id;
  return isInOrder(id) ? { envelope: { id } } : {};
}

/**
 * Nearly all frames are envelopes for one person, and our clients write them all in the same way. What stands between is
 * passed on as it came: to write it anew would be a tenth of the work. It parses alone, so it is one value and nothing besides.
 */
function readRelay(text: string): Frame | undefined {
  if (!text.startsWith(BEFORE_ENVELOPE)) return undefined;
  for (const [end, notify] of BEHIND_ENVELOPE) {
    if (!text.endsWith(end)) continue;
    const envelopeText = text.slice(BEFORE_ENVELOPE.length, -end.length);
    const envelope = parseFields(envelopeText);
    if (!envelope) continue;
    const data = { envelope, notify };
    return isInOrder(envelope) ? { action: 'Relay', data, envelopeText } : { action: 'Relay', data: leftOf(data) };
  }
  return undefined;
}

export function readFrame(text: string): Frame | undefined {
  if (isTangled(text)) return undefined;
  const relay = readRelay(text);
  if (relay) return relay;
  const frame = parseFields(text);
  if (typeof frame?.action !== 'string') return undefined;
  const data = readFields(frame.data) ?? {};
  return { action: frame.action, data: isInOrder(data) ? data : leftOf(data) };
}
