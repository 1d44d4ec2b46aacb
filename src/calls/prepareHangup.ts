import type { Services } from '../foundation/app';
import { callEnvelopeFields, encodeCallControl } from '../protocol/controls/callSignal';
import type { About } from './call';

/**
 * Encrypts the signal that ends a call in advance, because a closing page can still send, but has no time to encrypt. Returns the function
 * that sends it.
 */
export async function prepareHangup(
  { session }: Pick<Services, 'session'>,
  { id, peerDid }: About,
  now: () => number,
): Promise<(() => void) | undefined> {
  if (!session) return undefined;
  const signal = { action: 'hangup', callId: id } as const;
  const envelope = await session.crypto.encrypt(peerDid, encodeCallControl(signal));
  return () => void session.gateway.sendEnvelope({ ...envelope, ...callEnvelopeFields(signal, now()) });
}
