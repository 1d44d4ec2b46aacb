/** One backup at the gateway, which only the user's password opens. Each answer says what happened, so that no screen guesses. */
import { kv as appKv, type Kv } from '../../device/kv';
import type { Services } from '../../foundation/app';
import type { Bytes } from '../../foundation/bytes';
import { sharedNow } from '../../foundation/clock';
import { authHeadersForDid } from '../../foundation/daemonTokens';
import { normalizeDid } from '../../foundation/did';
import { fetchWithTimeout } from '../../foundation/fetchWithTimeout';
import { MOST_BACKUP_BYTES_HEADER, type UncheckedAnswer } from '../../foundation/gatewayRequests';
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

const MARK_KEY = 'halvex_cloud_backup_mark_v1';

type Problem = 'refused' | 'unreachable';
export type BackupAnswer = 'saved' | 'kept' | 'too large' | Problem;
export type RestoreAnswer = Added | 'none' | 'wrong password' | Problem;

type Deps = {
  fetch?: typeof fetchWithTimeout;
  kv?: Pick<Kv, 'get' | 'put'>;
  now?(): number;
  /** More than any history takes. A gateway may send without end. */
  mostBytes?: number;
};

/** How long a new login is waited for. */
const [LOGIN_LOOKS, LOOK_EVERY_MS] = [40, 250];

/** A slow line takes its time. */
const limitFor = (bytes: number) => 15_000 + bytes / 30;

/** How the id of an upload begins; proxies write it in more than one way. */
const markOf = (tag: string | null | undefined) => /[0-9a-f]{16}/.exec(tag ?? '')?.[0] ?? '';

/** What is too long is cut off, and opens as little as anything else that is damaged. */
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

  /** A gateway that was away knows nobody before they have logged in again. */
  async function send(path: string, options: RequestInit, limitMs?: number): Promise<Response | null> {
    const used = headers();
    const attempt = (own: object) =>
      fetch(`${store.get().httpBase}${path}`, { ...options, headers: { ...own, ...options.headers } }, limitMs);
    const answer = await attempt(used).catch(() => null);
    if (answer?.status !== 401) return answer;
    for (let i = 0; i < LOGIN_LOOKS; i++) {
      await new Promise((next) => setTimeout(next, LOOK_EVERY_MS));
      if (headers().Authorization !== used.Authorization) return attempt(headers()).catch(() => null);
    }
    return answer;
  }

  /** There may be none. */
  async function latest(method: 'GET' | 'HEAD', limitMs?: number): Promise<Response | Problem> {
    const path = `/backup/latest?did=${encodeURIComponent(normalizeDid(me().did))}`;
    const answer = await send(path, { method }, limitMs);
    if (!answer) return 'unreachable';
    return answer.ok || answer.status === 404 ? answer : 'refused';
  }

  /**
   * These chats made the backup that lies there, or took it in. It goes with them when the account leaves the device. There are two
   * while an upload is on its way: its answer may get lost.
   */
  const noteMarks = (...marks: string[]) =>
    // Without room for it, the user is asked next time whether the backup may be replaced.
    kv.put(MARK_KEY, marks.join(' ')).catch((error) => console.warn('[CloudBackup] not noted', error));
  const loadMarks = async () => (readText(await kv.get(MARK_KEY)) ?? '').split(' ').filter(Boolean);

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

  /** Anew after each change of the chats. */
  let counted: { conversations: Conversations; bytes: Promise<number> } | undefined;
  async function shareOf({ headers }: Response): Promise<number> {
    const most = Number(headers.get(MOST_BACKUP_BYTES_HEADER));
    const { conversations } = store.get();
    if (most && counted?.conversations !== conversations)
      counted = { conversations, bytes: assemble().then(sizeOfUpload) };
    return most && counted ? (await counted.bytes) / most : 0;
  }

  return {
    /** False also where the gateway does not answer. */
    async hasBackup(): Promise<boolean> {
      const found = await latest('HEAD');
      return typeof found !== 'string' && found.ok;
    },

    /**
     * How much a backup would take now of the room that the gateway has for it: more than 1 does not fit. 0 where
     * nobody knows, since not every gateway says.
     */
    async shareOfRoom(): Promise<number> {
      const found = await latest('HEAD');
      return typeof found === 'string' ? 0 : shareOf(found);
    },

    /** `mayReplace` is asked when another backup would be lost, which these chats do not hold. */
    async backup(password: string, mayReplace: (messageCount: number) => Promise<boolean>): Promise<BackupAnswer> {
      const checkAccount = whileSignedIn(app);
      const found = await latest('HEAD');
      if (typeof found === 'string') return found;
      if ((await shareOf(found)) > 1) return 'too large';
      const there = found.ok ? markOf(found.headers.get('ETag')) : '';
      const isOwn = !found.ok || (await loadMarks()).includes(there);
      if (!isOwn && !(await mayReplace(countMessages(store.get().conversations)))) return 'kept';

      checkAccount();
      const payload = await assemble();
      const { body, hashHex } = await packUpload(payload, password, checkAccount);
      checkAccount();
      const mark = markOf(hashHex);
      await noteMarks(isOwn ? there : '', mark);
      const answer = await send(
        '/backup/upload',
        { method: 'POST', headers: { 'Content-Type': 'application/json' }, body },
        limitFor(body.size),
      );
      if (!answer) return 'unreachable';
      if (!answer.ok) return answer.status === 413 ? 'too large' : 'refused';
      const said: UncheckedAnswer<'POST /backup/upload'> | null = parseFields(await answer.text().catch(() => ''));
      const blobCid = readText(said?.cid);
      // The page of a proxy, which says yes to everything.
      if (!blobCid) return 'unreachable';
      checkAccount();
      await noteMarks(mark, markOf(blobCid));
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
      const answer = await latest('GET', limitFor(Number(found.headers.get('Content-Length')) || mostBytes));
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
      await noteMarks(markOf(answer.headers.get('ETag')));
      const n = countMessages(history.conversations);
      services.securityAuditLog.record('backup_restored', '完成云备份恢复', `已恢复 ${n} 条聊天记录`);
      return added;
    },
  };
}
export type CloudBackupService = ReturnType<typeof createCloudBackupService>;
