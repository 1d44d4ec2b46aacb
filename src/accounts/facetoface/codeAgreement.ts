/**
 * Computes the six digits that both devices show, by which users notice an attacker between them. An attacker could try certificates until
 * both devices show the same digits. So the digits also depend on a random number of each device, and the old device first sends only the
 * hash of its number. This way, neither side can choose its number after seeing the other one.
 */
import { computeCallSas } from '../../crypto/callSas';
import { randomHex, sha256Hex } from '../../foundation/bytes';
import { parseFields, readText } from '../../foundation/readers';

type Options = {
  isOldDevice: boolean;
  /** The fingerprint of this device's certificate (`local`), and that of the other device's (`remote`). */
  local: string;
  remote: string;
  say(said: { hash: string } | { number: string }): void;
  /**
   * Called with the six digits as soon as this device knows them. The old device knows them first, so the new one never shows digits that
   * the old one does not show.
   */
  onCode(code: string): void;
};

/** Reads a random number or a hash from the other device. Undefined if it is not 32 bytes in hex. */
function readHex(value: unknown): string | undefined {
  const text = readText(value);
  return text && /^[0-9a-f]{64}$/.test(text) ? text : undefined;
}

export type CodeAgreement = ReturnType<typeof createCodeAgreement>;

export function createCodeAgreement({ isOldDevice, local, remote, say, onCode }: Options) {
  const own = randomHex(32);
  /** The hash of the old device's random number, which the new device receives before the number itself. */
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
