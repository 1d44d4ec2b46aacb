/** Parses the frames that clients send. */
import { type Fields, parseFields, readFields } from '../src/foundation/readers';

export type Frame = {
  action: string;
  /** The data as the client sent it. No field is too long, but each handler checks what it reads. */
  data: Fields;
  /** The original JSON text of the envelope, if it can be passed on unchanged. */
  envelopeText?: string;
};

/** The most characters in a field without a limit of its own, such as an id, name or mode. */
const MAX_FIELD_LENGTH = 500;
/** Fields of a frame that may be longer than others. Texts inside such a field may be as long, unless they have a limit of their own. */
const LONG_FIELD_LIMITS: ReadonlyMap<string, number> = new Map([
  ['ct', Number.POSITIVE_INFINITY],
  ['data_b64', Number.POSITIVE_INFINITY],
  ['payload_hex', 1024 * 1024],
  ['bundle', 64 * 1024],
  ['hs', 64 * 1024],
  ['data', 16 * 1024],
]);
/** Levels of nesting in a frame. Real frames have five. Deep nesting can make code that reads JSON fail. */
const MAX_JSON_LEVELS = 32;

/** Shorter frames are always parsed quickly, so they are not checked. */
const MIN_JSON_LENGTH_TO_CHECK = 8_192;
/** How often brackets and commas may occur in a frame. Real frames are long because of a few long fields or a list of names. */
const MAX_BRACKETS_AND_COMMAS = [
  ['{', 5_000],
  ['[', 5_000],
  [',', 50_000],
] as const;

/** Whether parsing this JSON would take so long that everybody has to wait: a megabyte of brackets takes half a second. */
export function isSlowToParse(text: string): boolean {
  if (text.length <= MIN_JSON_LENGTH_TO_CHECK) return false;
  return MAX_BRACKETS_AND_COMMAS.some(([mark, most]) => {
    let count = 0;
    for (let at = text.indexOf(mark); at >= 0; at = text.indexOf(mark, at + 1)) if (++count > most) return true;
    return false;
  });
}

const RELAY_FRAME_START = '{"action":"Relay","data":{"envelope":';
const RELAY_FRAME_ENDS = [
  [',"notify":true}}', true],
  [',"notify":false}}', false],
] as const;

function isWithinLimits(value: unknown, most = MAX_FIELD_LENGTH, levels = MAX_JSON_LEVELS): boolean {
  if (typeof value === 'string') return value.length <= most;
  if (typeof value !== 'object' || !value) return true;
  if (!levels) return false;
  if (Array.isArray(value)) return value.every((entry) => isWithinLimits(entry, most, levels - 1));
  for (const name in value) {
    const field = value[name as never] as unknown;
    if (name.length > MAX_FIELD_LENGTH) return false;
    // A field of up to MAX_FIELD_LENGTH is always allowed, because no field has a lower limit.
    if (typeof field === 'string' && field.length <= MAX_FIELD_LENGTH) continue;
    if (!isWithinLimits(field, LONG_FIELD_LIMITS.get(name) ?? most, levels - 1)) return false;
  }
  return true;
}

/** If a field of a frame is too long, only the id of the envelope is kept, so that the sender learns that the envelope was refused. */
function onlyEnvelopeId({ envelope }: Fields): Fields {
  const id = readFields(envelope)?.id;
  return isWithinLimits(id) ? { envelope: { id } } : {};
}

/**
 * Parses a frame with an envelope for one person, as nearly all frames are. Our apps write them all in the same way, so the envelope is the
 * text between a fixed beginning and end, and is passed on unchanged. Encoding it again would take a tenth of the gateway's time. The text
 * must be valid JSON by itself, so that it cannot contain further fields.
 */
function readRelay(text: string): Frame | undefined {
  if (!text.startsWith(RELAY_FRAME_START)) return undefined;
  for (const [end, notify] of RELAY_FRAME_ENDS) {
    if (!text.endsWith(end)) continue;
    const envelopeText = text.slice(RELAY_FRAME_START.length, -end.length);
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
