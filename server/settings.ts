/**
 * All settings of the gateway. `settingsFromEnvironment` says which environment variable sets each of them, and docs/hosting.md explains
 * them.
 */
import { existsSync, readFileSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { getHeapStatistics } from 'node:v8';
import { isNetwork } from './networks';

export type Settings = {
  /**
   * The TCP port for http requests and WebSockets. For https, a proxy has to stand in front of the gateway. With 0, the operating system
   * chooses a free port.
   */
  port: number;
  /** The address of this machine at which the gateway listens. If it is missing, the gateway listens at all of them. */
  host?: string;
  /**
   * The folder in which the gateway stores everything: its key, mailboxes, key bundles, files and backups. With `databaseUrl`, all of this
   * is in the database instead, and the folder has only what concerns this gateway alone, such as the notice for users.
   */
  dataDir: string;
  /** The address of a PostgreSQL database ("postgres://…"). Several gateways that use the same database serve the same people. */
  databaseUrl?: string;
  /**
   * The size of the disk on which the PostgreSQL database is. The gateway's operator has to set it, because the gateway cannot measure it.
   */
  databaseDiskBytes?: number;
  /** The public addresses of all gateways with the same database. Only needed if each gateway has an address of its own. */
  peers: string[];
  /** How many gateway processes run on this machine. More than one need `databaseUrl`. */
  processes: number;
  /** The folder with the built page of the app. */
  appDir: string;
  /** The public address of this gateway, for example "https://chat.example.org". */
  publicOrigin?: string;
  /**
   * Addresses or networks of trusted proxies. If a request comes from one, the gateway believes the client address in its X-Forwarded-For
   * header.
   */
  trustedProxies: string[];
  /** The addresses ("turn:…") of a relay server for calls, and the secret by which that server checks passwords from this gateway. */
  turnUrls: string[];
  turnSecret?: string;
  /**
   * The UDP port at which devices can ask for their public address, which they need for direct connections. With 0, the gateway does not
   * answer such questions. If there is a relay server for calls, the gateway does not answer them either, because the relay server does.
   */
  stunPort: number;
  /** The limits for the mailbox of one person: how many envelopes it can have, how many bytes, and for how many days they are kept. */
  mailboxCount: number;
  mailboxBytes: number;
  mailboxDays: number;
  /** How many bytes of uploaded files each person can have. */
  blobQuotaBytes: number;
  /**
   * How many bytes each person can store besides files and backups: envelopes that wait for others, commits of groups, and copies of their
   * account.
   */
  textQuotaBytes: number;
  /** How many bytes all backups of one person may have together. A single backup may be as large as this. */
  backupBytes: number;
  /** How many frames a second one connection may send in the long run. For a moment, it may send ten times as many. */
  framesPerSecond: number;
  /** How many changes a member can make in one group without a pause. Each day, the member gets a quarter of this number back. */
  groupChanges: number;
  /** How many requests of one kind, such as lookups of handles, one address may make in a minute. */
  lookupsPerMinute: number;
  /** How many connections one address may have on which nobody has logged in yet. */
  strangersPerAddress: number;
  /** How many connections one process accepts. If there are more, the network with the most loses some of them. */
  connections: number;
  /** How many bytes have to be free on the disk for uploads and backups to be accepted. The reserve is for messages. */
  reservedBytes: number;
};

/**
 * Finds the folder with the file package.json. This works for the sources and for the built gateway, from whichever folder the process was
 * started.
 */
export function projectRoot(): string {
  const start = dirname(fileURLToPath(import.meta.url));
  for (let folder = start; folder !== dirname(folder); folder = dirname(folder))
    if (existsSync(join(folder, 'package.json'))) return folder;
  return start;
}

const MB = 1024 * 1024;
/** How much memory is assumed for one connection when the default number of connections is calculated. */
const ESTIMATED_MEMORY_PER_CONNECTION_BYTES = 100_000;

/** Returns how many files and connections Linux allows this process to have open. On other systems, assumes that there is no limit. */
function mostOpenFiles(): number {
  try {
    const limits = readFileSync('/proc/self/limits', 'utf8');
    return Number(/^Max open files +(\d+)/m.exec(limits)?.[1]) || Number.POSITIVE_INFINITY;
  } catch {
    return Number.POSITIVE_INFINITY;
  }
}

/**
 * The default for `connections`: as many as fit into the memory, but at most three quarters of the files that this process may open,
 * because connections count as files.
 */
const defaultConnections = () =>
  Math.floor(
    Math.min(getHeapStatistics().heap_size_limit / ESTIMATED_MEMORY_PER_CONNECTION_BYTES, 0.75 * mostOpenFiles()),
  );
const isOrigin = (entry: string) => /^https?:\/\/[^/]+\/*$/.test(entry);
const isRelay = (entry: string) => /^(turn|stun)s?:/.test(entry);

/**
 * Whether this is a valid address of a PostgreSQL database. It contains a password. If "@", "/" or "#" in the password are not encoded, a
 * part of the password would count as the host name, and an error message about this host would reveal it.
 */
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
  connections: defaultConnections(),
  reservedBytes: 512 * MB,
});

/**
 * Reads the settings from environment variables. If one is invalid, this fails, and the gateway does not start. With a wrong limit or
 * folder, it would seem to work at first.
 */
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
  // An unknown environment variable is logged, but does not prevent the start, because container systems add variables of their own.
  for (const name of Object.keys(env))
    if (name.startsWith('HALVEX_') && !known.has(name)) log(`[gateway] there is no setting ${name}`);
  return settings;
}
