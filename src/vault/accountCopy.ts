/**
 * Keeps at the gateway what brings the account back on another device, whether the vault is open or not: the people whom the user
 * knows, and the phrase under handle and password. Runs after every change and every login.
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

/** `origin`: of the first one, where several serve the same people. */
type LoggedInto = Gateway & { origin: string; login: string };

export function createAccountCopy(deps: AccountCopyDeps) {
  const { running, makePhraseCopy, fetch } = deps;
  const syncPeople = createPeopleCopy(deps);
  let last: Promise<boolean> = Promise.resolve(true);
  /** Whether the latest attempt has brought the people up to date, whatever became of the phrase. */
  let hasPeople = false;
  /** After each login the gateway is asked once for the copy under each handle. */
  let asked = '';

  /** False when another device has set a newer password. */
  async function sendWaiting({ origin, ...gateway }: LoggedInto, did: Did): Promise<boolean> {
    const copy = waitingCopy();
    // Another account may have come meanwhile.
    if (copy?.did !== did) return true;
    const setAt = settleDates();
    const answer = await uploadPhraseCopy(gateway, { ...copy, password_set_at: setAt });
    const isFiled = 'filedSince' in answer;
    // Another one may have been made meanwhile.
    if (waitingCopy()?.encrypted_blob === copy.encrypted_blob)
      changeVault(
        isFiled
          ? // This device may not have known when the password was set.
            { copiedTo: placeOfCopy(copy.quor_id, origin), passwordSetAt: setAt || answer.filedSince }
          : { copy: undefined },
      );
    if (!isFiled) dispatchWindowEvent('halvex:vault:password-changed', { quorId: answer.newerUnder });
    return isFiled;
  }

  /** Notes whether the gateway has the phrase. When it has lost it, the copy that lies here waits again. */
  async function lookForPhrase(gateway: LoggedInto, quorId: string): Promise<void> {
    const isThere = await hasPhraseCopy(gateway, quorId, settleDates());
    // A new one may have been made meanwhile.
    if (waitingCopy()) return;
    if (!isThere) changeVault({ copiedTo: undefined });
    // What lies here may be one under a former handle.
    else if (!isCopied()) changeVault({ copy: undefined, copiedTo: placeOfCopy(quorId, gateway.origin) });
  }

  /** `canAsk`: this gateway says whether it has the phrase. Others get it when there is a new copy, or when they are new themselves. */
  async function syncPhrase(gateway: LoggedInto, did: Did, canAsk: boolean): Promise<boolean> {
    const hints = getVaultHints();
    // An account by a bare key has none.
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
    // Only a login proves whose copy it is; the next one comes here again.
    if (!login) return false;
    const gateway = { httpBase: resolveHttpBase(), fetch, headers, origin: resolvePublicOrigin(), login };
    settleDates();
    // First the people: where the gateway has no place for them, they travel in the phrase's copy.
    const people = await syncPeople(gateway, account);
    if (people === 'failed') return false;
    hasPeople = people !== 'closed';
    return (await syncPhrase(gateway, account.did, people !== 'carried')) && hasPeople;
  }

  /** Never fails. False when the gateway does not have everything: the next occasion tries again. */
  function sync(): Promise<boolean> {
    last = last.then(run).catch((error) => {
      console.warn('[AccountCopy] not up to date', error);
      return false;
    });
    return last;
  }

  return {
    sync,
    /** The latest attempt, whoever began it. */
    latest: (): Promise<boolean> => last,

    /** True once this device knows what the user has decided about people and groups on others. */
    followPeople: (): Promise<boolean> => sync().then(() => hasPeople),
  };
}

export type AccountCopy = ReturnType<typeof createAccountCopy>;
