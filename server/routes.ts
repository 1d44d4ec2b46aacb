/** The table of all http requests that the gateway answers. */
import { createHmac } from 'node:crypto';
import {
  type AnswerTo,
  type GatewayRequest,
  MAX_BACKUP_BYTES_HEADER,
  type RefusalOf,
  type UncheckedBody,
} from '../src/foundation/gatewayRequests';
import { readHandle } from '../src/foundation/handle';
import { readTime, readWhole } from '../src/foundation/readers';
import type { Did } from '../src/foundation/records';
import type { AccountPeople } from './accountPeople';
import type { Alerts } from './alerts';
import type { Backups } from './backups';
import type { Blobs } from './blobs';
import type { Bundles } from './bundles';
import { personDid } from './credentials';
import type { Directory, Entry } from './directory';
import type { Disk } from './disk';
import type { Health } from './health';
import { type Answer, type Ask, bodyOf, type Route, refuse } from './http';
import type { Push } from './push';
import { createAddressQuota } from './rates';
import type { Settings } from './settings';
import type { Sources } from './sources';
import type { Store } from './store/store';
import type { Switches } from './switches';
import type { VaultCopies } from './vaultCopies';

const TURN_SERVER_CREDENTIALS_LIFETIME_HOURS = 12;
const MAX_ACCOUNT_COPY_BYTES = 1024 * 1024;
/**
 * How many account copies can be stored from one address in an hour without a login. New accounts store their first copy before they log
 * in.
 */
const MAX_HOURLY_ACCOUNT_COPY_UPLOADS_PER_UNAUTHENTICATED_ADDRESS = 30;

type Deps = {
  settings: Settings;
  disk: Disk;
  switches: Switches;
  store: Store;
  gatewayDid: Did;
  version: string;
  accountPeople: AccountPeople;
  alerts: Alerts;
  backups: Backups;
  blobs: Blobs;
  bundles: Bundles;
  directory: Directory;
  health: Health;
  push: Push;
  sources: Pick<Sources, 'breadthOf'>;
  vaultCopies: VaultCopies;
  now(): number;
  /** The notice that the gateway's operator has written for all users. Empty if there is none. */
  notice(): string;
  /** The port at which devices can ask this gateway for their public address. Undefined if it does not answer such questions. */
  stunPort(): number | undefined;
};

type Said<R extends GatewayRequest> = Answer<AnswerTo<R> | RefusalOf<R> | { error: string }>;
type Asked<R extends GatewayRequest> = Ask<UncheckedBody<R>>;
type Handler<R extends GatewayRequest> = (ask: Asked<R>) => Said<R> | Promise<Said<R>>;
type PathOf<M extends Route['method']> = GatewayRequest extends infer R
  ? R extends `${M} ${infer P}`
    ? P
    : never
  : never;

const found = (entry: Entry | undefined): Answer<AnswerTo<'GET /quorid/*'> | { error: string }> =>
  entry
    ? { json: { found: true, did: entry.did, quor_id: entry.quor_id, nickname: entry.nickname, avatar: entry.avatar } }
    : refuse(404, 'not found');

const unproven = refuse(401, 'log in first');

