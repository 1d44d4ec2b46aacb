/**
 * Keeps two encrypted copies at the gateway, from which another device can restore the account: the contact list, and the recovery phrase
 * under the user's handle and password. Runs after every change and every login, also while the vault is locked.
 */
import { authHeadersForDid } from '../foundation/daemonTokens';
import { sameDid } from '../foundation/did';
import type { fetchWithTimeout } from '../foundation/fetchWithTimeout';
import { resolveHttpBase, resolvePublicOrigin } from '../foundation/origin';
import type { Did } from '../foundation/records';
import { dispatchWindowEvent } from '../foundation/windowEvents';
import { type Gateway, hasPhraseCopy, uploadPhraseCopy } from './accountRequests';
import { createPeopleCopy, type PeopleCopyDeps } from './peopleCopy';
import { changeVault, getVaultHints, isCopied, placeOfCopy, settleDates, waitingCopy } from './vaultRecord';

export type AccountCopyDeps = PeopleCopyDeps & { fetch?: typeof fetchWithTimeout };

/** `origin`: the public address, which is the same for all gateways that serve the same people. */
type LoggedInto = Gateway & { origin: string; login: string };

export function createAccountCopy(deps: AccountCopyDeps) {
  const { running, makePhraseCopy, fetch } = deps;
  const syncPeople = createPeopleCopy(deps);
  let last: Promise<boolean> = Promise.resolve(true);
  /**
   * Whether the latest sync brought this device's contact list up to date. Can be true even if the encrypted recovery phrase was not
   * uploaded.
   */
  let hasPeople = false;
  /**
   * The login and handle for which the gateway was last asked whether it has the encrypted recovery phrase. The question is asked only once
   * for each login and handle.
   */
  let asked = '';

  /** Uploads the encrypted recovery phrase if it is waiting. False if another device has set a newer password. */
  async function sendWaiting({ origin, ...gateway }: LoggedInto, did: Did): Promise<boolean> {
    const copy = waitingCopy();
    // There is nothing to upload: no encrypted recovery phrase is waiting, or another account was opened in the meantime.
    if (copy?.did !== did) return true;
    const setAt = settleDates();
    const answer = await uploadPhraseCopy(gateway, { ...copy, password_set_at: setAt });
    const isFiled = 'filedSince' in answer;
    // While the encrypted recovery phrase was being uploaded, it may have been encrypted again, for example with a new password. That newer
    // one still has to be uploaded, so do not mark it as uploaded.
    if (waitingCopy()?.encrypted_blob === copy.encrypted_blob)
      changeVault(
        isFiled
          ? // If this device does not know when the password was set, it takes the date from the gateway.
            { copiedTo: placeOfCopy(copy.quor_id, origin), passwordSetAt: setAt || answer.filedSince }
          : { copy: undefined },
      );
    if (!isFiled) dispatchWindowEvent('halvex:vault:password-changed', { quorId: answer.newerUnder });
    return isFiled;
  }

  /**
   * Asks whether the gateway still has the encrypted recovery phrase. If the gateway has lost it, notes that, so that `syncPhrase` uploads
   * it again.
   */
  async function lookForPhrase(gateway: LoggedInto, quorId: string): Promise<void> {
    const isThere = await hasPhraseCopy(gateway, quorId, settleDates());
    // If the recovery phrase was encrypted again in the meantime, the newer copy still has to be uploaded.
    if (waitingCopy()) return;
    if (!isThere) changeVault({ copiedTo: undefined });
    // The gateway has the encrypted recovery phrase under the present handle. The one that this device keeps for uploading may belong to a
    // former handle, so delete it.
    else if (!isCopied()) changeVault({ copy: undefined, copiedTo: placeOfCopy(quorId, gateway.origin) });
  }

  /**
   * `canAsk`: whether this gateway can say if it has the encrypted recovery phrase. If it cannot, this device uploads it after each change,
   * and when it uses the gateway for the first time.
   */
  async function syncPhrase(gateway: LoggedInto, did: Did, canAsk: boolean): Promise<boolean> {
    const hints = getVaultHints();
    // Accounts that were made from a private key have no recovery phrase.
    if (!hints?.evmAddress || !sameDid(hints.did, did)) return true;
    if (!(await sendWaiting(gateway, did))) return false;
    const question = `${gateway.login} ${hints.quorId}`;
    if (asked === question) return isCopied();
    if (canAsk) await lookForPhrase(gateway, hints.quorId);
    let isTaken = await sendWaiting(gateway, did);
    if (isTaken && !isCopied() && (await makePhraseCopy())) isTaken = await sendWaiting(gateway, did);
    asked = question;
    if (isTaken && !isCopied()) dispatchWindowEvent('halvex:vault:copy-missing');
    return isTaken && isCopied();
  }

  async function run(): Promise<boolean> {
    hasPeople = false;
    const account = running();
    if (!account) return false;
    const headers = authHeadersForDid(account.did);
    const login = headers.Authorization;
    // Without a login, the gateway accepts no uploads. The next login starts another sync.
    if (!login) return false;
    const gateway = { httpBase: resolveHttpBase(), fetch, headers, origin: resolvePublicOrigin(), login };
    settleDates();
    // Sync the contact list first, because this shows whether the gateway stores contact lists. If it does not, the contacts have to be
    // encrypted together with the recovery phrase.
    const people = await syncPeople(gateway, account);
    if (people === 'failed') return false;
    hasPeople = people !== 'closed';
    return (await syncPhrase(gateway, account.did, people !== 'carried')) && hasPeople;
  }

  /**
   * Brings the two encrypted copies at the gateway up to date: the contact list and the recovery phrase. Never throws. False if the gateway
   * does not have everything yet; a later sync tries again.
   */
  function sync(): Promise<boolean> {
    last = last.then(run).catch((error) => {
      console.warn('[AccountCopy] not up to date', error);
      return false;
    });
    return last;
  }

  return {
    sync,
    /** The result of the latest sync with the gateway, no matter which code has started it. */
    latest: (): Promise<boolean> => last,

    /** Syncs the account. True if this device now knows what the user decided about contacts and groups on other devices. */
    followPeople: (): Promise<boolean> => sync().then(() => hasPeople),
  };
}

export type AccountCopy = ReturnType<typeof createAccountCopy>;
