/** Saves and restores the account's newest backup at the gateway, which returns no older ones. Only the user's password opens it. */
import { kv as appKv, type Kv } from '../../device/kv';
import type { Services } from '../../foundation/app';
import type { Bytes } from '../../foundation/bytes';
import { sharedNow } from '../../foundation/clock';
import { authHeadersForDid } from '../../foundation/daemonTokens';
import { normalizeDid } from '../../foundation/did';
import { fetchWithTimeout } from '../../foundation/fetchWithTimeout';
import { MAX_BACKUP_BYTES_HEADER, type UncheckedAnswer } from '../../foundation/gatewayRequests';
import { parseFields, readText } from '../../foundation/readers';
import type { Conversations } from '../../foundation/records';
import { countMessages, loadHistory } from '../../messaging/stored/backupStore';
import { type Added, applyRestoredHistory, type RestoreApp } from './applyRestoredHistory';
import { saveLastBackupMeta } from './cloudBackupMeta';
import { CLOUD_BACKUP_MAGIC, type CloudBackupPayload, openBackup, packUpload, sizeOfUpload } from './cloudEnvelope';
import { blobOf } from './pieces';
import { createHistoryReader } from './readHistory';
import { readLongJson } from './readLongJson';
import { whileSignedIn } from './whileSignedIn';

const CLOUD_BACKUPS_REPLACEABLE_WITHOUT_ASKING_RECORD_KEY = 'halvex_cloud_backup_mark_v1';

type Problem = 'refused' | 'unreachable';
export type BackupAnswer = 'saved' | 'kept' | 'too large' | Problem;
export type RestoreAnswer = Added | 'none' | 'wrong password' | Problem;

type Deps = {
  fetch?: typeof fetchWithTimeout;
  kv?: Pick<Kv, 'get' | 'put'>;
  now?(): number;
  /**
   * The size limit for downloading a backup, in bytes. It is larger than any real history, but stops a hostile gateway that sends data
   * without end.
   */
  mostBytes?: number;
};

/**
 * How many times, and at which interval, the app checks whether it has logged in again after the gateway refused a request. Then it repeats
 * the request.
 */
const [LOGIN_CHECK_COUNT, LOGIN_CHECK_INTERVAL_MS] = [40, 250];

/** The timeout for uploading or downloading this many bytes, in ms. Long enough for a connection with 30 kB per second. */
const timeoutFor = (bytes: number) => 15_000 + bytes / 30;

/** Reads the backup's id from an ETag header: 16 hex digits, around which a proxy may have added other characters. */
const backupIdOf = (tag: string | null | undefined) => /[0-9a-f]{16}/.exec(tag ?? '')?.[0] ?? '';

/** Reads a response up to about `mostBytes`. A backup that was cut off cannot be decrypted, like any damaged one. */
async function* bodyOf({ body }: Response, mostBytes: number): AsyncGenerator<Bytes> {
  const reader = body?.getReader();
  for (let size = 0; reader && size <= mostBytes; ) {
    const { value } = await reader.read();
    if (!value) return;
    size += value.length;
    yield value as Bytes;
  }
  await reader?.cancel();
}

