/** Two friends on the development gateway, to restore by handle and password: each has the other among the contacts. */
import type { Contact } from '../src/foundation/records';
import { uploadPhraseCopy } from '../src/vault/accountRequests';
import { fetchCloudCopy, makePhraseCopy } from '../src/vault/cloudCopy';
import { deriveDidFromSeedHex, deriveKeys } from '../src/vault/seedDerivation';

const PASSWORD = 'halvex-dev';

/** Phrases that everybody knows, for accounts that hold nothing. */
const PHRASES = {
  ada: 'legal winner thank year wave sausage worth useful legal winner thank yellow',
  ben: 'letter advice cage absurd amount doctor acoustic avoid letter advice cage above',
};

export async function seedFriends(httpBase: string): Promise<{ names: string[]; password: string }> {
  const accounts = await Promise.all(
    Object.entries(PHRASES).map(async ([quorId, mnemonic]) => {
      const { quorSeedHex } = await deriveKeys(mnemonic);
      return { quorId, nickname: quorId, mnemonic, quorSeedHex, did: deriveDidFromSeedHex(quorSeedHex) };
    }),
  );
  const asContact = ({ did, nickname: name }: (typeof accounts)[number]): Contact => ({ did, name });
  for (const account of accounts) {
    // They have no login yet, so the friends come in the copy that opens by password.
    const contacts = accounts.filter((other) => other !== account).map(asContact);
    // From an earlier start. Without a login nothing takes its place.
    if (typeof (await fetchCloudCopy({ httpBase }, account.quorId, PASSWORD)) === 'object') continue;
    const copy = await makePhraseCopy(account, PASSWORD, { passwordSetAt: Date.now(), contacts });
    await uploadPhraseCopy({ httpBase }, copy).catch(() =>
      console.warn(`The gateway keeps another account for ${account.quorId}`),
    );
  }
  return { names: accounts.map((account) => account.quorId), password: PASSWORD };
}
