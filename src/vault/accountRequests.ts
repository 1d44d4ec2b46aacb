/**
 * Requests for the account's two copies at the gateway: the recovery phrase, encrypted with the password and found by the handle, and the
 * contact list, encrypted with the account's key. Other files encrypt and read them.
 */
import { fetchWithTimeout } from '../foundation/fetchWithTimeout';
import type { BodyOf, GatewayRequest, UncheckedAnswer } from '../foundation/gatewayRequests';
import { readHandle } from '../foundation/handle';
import { readFields, readNumber, readText, readTime } from '../foundation/readers';

const GATEWAY_ACCOUNT_BACKUP_REQUEST_TIMEOUT_MS = 10_000;

export type Gateway = { httpBase: string; fetch?: typeof fetchWithTimeout; headers?: Record<string, string> };

/** A complete request with the encrypted recovery phrase. It can be sent at any time, because the password is only needed to make it. */
export type PhraseCopy = BodyOf<'POST /quorid/vault/put'>;

type PathOf<R> = R extends `POST /quorid/vault/${infer P}` ? P : never;

export const askGateway = <P extends PathOf<GatewayRequest>>(
  { httpBase, fetch = fetchWithTimeout, headers }: Gateway,
  path: P | `people?rev=${number}` | `phrase?quor_id=${string}`,
  body?: BodyOf<`POST /quorid/vault/${P}`>,
) =>
  fetch(
    `${httpBase}/quorid/vault/${path}`,
    body
      ? { method: 'POST', headers: { 'Content-Type': 'application/json', ...headers }, body: JSON.stringify(body) }
      : { headers },
    GATEWAY_ACCOUNT_BACKUP_REQUEST_TIMEOUT_MS,
  );

/** The fields of the gateway's answer. Null if something else answered, such as the login page of a hotel's Wi-Fi. */
export const fieldsOf = async <R extends GatewayRequest>(answer: Response): Promise<UncheckedAnswer<R> | null> =>
  readFields(await answer.json().catch(() => null));

/** Checks that a working gateway answers, and not the login page of a hotel's Wi-Fi. */
const isGateway = async ({ httpBase, fetch = fetchWithTimeout }: Gateway): Promise<boolean> => {
  const answer = await fetch(
    `${httpBase}/health`,
    { cache: 'no-store' },
    GATEWAY_ACCOUNT_BACKUP_REQUEST_TIMEOUT_MS,
  ).catch(() => null);
  return answer?.ok === true && (await fieldsOf<'GET /health'>(answer))?.status === 'healthy';
};

/**
 * Uploads the recovery phrase, encrypted with the account's password. Returns `filedSince`: the date that the gateway has stored for this
 * password. If the gateway already has the phrase with a newer password from another device, it keeps that one. Then this returns
 * `newerUnder`, the handle under which it is stored. Throws if the upload fails for another reason.
 */
export async function uploadPhraseCopy(
  gateway: Gateway,
  copy: PhraseCopy,
): Promise<{ filedSince: number } | { newerUnder?: string }> {
  const answer = await askGateway(gateway, 'put', copy);
  const fields = await fieldsOf<'POST /quorid/vault/put'>(answer);
  if (answer.status === 412) return { newerUnder: readHandle(fields?.quor_id) ?? undefined };
  // Some gateways confirm the upload with an empty answer, but the login page of a hotel's Wi-Fi may do the same. So check that this is a
  // gateway.
  const isDone = answer.ok && (fields !== null || (await isGateway(gateway)));
  if (!isDone) throw new Error(`The gateway does not take the phrase: ${answer.status}`);
  return { filedSince: readTime(fields?.password_set_at) ?? 0 };
}

/**
 * The gateway may store the recovery phrase under several handles of the user, each copy encrypted with the password of its time. Asks for
 * the handle of the copy with the newest password, and for the date of that password. Null if there is no copy. Throws if the gateway does
 * not say, for example without a login.
 */
export async function findPhraseCopy(
  gateway: Gateway,
  quorId: string,
): Promise<{ quorId: string; passwordSetAt: number } | null> {
  const answer = await askGateway(gateway, `phrase?quor_id=${encodeURIComponent(quorId)}`);
  const fields = await fieldsOf<'GET /quorid/vault/phrase'>(answer);
  if (answer.status === 404 && fields?.error === 'none') return null;
  const filedUnder = answer.ok && readHandle(fields?.quor_id);
  if (!filedUnder) throw new Error('The gateway does not say whether it has the phrase');
  return { quorId: filedUnder, passwordSetAt: readTime(fields?.password_set_at) ?? 0 };
}

/** Whether the gateway has the encrypted recovery phrase under this handle, with a password that was set at `passwordSetAt` or later. */
export async function hasPhraseCopy(gateway: Gateway, quorId: string, passwordSetAt: number): Promise<boolean> {
  const found = await findPhraseCopy(gateway, quorId);
  // The date at the gateway may be a little earlier than `passwordSetAt`. The gateway never stores a date later than its own time, and this
  // device does not know that time exactly.
  return found?.quorId === quorId && found.passwordSetAt + GATEWAY_ACCOUNT_BACKUP_REQUEST_TIMEOUT_MS > passwordSetAt;
}

/** The encrypted contact list. `rev` is its version number. `sealed` is missing if this device already has that version. */
export type PeopleText = { rev: number; sealed?: string };
/** What `fetchPeopleText` returns if the gateway does not store contact lists. */
export type NotSupported = { noPlace: true };

/** Status codes by which other gateway software may answer a request that it does not know. */
const UNKNOWN_REQUEST_STATUSES: readonly number[] = [200, 400, 404, 405, 501];

/** Fetches the encrypted contact list. Null if the gateway cannot answer now. */
export async function fetchPeopleText(
  gateway: Gateway,
  knownRev = 0,
): Promise<PeopleText | { none: true } | NotSupported | null> {
  const answer = await askGateway(gateway, `people?rev=${knownRev}`).catch(() => null);
  const fields = answer && (await fieldsOf<'GET /quorid/vault/people'>(answer));
  if (answer?.ok && fields) {
    const rev = readNumber(fields.rev);
    if (rev) return { rev, sealed: readText(fields.sealed) };
  }
  if (answer?.status === 404 && fields?.error === 'none') return { none: true };
  return answer && UNKNOWN_REQUEST_STATUSES.includes(answer.status) && (await isGateway(gateway))
    ? { noPlace: true }
    : null;
}

/**
 * Uploads the encrypted contact list. `base` is the version from which the new list was made. Returns the number of the new version, or
 * "older" if the gateway has a newer one than `base`.
 */
export async function uploadPeopleText(
  gateway: Gateway,
  base: number,
  sealed: string,
): Promise<number | 'older' | 'too large' | 'refused'> {
  const answer = await askGateway(gateway, 'people', { base, sealed });
  if (answer.status === 412) return 'older';
  if (answer.status === 413) return 'too large';
  return (answer.ok && readNumber((await fieldsOf<'POST /quorid/vault/people'>(answer))?.rev)) || 'refused';
}
