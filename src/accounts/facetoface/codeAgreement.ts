/**
 * How the two devices come to the six digits that both show. Somebody who has photographed the code can stand between them, and could
 * try certificates until both sides show the same. So the digits also hang on a random number of each side, and the old device says
 * only the hash of its own until it has the other one's: whoever can still choose something does not know yet what it leads to.
 */
import { computeCallSas } from '../../crypto/callSas';
import { randomHex, sha256Hex } from '../../foundation/bytes';
import { parseFields, readText } from '../../foundation/readers';

type Options = {
  isOldDevice: boolean;
  /** Fingerprints of the certificates at both ends. */
  local: string;
  remote: string;
  say(said: { hash: string } | { number: string }): void;
  /** On the old device first: the new one never shows digits that are not on the other screen. */
  onCode(code: string): void;
};

/** Both are 32 bytes. */
function readHex(value: unknown): string | undefined {
  const text = readText(value);
  return text && /^[0-9a-f]{64}$/.test(text) ? text : undefined;
}

export type CodeAgreement = ReturnType<typeof createCodeAgreement>;

export function createCodeAgreement({ isOldDevice, local, remote, say, onCode }: Options) {
  const own = randomHex(32);
  /** The old device's number, hashed. */
  let hash: string | undefined;
  let isSettled = false;

  async function settleWith(number: string) {
    isSettled = true;
    onCode(await computeCallSas(`${local} ${own}`, `${remote} ${number}`));
  }

  if (isOldDevice) say({ hash: sha256Hex(own) });
  return {
    async hear(text: string): Promise<void> {
      const said = parseFields(text);
      const number = readHex(said?.number);
      if (isSettled) return;
      if (isOldDevice) {
        if (!number) return;
        await settleWith(number);
        say({ number: own });
      } else if (!hash) {
        hash = readHex(said?.hash);
        if (hash) say({ number: own });
      } else if (number && sha256Hex(number) === hash) await settleWith(number);
    },
  };
}
