/**
 * What the gateway keeps of an account: the phrase under its password, filed under the handle, and the people whom the user knows
 * under the account's own key, for whoever proves its DID. This is the way of both texts; they are made elsewhere.
 */
import { fetchWithTimeout } from '../foundation/fetchWithTimeout';
import type { BodyOf, GatewayRequest, UncheckedAnswer } from '../foundation/gatewayRequests';
import { readHandle } from '../foundation/handle';
import { readFields, readNumber, readText, readTime } from '../foundation/readers';

const REQUEST_LIMIT_MS = 10_000;

export type Gateway = { httpBase: string; fetch?: typeof fetchWithTimeout; headers?: Record<string, string> };

/** The request, ready to be sent at any time: the password is needed only to make it. */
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
    REQUEST_LIMIT_MS,
  );

/** Null for an answer that is not the gateway's, such as the page of a hotel's network. */
export const fieldsOf = async <R extends GatewayRequest>(answer: Response): Promise<UncheckedAnswer<R> | null> =>
  readFields(await answer.json().catch(() => null));

/** The network of a hotel answers any question, but not as a gateway that is well. */
const isGateway = async ({ httpBase, fetch = fetchWithTimeout }: Gateway): Promise<boolean> => {
  const answer = await fetch(`${httpBase}/health`, { cache: 'no-store' }, REQUEST_LIMIT_MS).catch(() => null);
  return answer?.ok === true && (await fieldsOf<'GET /health'>(answer))?.status === 'healthy';
};

/**
 * `filedSince`: when the password was set, as far as the gateway knows. `newerUnder`: another device has set another one since, which
 * opens the copy under that handle. Fails when the gateway does not take it.
 */
export async function uploadPhraseCopy(
  gateway: Gateway,
  copy: PhraseCopy,
): Promise<{ filedSince: number } | { newerUnder?: string }> {
  const answer = await askGateway(gateway, 'put', copy);
  const fields = await fieldsOf<'POST /quorid/vault/put'>(answer);
  if (answer.status === 412) return { newerUnder: readHandle(fields?.quor_id) ?? undefined };
  // Some gateways say no more than that it is done, as the page of a hotel's network does.
  const isDone = answer.ok && (fields !== null || (await isGateway(gateway)));
  if (!isDone) throw new Error(`The gateway does not take the phrase: ${answer.status}`);
  return { filedSince: readTime(fields?.password_set_at) ?? 0 };
}

/**
 * Where the phrase's copy lies that the newest password opens, and when that was set. Null when there is none. Fails when the gateway
 * does not say so, as without a login.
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

/** Whether that one lies under this handle, and opens with the password that was set at that time or with a later one. */
export async function hasPhraseCopy(gateway: Gateway, quorId: string, passwordSetAt: number): Promise<boolean> {
  const found = await findPhraseCopy(gateway, quorId);
  // The gateway dates nothing later than by its own clock, which this device knows from answers that may take this long.
  return found?.quorId === quorId && found.passwordSetAt + REQUEST_LIMIT_MS > passwordSetAt;
}

/** `rev` counts its versions. Without a text it is the one that was asked about. */
export type PeopleText = { rev: number; sealed?: string };
/** This gateway keeps nobody's people. */
export type NoPlace = { noPlace: true };

/** What a gateway of another make says, which does not know the path. */
const UNKNOWN_PATH: readonly number[] = [200, 400, 404, 405, 501];

/** Null when the gateway cannot say. */
export async function fetchPeopleText(
  gateway: Gateway,
  knownRev = 0,
): Promise<PeopleText | { none: true } | NoPlace | null> {
  const answer = await askGateway(gateway, `people?rev=${knownRev}`).catch(() => null);
  const fields = answer && (await fieldsOf<'GET /quorid/vault/people'>(answer));
  if (answer?.ok && fields) {
    const rev = readNumber(fields.rev);
    if (rev) return { rev, sealed: readText(fields.sealed) };
  }
  if (answer?.status === 404 && fields?.error === 'none') return { none: true };
  return answer && UNKNOWN_PATH.includes(answer.status) && (await isGateway(gateway)) ? { noPlace: true } : null;
}

/** `base` is the version that the text was made from. Answers the new one's number; "older" when there is a newer one. */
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