export function createRoutes(deps: Deps): Route[] {
  const {
    settings,
    switches,
    store,
    accountPeople,
    alerts,
    backups,
    blobs,
    bundles,
    directory,
    push,
    vaultCopies,
    now,
  } = deps;

  const get = <P extends PathOf<'GET'>>(path: P, answer: Handler<`GET ${P}`>): Route => ({
    method: 'GET',
    path,
    answer,
  });
  const post = <P extends PathOf<'POST'>>(path: P, answer: Handler<`POST ${P}`>, takes?: Route['takes']): Route => ({
    method: 'POST',
    path,
    takes,
    answer,
  });
  /**
   * Limits how often one address can use this route. Each route has a limit of its own, so that one busy screen of the app does not block
   * another.
   */
  const limited = (route: Route): Route => ({
    ...route,
    quota: createAddressQuota(settings.lookupsPerMinute, 60_000, now, deps.sources.breadthOf),
  });
  /** Checks the access token of a request. Returns the DID that the request names if the token belongs to the same account. */
  const proven = (ask: Pick<Ask, 'bearer'>, did: unknown): Did | undefined =>
    ask.bearer !== undefined && personDid(did) === ask.bearer ? ask.bearer : undefined;
  const stored = async <A>(answer: A): Promise<A> => {
    await store.committed();
    return answer;
  };
  const done = () => stored({ json: { ok: true as const } });

  /**
   * The addresses of the relay server for calls, with a password for it that expires. The relay server (coturn) checks the password by a
   * secret that it shares with this gateway.
   */
  function iceServers() {
    const { turnUrls, turnSecret } = settings;
    if (!turnUrls.length) return [];
    if (!turnSecret) return [{ urls: turnUrls }];
    const username = `${Math.floor(now() / 1_000) + TURN_SERVER_CREDENTIALS_LIFETIME_HOURS * 3_600}:halvex`;
    const credential = createHmac('sha1', turnSecret).update(username).digest('base64');
    return [{ urls: turnUrls, username, credential }];
  }

  async function latestBackup(ask: Ask): Promise<Said<'GET /backup/latest'>> {
    const did = proven(ask, ask.query.get('did'));
    if (!did || !proven(ask, ask.request.headers['x-quor-did'])) return unproven;
    const latest = await backups.latest(did);
    const most = { [MAX_BACKUP_BYTES_HEADER]: String(settings.backupBytes) };
    if (!latest) return { ...refuse(404, 'no backup'), headers: most };
    const headers = { 'Content-Type': 'application/json; charset=utf-8', 'Cache-Control': 'no-store', ...most };
    return { file: latest.file, headers: { ...headers, ETag: `"${latest.mark}"` } };
  }

  async function uploadBackup(ask: Asked<'POST /backup/upload'>): Promise<Said<'POST /backup/upload'>> {
    const did = proven(ask, ask.request.headers['x-quor-did']);
    if (!did) return unproven;
    const saved = await backups.save(did, bodyOf(ask.request));
    if (typeof saved === 'object') return { json: saved };
    return refuse({ 'no room left': 507, 'too large': 413, malformed: 400, 'wrong DID': 401 }[saved], saved);
  }

  async function blob({ name }: Ask): Promise<Said<'GET /blobs/*'>> {
    const file = await blobs.find(name);
    if (!file) return refuse(404, 'not found');
    return {
      file,
      headers: {
        'Content-Type': 'application/octet-stream',
        'Cache-Control': 'public, max-age=31536000, immutable',
        // Files that users have uploaded have the same origin as the app. Without these headers, an uploaded web page could run there and
        // read the user's keys.
        'X-Content-Type-Options': 'nosniff',
        'Content-Disposition': 'attachment',
        'Content-Security-Policy': 'sandbox',
      },
    };
  }

  const unprovenCopies = createAddressQuota(
    MAX_HOURLY_ACCOUNT_COPY_UPLOADS_PER_UNAUTHENTICATED_ADDRESS,
    3_600_000,
    now,
  );
  async function putVault({ body, bearer, address }: Asked<'POST /quorid/vault/put'>) {
    if (bearer === undefined && !unprovenCopies.take(address)) return refuse(429, 'too many requests');
    const { auth_token: authToken, encrypted_blob: blob, nickname } = body;
    const handle = readHandle(body.quor_id);
    const did = personDid(body.did);
    if (!handle || !did || typeof authToken !== 'string' || !authToken || typeof blob !== 'string' || !blob)
      return refuse(400, 'incomplete');
    if (!deps.disk.hasRoomFor('mail')) return refuse(507, 'no room left');
    const { password_set_at: given = 0 } = body;
    const passwordSetAt = readTime(given);
    // The date of the password has to be a whole number that is a possible time. Some databases cannot store other numbers.
    if (passwordSetAt === undefined || passwordSetAt !== given) return refuse(400, 'not a time');
    const filed = await vaultCopies.put({ handle, did, nickname, authToken, blob, passwordSetAt }, bearer);
    if (typeof filed === 'object') return stored({ json: { ok: true as const, password_set_at: filed.setAt } });
    if (filed === 'another password')
      return { status: 412, json: { error: filed, quor_id: (await vaultCopies.newest(did))?.quor_id } };
    return refuse({ taken: 409, unproven: 401, 'no room left': 507 }[filed], filed);
  }

  async function fetchVault({
    body,
    address,
  }: Asked<'POST /quorid/vault/fetch'>): Promise<Said<'POST /quorid/vault/fetch'>> {
    const { auth_token: token } = body;
    const handle = readHandle(body.quor_id);
    const copy = handle && typeof token === 'string' ? await vaultCopies.fetch(handle, token, address) : 'none';
    if (typeof copy === 'object') return { json: { ok: true, ...copy } };
    return refuse({ none: 404, 'wrong token': 401, 'too many tries': 429 }[copy], copy);
  }

  async function phrase({ bearer, query }: Ask): Promise<Said<'GET /quorid/vault/phrase'>> {
    if (bearer === undefined) return unproven;
    const found = await vaultCopies.newest(bearer, readHandle(query.get('quor_id')));
    return found ? { json: found } : refuse(404, 'none');
  }

  async function people({ bearer, query }: Ask): Promise<Said<'GET /quorid/vault/people'>> {
    if (bearer === undefined) return unproven;
    const found = await accountPeople.find(bearer, Number(query.get('rev')));
    return found ? { json: found } : refuse(404, 'none');
  }

  async function putPeople({ bearer, body }: Asked<'POST /quorid/vault/people'>) {
    if (bearer === undefined) return unproven;
    const base = readWhole(body.base);
    if (base === undefined || base !== body.base || typeof body.sealed !== 'string' || !body.sealed)
      return refuse(400, 'incomplete');
    if (!deps.disk.hasRoomFor('mail')) return refuse(507, 'no room left');
    const filed = await accountPeople.put(bearer, base, body.sealed);
    if (filed === 'no room left') return refuse(507, filed);
    return filed === 'older' ? refuse(412, 'there is a newer one') : stored({ json: filed });
  }

  async function register(ask: Asked<'POST /quorid/register'>) {
    const did = proven(ask, ask.body.did);
    if (!did) return unproven;
    const handle = readHandle(ask.body.quor_id);
    if (!handle) return refuse(400, 'not a handle');
    const { nickname, avatar } = ask.body;
    // Apps register their handle after each login. So here the gateway can note from which IP network the account's owner has logged in.
    await vaultCopies.noteLoginNetwork(did, ask.address);
    const filed = await directory.register(did, handle, nickname, avatar);
    return filed === 'registered' ? done() : refuse({ taken: 409, 'no room left': 507 }[filed], filed);
  }

  async function subscribe(ask: Asked<'POST /push/subscribe'>) {
    const did = proven(ask, ask.body.did);
    if (!did) return unproven;
    const filed = await push.subscribe(did, ask.body.subscription);
    if (filed === 'no room left') return refuse(507, filed);
    return filed === 'subscribed' ? done() : refuse(400, 'not a usable push subscription');
  }

  async function unsubscribe(ask: Asked<'POST /push/unsubscribe'>) {
    const did = proven(ask, ask.body.did);
    if (!did) return unproven;
    await push.unsubscribe(did, ask.body.endpoint);
    return done();
  }

  const json = (text: string): Answer<never> => ({
    body: text,
    headers: { 'Content-Type': 'application/json; charset=utf-8', 'Cache-Control': 'no-store' },
  });

  return [
    get('/health', () => ({
      ...(deps.health.isSound() ? {} : { status: 503 }),
      json: {
        status: deps.health.isSound() ? 'healthy' : 'unhealthy',
        gateway_did: deps.gatewayDid,
        node_version: deps.version,
        federation_active: switches.peerGateways.length > 0,
        federation_peers: switches.peerGateways.length,
        ice_configured: settings.turnUrls.length > 0,
      },
    })),
    get('/ice', () => ({ json: { iceServers: iceServers(), stunPort: deps.stunPort() } })),
    get('/federation/nodes', () => ({ json: { peer_gateways: switches.peerGateways } })),
    get('/api/features', () => {
      const notice = switches.maintenanceNotice || deps.notice();
      return { json: { maintenance_mode: notice !== '', maintenance_notice: notice } };
    }),

    limited(post('/prekeys/lookup', async ({ body }) => json(await bundles.lookup(body.dids)))),
    limited(
      get('/prekeys/*', async ({ name }) => {
        const bundle = await bundles.of(name);
        return bundle ? json(bundle) : refuse(404, 'not found');
      }),
    ),

    limited(get('/quorid/*', async ({ name }) => found(await directory.find(name)))),
    limited(get('/quorid/by-did/*', async ({ name }) => found(await directory.ofDid(name)))),
    limited(get('/quorid/search/*', async ({ name }) => found(await directory.search(name)))),
    limited(post('/quorid/register', register)),
    limited(post('/quorid/vault/put', putVault, MAX_ACCOUNT_COPY_BYTES)),
    post('/quorid/vault/fetch', fetchVault),
    limited(get('/quorid/vault/phrase', phrase)),
    limited(get('/quorid/vault/people', people)),
    limited(post('/quorid/vault/people', putPeople, MAX_ACCOUNT_COPY_BYTES)),

    { ...get('/blobs/*', blob), isFile: true },
    limited(post('/backup/upload', uploadBackup, 'stream')),
    limited(get('/backup/latest', latestBackup)),

    get('/push/vapid-public-key', () => ({ json: { publicKey: push.publicKey } })),
    limited(post('/push/subscribe', subscribe)),
    limited(post('/push/unsubscribe', unsubscribe)),
    get('/wake/*', async ({ name }) => {
      const wake = await alerts.wake(name);
      return wake ? { json: wake } : refuse(404, 'not found');
    }),
  ];
}