export function createCloudBackupService(
  app: RestoreApp & { services: Pick<Services, 'session' | 'securityAuditLog'> },
  { fetch = fetchWithTimeout, kv = appKv, now = sharedNow, mostBytes = 1_000_000_000 }: Deps = {},
) {
  const { store, services } = app;
  const me = () => store.get().myIdentity!;
  const headers = (): Record<string, string> => ({
    'X-Quor-Did': normalizeDid(me().did),
    ...authHeadersForDid(me().did),
  });

  /** Sends a request. If it is refused with status 401, waits for the app's next login and tries again, as after a gateway's restart. */
  async function send(path: string, options: RequestInit, timeoutMs?: number): Promise<Response | null> {
    const used = headers();
    const attempt = (own: object) =>
      fetch(`${store.get().httpBase}${path}`, { ...options, headers: { ...own, ...options.headers } }, timeoutMs);
    const answer = await attempt(used).catch(() => null);
    if (answer?.status !== 401) return answer;
    for (let i = 0; i < LOGIN_CHECK_COUNT; i++) {
      await new Promise((next) => setTimeout(next, LOGIN_CHECK_INTERVAL_MS));
      if (headers().Authorization !== used.Authorization) return attempt(headers()).catch(() => null);
    }
    return answer;
  }

  /** Requests the account's backup. The response has status 404 if there is none. */
  async function latest(method: 'GET' | 'HEAD', limitMs?: number): Promise<Response | Problem> {
    const path = `/backup/latest?did=${encodeURIComponent(normalizeDid(me().did))}`;
    const answer = await send(path, { method }, limitMs);
    if (!answer) return 'unreachable';
    return answer.ok || answer.status === 404 ? answer : 'refused';
  }

  /**
   * Stores the id of the cloud backup that this device made or restored last. The device may replace that backup without asking the user.
   * During an upload, this stores the ids of the former and the new backup: if the response gets lost, either of them may be at the
   * gateway.
   */
  const storeKnownIds = (...ids: string[]) =>
    // If the disk is too full to store the ids of the backup, the only harm is that the app asks the user before it replaces its own
    // backup.
    kv
      .put(CLOUD_BACKUPS_REPLACEABLE_WITHOUT_ASKING_RECORD_KEY, ids.join(' '))
      .catch((error) => console.warn('[CloudBackup] not noted', error));
  const loadKnownIds = async () =>
    (readText(await kv.get(CLOUD_BACKUPS_REPLACEABLE_WITHOUT_ASKING_RECORD_KEY)) ?? '').split(' ').filter(Boolean);

  async function assemble(): Promise<CloudBackupPayload> {
    const { did, nickname } = me();
    const { verifiedPeers: _, ...history } = await loadHistory(app);
    const { contacts, conversations } = history;
    const meta = {
      messageCount: countMessages(conversations),
      contactCount: contacts.length,
      platform: (globalThis.navigator?.userAgent || 'WebClient').slice(0, 60),
    };
    return {
      magic: CLOUD_BACKUP_MAGIC,
      version: 1,
      did,
      timestamp: now(),
      nickname,
      ...history,
      meta,
    };
  }

  /** The size of the next backup, cached until a conversation changes. */
  let counted: { conversations: Conversations; bytes: Promise<number> } | undefined;
  async function shareOf({ headers }: Response): Promise<number> {
    const most = Number(headers.get(MAX_BACKUP_BYTES_HEADER));
    const { conversations } = store.get();
    if (most && counted?.conversations !== conversations)
      counted = { conversations, bytes: assemble().then(sizeOfUpload) };
    return most && counted ? (await counted.bytes) / most : 0;
  }

  return {
    /** Whether the gateway has a backup of this account. Also false if the gateway does not answer. */
    async hasBackup(): Promise<boolean> {
      const found = await latest('HEAD');
      return typeof found !== 'string' && found.ok;
    },

    /** The size of a new backup as a share of the gateway's limit. Above 1, it is too large. 0 if the gateway does not tell its limit. */
    async shareOfRoom(): Promise<number> {
      const found = await latest('HEAD');
      return typeof found === 'string' ? 0 : shareOf(found);
    },

    /**
     * Uploads a backup, which the gateway then returns in place of the former one. If another device made that one, `mayReplace` asks the
     * user first, because the messages of that device may be missing here.
     */
    async backup(password: string, mayReplace: (messageCount: number) => Promise<boolean>): Promise<BackupAnswer> {
      const checkAccount = whileSignedIn(app);
      const found = await latest('HEAD');
      if (typeof found === 'string') return found;
      if ((await shareOf(found)) > 1) return 'too large';
      const there = found.ok ? backupIdOf(found.headers.get('ETag')) : '';
      const isOwn = !found.ok || (await loadKnownIds()).includes(there);
      if (!isOwn && !(await mayReplace(countMessages(store.get().conversations)))) return 'kept';

      checkAccount();
      const payload = await assemble();
      const { body, hashHex } = await packUpload(payload, password, checkAccount);
      checkAccount();
      const newId = backupIdOf(hashHex);
      await storeKnownIds(isOwn ? there : '', newId);
      const answer = await send(
        '/backup/upload',
        { method: 'POST', headers: { 'Content-Type': 'application/json' }, body },
        timeoutFor(body.size),
      );
      if (!answer) return 'unreachable';
      if (!answer.ok) return answer.status === 413 ? 'too large' : 'refused';
      const said: UncheckedAnswer<'POST /backup/upload'> | null = parseFields(await answer.text().catch(() => ''));
      const blobCid = readText(said?.cid);
      // Without a backup id, this is not the gateway's response but a proxy's page, such as the login page of a hotel network.
      if (!blobCid) return 'unreachable';
      checkAccount();
      await storeKnownIds(newId, backupIdOf(blobCid));
      const { did, timestamp: lastBackupAt, meta } = payload;
      const { messageCount } = meta;
      saveLastBackupMeta({ did, lastBackupAt, messageCount, sizeBytes: body.size, blobCid });
      services.securityAuditLog.record('backup_created', '完成安全云备份', `${messageCount} 条聊天记录`);
      return 'saved';
    },

    async restore(password: string): Promise<RestoreAnswer> {
      const checkAccount = whileSignedIn(app);
      const found = await latest('HEAD');
      if (typeof found === 'string') return found;
      if (!found.ok) return 'none';
      const answer = await latest('GET', timeoutFor(Number(found.headers.get('Content-Length')) || mostBytes));
      if (typeof answer === 'string') return answer;
      if (!answer.ok) return 'none';
      const file = await blobOf(bodyOf(answer, mostBytes)).catch(() => null);
      if (!file) return 'unreachable';
      const text = await openBackup(file, password);
      const reader = createHistoryReader();
      const payload = text && (await readLongJson(text, 'conversations', reader.take));
      const history = payload?.magic === CLOUD_BACKUP_MAGIC && reader.end(payload);
      if (!history) return 'wrong password';
      checkAccount();
      const added = await applyRestoredHistory(app, history);
      await storeKnownIds(backupIdOf(answer.headers.get('ETag')));
      const n = countMessages(history.conversations);
      services.securityAuditLog.record('backup_restored', '完成云备份恢复', `已恢复 ${n} 条聊天记录`);
      return added;
    },
  };
}
export type CloudBackupService = ReturnType<typeof createCloudBackupService>;
