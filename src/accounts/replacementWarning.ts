import type { Services } from '../foundation/app';
import type { TextKey } from '../foundation/texts/catalogs';
import { translate } from '../foundation/translate';
import type { AccountHere, WayBack } from '../vault/vaultRecord';

const RESTORE_HINTS: Record<WayBack, TextKey> = {
  handle: 'gate.replacesAccount',
  words: 'gate.replacesWords',
  key: 'gate.replacesKey',
  secret: 'gate.replacesUnnamed',
};

/** The warning before another account replaces the one on this device: how to sign in to it again, and what will be lost. */
export async function replacementWarning(
  { quorId, wayBack }: AccountHere,
  { unheard }: Pick<Services, 'unheard'>,
): Promise<string> {
  const way = translate(RESTORE_HINTS[wayBack], { id: quorId ?? undefined });
  return [way, await unheard.warning()].filter(Boolean).join('\n\n');
}
