/** Reads what clients send. */
import { type Fields, parseFields, readFields } from '../src/foundation/readers';

export type Frame = {
  action: string;
  /** As the client sent it: each handler checks what it reads. */
  data: Fields;
  /** The envelope as JSON text, if it could be taken as it stands. */
  envelopeText?: string;
};

const BEFORE_ENVELOPE = '{"action":"Relay","data":{"envelope":';
const BEHIND_ENVELOPE = [
  [',"notify":true}}', true],
  [',"notify":false}}', false],
] as const;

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
    if (envelope) return { action: 'Relay', data: { envelope, notify }, envelopeText };
  }
  return undefined;
}

export function readFrame(text: string): Frame | undefined {
  const relay = readRelay(text);
  if (relay) return relay;
  const frame = parseFields(text);
  if (typeof frame?.action !== 'string') return undefined;
  return { action: frame.action, data: readFields(frame.data) ?? {} };
}
