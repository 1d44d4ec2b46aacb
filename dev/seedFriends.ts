/**
 * Creates two friends on the development gateway, so that developers can sign in as them by handle and password. Each has the other one as
 * a contact.
 */
import type { Contact } from '../src/foundation/records';
import { uploadPhraseCopy } from '../src/vault/accountRequests';
import { fetchCloudCopy, makePhraseCopy } from '../src/vault/cloudCopy';
import { deriveDidFromSeedHex, deriveKeys } from '../src/vault/seedDerivation';

const DEVELOPMENT_PASSWORD = 'halvex-dev';

/** Well-known recovery phrases. Nothing of value belongs to these test accounts. */
const RECOVERY_PHRASES = {
  ada: 'legal winner thank year wave sausage worth useful legal winner thank yellow',
  ben: 'letter advice cage absurd amount doctor acoustic avoid letter advice cage above',
};

export async function seedFriends(httpBase: string): Promise<{ names: string[]; password: string }> {
  const accounts = await Promise.all(
    Object.entries(RECOVERY_PHRASES).map(async ([quorId, mnemonic]) => {
      const { quorSeedHex } = await deriveKeys(mnemonic);
      return { quorId, nickname: quorId, mnemonic, quorSeedHex, did: deriveDidFromSeedHex(quorSeedHex) };
    }),
  );
  const asContact = ({ did, nickname: name }: (typeof accounts)[number]): Contact => ({ did, name });
  for (const account of accounts) {
    // Store the contacts in the encrypted copy of the account at the gateway, because that can be uploaded without a login.
    const contacts = accounts.filter((other) => other !== account).map(asContact);
    // If the gateway has a copy from an earlier start, keep it, because only a login could replace it.
    if (typeof (await fetchCloudCopy({ httpBase }, account.quorId, DEVELOPMENT_PASSWORD)) === 'object') continue;
    const copy = await makePhraseCopy(account, DEVELOPMENT_PASSWORD, { passwordSetAt: Date.now(), contacts });
    await uploadPhraseCopy({ httpBase }, copy).catch(() =>
      console.warn(`The gateway keeps another account for ${account.quorId}`),
    );
  }
  return { names: accounts.map((account) => account.quorId), password: DEVELOPMENT_PASSWORD };
}
