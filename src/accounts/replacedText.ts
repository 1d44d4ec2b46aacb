import type { Services } from '../foundation/app';
import type { TextKey } from '../foundation/texts/catalogs';
import { translate } from '../foundation/translate';
import type { AccountHere, WayBack } from '../vault/vaultRecord';

const TEXTS: Record<WayBack, TextKey> = {
  handle: 'gate.replacesAccount',
  words: 'gate.replacesWords',
  key: 'gate.replacesKey',
  secret: 'gate.replacesUnnamed',
};

/** What becomes of the account that gives way to another one, how its user comes back to it, and what is lost. */
export async function replacedText(
  { quorId, wayBack }: AccountHere,
  { unheard }: Pick<Services, 'unheard'>,
): Promise<string> {
  const way = translate(TEXTS[wayBack], { id: quorId ?? undefined });
  return [way, await unheard.warning()].filter(Boolean).join('\n\n');
}
