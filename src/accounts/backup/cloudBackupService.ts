/** One backup at the gateway, which only the user's password opens. Each answer says what happened, so that no screen guesses. */
import { kv as appKv, type Kv } from '../../device/kv';
import type { Services } from '../../foundation/app';
import { sha256HexAsync } from '../../foundation/bytes';
import { sharedNow } from '../../foundation/clock';
import { authHeadersForDid } from '../../foundation/daemonTokens';
import { normalizeDid } from '../../foundation/did';
import { fetchWithTimeout } from '../../foundation/fetchWithTimeout';
import type { UncheckedAnswer } from '../../foundation/gatewayRequests';
import { parseFields, readText } from '../../foundation/readers';
import { countMessages, loadHistory } from '../../messaging/stored/backupStore';
import { type Added, applyRestoredHistory, type RestoreApp } from './applyRestoredHistory';
import { saveLastBackupMeta } from './cloudBackupMeta';
import {
  CLOUD_BACKUP_MAGIC,
  type CloudBackupPayload,
  decryptPayload,
  encryptPayload,
  readUpload,
  toUpload,
} from './cloudEnvelope';
import { textOf } from './largeTexts';
import { readHistory } from './readHistory';
import { whileSignedIn } from './whileSignedIn';

const MARK_KEY = 'halvex_cloud_backup_mark_v1';

type Problem = 'refused' | 'unreachable';
export type BackupAnswer = 'saved' | 'kept' | 'too large' | Problem;
export type RestoreAnswer = Added | 'none' | 'wrong password' | Problem;

type Deps = { fetch?: typeof fetchWithTimeout; kv?: Pick<Kv, 'get' | 'put'>; now?(): number };

/** As gateways take them. */
const MOST_BYTES = 100_000_000;
/** How long a new login is waited for. */
const [LOGIN_LOOKS, LOOK_EVERY_MS] = [40, 250];

/** A slow line takes its time. */
const limitFor = (bytes: number) => 15_000 + bytes / 30;

/** How the id of an upload begins; proxies write it in more than one way. */
const markOf = (tag: string | null | undefined) => /[0-9a-f]{16}/.exec(tag ?? '')?.[0] ?? '';

export function createCloudBackupService(
  app: RestoreApp & { services: Pick<Services, 'session' | 'securityAuditLog'> },
  { fetch = fetchWithTimeout, kv = appKv, now = sharedNow }: Deps = {},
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

  async function latest(method: 'GET' | 'HEAD', limitMs?: number): Promise<Response | Problem | 'none'> {
    const path = `/backup/latest?did=${encodeURIComponent(normalizeDid(me().did))}`;
    const answer = await send(path, { method }, limitMs);
    if (!answer) return 'unreachable';
    if (answer.status === 404) return 'none';
    return answer.ok ? answer : 'refused';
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
  async function pack(password: string) {
    const envelope = await encryptPayload(await assemble(), password);
    const { timestamp: lastBackupAt, messageCount } = envelope;
    const body = await toUpload(normalizeDid(me().did), envelope);
    return { body, meta: { did: me().did, lastBackupAt, messageCount, sizeBytes: body.size } };
  }

  return {
    /** `mayReplace` is asked when another backup would be lost, which these chats do not hold. */
    async backup(password: string, mayReplace: (messageCount: number) => Promise<boolean>): Promise<BackupAnswer> {
      const checkAccount = whileSignedIn(app);
      const found = await latest('HEAD');
      if (found === 'refused' || found === 'unreachable') return found;
      const there = found === 'none' ? '' : markOf(found.headers.get('ETag'));
      const isOwn = found === 'none' || (await loadMarks()).includes(there);
      if (!isOwn && !(await mayReplace(countMessages(store.get().conversations)))) return 'kept';

      const { body, meta } = await pack(password);
      checkAccount();
      const mark = markOf(await sha256HexAsync(new Uint8Array(await body.arrayBuffer())));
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
      checkAccount();
      await noteMarks(mark, markOf(blobCid));
      saveLastBackupMeta({ ...meta, blobCid });
      services.securityAuditLog.record('backup_created', '完成安全云备份', `${meta.messageCount} 条聊天记录`);
      return 'saved';
    },

    async restore(password: string): Promise<RestoreAnswer> {
      const checkAccount = whileSignedIn(app);
      const found = await latest('HEAD');
      if (typeof found === 'string') return found;
      const answer = await latest('GET', limitFor(Number(found.headers.get('Content-Length')) || MOST_BYTES));
      if (typeof answer === 'string') return answer;
      const bytes = await answer.arrayBuffer().catch(() => null);
      if (!bytes) return 'unreachable';
      const envelope = await readUpload((await textOf(new Uint8Array(bytes))) ?? '');
      const payload = envelope && (await decryptPayload(envelope, password));
      const history = await readHistory(payload);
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
