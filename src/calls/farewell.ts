import type { Services } from '../foundation/app';
import { callEnvelopeFields, encodeCallControl } from '../protocol/controls/callSignal';
import type { About } from './call';

/**
 * Tells the other side in an instant that this one has left. Made while there is time: a page that closes can still send, but has
 * no time to encrypt.
 */
export async function prepareFarewell(
  { session }: Pick<Services, 'session'>,
  { id, peerDid }: About,
  now: () => number,
): Promise<(() => void) | undefined> {
  if (!session) return undefined;
  const signal = { action: 'hangup', callId: id } as const;
  const envelope = await session.crypto.encrypt(peerDid, encodeCallControl(signal));
  return () => void session.gateway.sendEnvelope({ ...envelope, ...callEnvelopeFields(signal, now()) });
}
