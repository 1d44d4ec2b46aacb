import type { TextKey } from '../foundation/texts/catalogs';
import { translate } from '../foundation/translate';
import type { AccountHere, WayBack } from '../vault/vaultRecord';

const TEXTS: Record<WayBack, TextKey> = {
  handle: 'gate.replacesAccount',
  words: 'gate.replacesWords',
  key: 'gate.replacesKey',
  secret: 'gate.replacesUnnamed',
};

/** What becomes of the account that gives way to another one, and how its user comes back to it. */
export const replacedText = ({ quorId, wayBack }: AccountHere): string =>
  translate(TEXTS[wayBack], { id: quorId ?? undefined });
