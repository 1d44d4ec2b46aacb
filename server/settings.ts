/** Every setting of the gateway. The environment names them in `settingsFromEnvironment`, docs/hosting.md in one table. */
import { existsSync, readFileSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { getHeapStatistics } from 'node:v8';
import { isNetwork } from './networks';

export type Settings = {
  /** 0 takes any free port. */
  port: number;
  /** Address to listen on; absent means all of them. */
  host?: string;
  /** Everything the gateway keeps: its key, mail, key bundles, files, backups. With `databaseUrl` only what is its own. */
  dataDir: string;
  /** "postgres://…", which keeps all of that for several gateways that serve the same people. */
  databaseUrl?: string;
  /** How large the disk of that database is: nobody here can look. */
  databaseDiskBytes?: number;
  /** Under which addresses people reach the others, if each has one of its own. */
  peers: string[];
  /** How many processes of this machine serve people. More than one takes `databaseUrl`. */
  processes: number;
  /** The built page. */
  appDir: string;
  /** Where people reach this gateway from outside, for example "https://chat.example.org". */
  publicOrigin?: string;
  /** Addresses or networks whose X-Forwarded-For is believed. */
  trustedProxies: string[];
  /** "turn:" addresses of a relay for calls, and the secret it shares with this gateway. */
  turnUrls: string[];
  turnSecret?: string;
  /** UDP, where the gateway itself helps devices to find each other. 0: it does not. A relay does it, too. */
  stunPort: number;
  /** What waits for one person: deliveries, bytes, days. */
  mailboxCount: number;
  mailboxBytes: number;
  mailboxDays: number;
  /** Uploaded files per person. */
  blobQuotaBytes: number;
  /** What a person may leave here besides files: letters that wait for others, commits of groups, copies of their account. */
  textQuotaBytes: number;
  /** All backups of one person. A single one may take all of it. */
  backupBytes: number;
  /** Frames a second that one connection may send for long; ten times as many at once. */
  framesPerSecond: number;
  /** Changes that a member may make in one group at once. Each day, a quarter of them is free again. */
  groupChanges: number;
  /** Requests a minute from one address to each of the open lookups. */
  lookupsPerMinute: number;
  /** Connections from one address that have not proved who they are. */
  strangersPerAddress: number;
  /** Connections of one process. When there are more, those have to go whose network has the most. */
  connections: number;
  /** Uploads and backups are refused when the disk has less than this left, so that mail still finds room. */
  reservedBytes: number;
};

/** The folder of package.json: the same from the sources and from the built file, wherever the process was started. */
export function projectRoot(): string {
  const start = dirname(fileURLToPath(import.meta.url));
  for (let folder = start; folder !== dirname(folder); folder = dirname(folder))
    if (existsSync(join(folder, 'package.json'))) return folder;
  return start;
}

const MB = 1024 * 1024;
/** What one may take in memory, as long as nobody means harm. */
const BYTES_OF_A_CONNECTION = 100_000;

/** Linux says how many files this process may open. */
function mostOpenFiles(): number {
  try {
    const limits = readFileSync('/proc/self/limits', 'utf8');
    return Number(/^Max open files +(\d+)/m.exec(limits)?.[1]) || Number.POSITIVE_INFINITY;
  } catch {
    return Number.POSITIVE_INFINITY;
  }
}

/** As many as fit into the memory, and into the open files: some of these are left for everything else. */
const usualConnections = () =>
  Math.floor(Math.min(getHeapStatistics().heap_size_limit / BYTES_OF_A_CONNECTION, 0.75 * mostOpenFiles()));
const isOrigin = (entry: string) => /^https?:\/\/[^/]+\/*$/.test(entry);
const isRelay = (entry: string) => /^(turn|stun)s?:/.test(entry);

/** Its password stands in it, so nothing may show it. With "@", "/" or "#" as they are, a part of it would pass for a host. */
function isDatabase(url: string): boolean {
  if (!/^postgres(ql)?:\/\/./.test(url) || !URL.canParse(url)) return false;
  const { pathname, search, hash } = new URL(url);
  return !hash && !`${pathname}${search}`.includes('@');
}

export const defaultSettings = (root = projectRoot()): Settings => ({
  port: 8787,
  dataDir: join(root, 'data'),
  appDir: join(root, 'build', 'app'),
  peers: [],
  processes: 1,
  trustedProxies: [],
  turnUrls: [],
  stunPort: 3478,
  mailboxCount: 5_000,
  mailboxBytes: 64 * MB,
  mailboxDays: 30,
  blobQuotaBytes: 2_048 * MB,
  textQuotaBytes: 512 * MB,
  backupBytes: 300 * MB,
  framesPerSecond: 200,
  groupChanges: 1_000,
  lookupsPerMinute: 300,
  strangersPerAddress: 20,
  connections: usualConnections(),
  reservedBytes: 512 * MB,
});

/** A setting that cannot be read stops the start: a gateway with a wrong limit or folder would look healthy. */
export function settingsFromEnvironment(
  env: Record<string, string | undefined>,
  log: (line: string) => void = () => {},
): Settings {
  const known = new Set<string>();
  const text = (name: string) => {
    known.add(name);
    return env[name]?.trim() || undefined;
  };
  const list = (name: string, isRight: (entry: string) => boolean, example: string) => {
    const entries = (text(name) ?? '').split(/[\s,]+/).filter(Boolean);
    const wrong = entries.find((entry) => !isRight(entry));
    if (wrong) throw new Error(`${name} must look like ${example}, not ${wrong}`);
    return entries;
  };
  const root = projectRoot();
  const usual = defaultSettings(root);
  const folder = (name: string, usual: string) => resolve(root, text(name) ?? usual);
  const number = (name: string, usual: number, unit = 1, least = 1, most = Infinity) => {
    const given = text(name);
    if (given === undefined) return usual;
    const value = Number(given);
    const range = most === Infinity ? `of at least ${least}` : `from ${least} to ${most}`;
    if (!Number.isFinite(value) || value < least || value > most) throw new Error(`${name} must be a number ${range}`);
    return Math.floor(value * unit);
  };
  const settings = {
    port: number('PORT', usual.port, 1, 0, 65_535),
    host: text('HOST'),
    dataDir: folder('HALVEX_DATA', usual.dataDir),
    databaseUrl: text('HALVEX_DATABASE'),
    databaseDiskBytes: number('HALVEX_DATABASE_DISK_MB', 0, MB) || undefined,
    peers: list('HALVEX_PEERS', isOrigin, 'https://second.example.org').map((entry) => entry.replace(/\/+$/, '')),
    processes: number('HALVEX_PROCESSES', usual.processes, 1, 1, 256),
    appDir: folder('HALVEX_APP', usual.appDir),
    publicOrigin: list('HALVEX_ORIGIN', isOrigin, 'https://chat.example.org')[0]?.replace(/\/+$/, ''),
    trustedProxies: list('HALVEX_TRUSTED_PROXY', isNetwork, '127.0.0.1 or 10.0.0.0/8'),
    turnUrls: list('HALVEX_TURN_URL', isRelay, 'turn:turn.example.org'),
    turnSecret: text('HALVEX_TURN_SECRET'),
    stunPort: number('HALVEX_STUN_PORT', usual.stunPort, 1, 0, 65_535),
    mailboxCount: number('HALVEX_MAILBOX_COUNT', usual.mailboxCount),
    mailboxBytes: number('HALVEX_MAILBOX_MB', usual.mailboxBytes, MB),
    mailboxDays: number('HALVEX_MAILBOX_DAYS', usual.mailboxDays),
    blobQuotaBytes: number('HALVEX_FILES_MB', usual.blobQuotaBytes, MB),
    textQuotaBytes: number('HALVEX_TEXTS_MB', usual.textQuotaBytes, MB),
    backupBytes: number('HALVEX_BACKUP_MB', usual.backupBytes, MB),
    framesPerSecond: number('HALVEX_FRAMES_PER_SECOND', usual.framesPerSecond),
    groupChanges: number('HALVEX_GROUP_CHANGES', usual.groupChanges),
    lookupsPerMinute: number('HALVEX_LOOKUPS_PER_MINUTE', usual.lookupsPerMinute),
    strangersPerAddress: number('HALVEX_STRANGERS_PER_ADDRESS', usual.strangersPerAddress),
    connections: number('HALVEX_CONNECTIONS', usual.connections),
    reservedBytes: number('HALVEX_RESERVED_MB', usual.reservedBytes, MB, 0),
  };
  if (settings.databaseUrl && !isDatabase(settings.databaseUrl))
    throw new Error(
      'HALVEX_DATABASE must look like postgres://user:password@host/halvex. In the password write / as %2F, @ as %40, # as %23',
    );
  if (!settings.databaseUrl && (settings.processes > 1 || settings.peers.length))
    throw new Error('HALVEX_DATABASE is missing: only gateways on one PostgreSQL can serve the same people');
  if (!settings.turnSecret && settings.turnUrls.some((url) => url.startsWith('turn')))
    throw new Error('HALVEX_TURN_SECRET is missing: browsers refuse the relay of HALVEX_TURN_URL without it');
  // Only a word, since container systems add names of their own.
  for (const name of Object.keys(env))
    if (name.startsWith('HALVEX_') && !known.has(name)) log(`[gateway] there is no setting ${name}`);
  return settings;
}
