import { CryptoWorkerClient } from '../../crypto/CryptoWorkerClient';
import { addTexts } from '../../foundation/texts/catalogs';
import type { ArrivingAccount } from '../../vault/installAccount';
import { openPack, readTransferFile } from './openFile';
import { accountTexts } from './texts';

/** Opens a transfer file on the sign-in screen. No account is open there, so this starts a crypto worker of its own. */
export async function openAtGate(file: Blob, passphrase: string): Promise<Omit<ArrivingAccount, 'password'>> {
  addTexts({ account: accountTexts });
  const crypto = new CryptoWorkerClient();
  try {
    return await readTransferFile(file, passphrase, {
      async pack(pack) {
        const { did: _, ...account } = await openPack(crypto, passphrase, pack);
        return account;
      },
      async key(accountExport) {
        const { seedHex, nickname } = await crypto.openAccountExport(passphrase, accountExport);
        return { secret: seedHex, nickname };
      },
    });
  } finally {
    crypto.terminate();
  }
}
