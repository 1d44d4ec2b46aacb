/** Every setting of the gateway. `settingsFromEnvironment` says how the environment names them, and docs/hosting.md has a table of them. */
import { existsSync, readFileSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { getHeapStatistics } from 'node:v8';
import { isNetwork } from './networks';

export type Settings = {
  /** The port for https requests and WebSockets. 0 takes any free port. */
  port: number;
  /** The address to listen on; if it is missing, all addresses of this machine. */
  host?: string;
  /**
   * The folder for everything that the gateway stores: its key, mailboxes, key bundles, files, backups. With `databaseUrl`, it only has
   * what concerns this gateway alone.
   */
  dataDir: string;
  /** The "postgres://…" address of a database that stores all of this for several gateways that serve the same people. */
  databaseUrl?: string;
  /** The size of that database's disk, which the gateway cannot measure. */
  databaseDiskBytes?: number;
  /** The public addresses of the other gateways, if each has one of its own. */
  peers: string[];
  /** How many processes on this machine serve people. More than one needs `databaseUrl`. */
  processes: number;
  /** The folder with the built page. */
  appDir: string;
  /** The public address of this gateway, for example "https://chat.example.org". */
  publicOrigin?: string;
  /** Addresses or networks of proxies whose X-Forwarded-For header is trusted. */
  trustedProxies: string[];
  /** The "turn:" addresses of a relay for calls, and the secret that it shares with this gateway. */
  turnUrls: string[];
  turnSecret?: string;
  /**
   * The UDP port at which devices can ask for their public address, which they need for direct connections. 0: none. It is not used if
   * there is a relay, which does the same.
   */
  stunPort: number;
  /** Limits for the mailbox of one person: the number of envelopes, their bytes, and for how many days they are kept. */
  mailboxCount: number;
  mailboxBytes: number;
  mailboxDays: number;
  /** How many bytes of uploaded files each person can have. */
  blobQuotaBytes: number;
  /** How many bytes each person can store besides files: envelopes that wait for others, commits of groups, copies of their account. */
  textQuotaBytes: number;
  /** How many bytes all backups of one person may have. A single backup may use all of it. */
  backupBytes: number;
  /** How many frames a second one connection can send in the long run; ten times as many at once. */
  framesPerSecond: number;
  /** How many changes a member can make in one group at once. Each day, a quarter of this number becomes free again. */
  groupChanges: number;
  /** How many requests a minute one address can make, for each kind of lookup that needs no login. */
  lookupsPerMinute: number;
  /** How many connections without a login one address can have. */
  strangersPerAddress: number;
  /** How many connections one process accepts. If there are more, some of the network with the most are closed. */
  connections: number;
  /** Uploads and backups are refused when the disk has fewer free bytes than this, so that messages still find space. */
  reservedBytes: number;
};

/** The folder of package.json. It is found from the sources and from the built file, wherever the process was started. */
export function projectRoot(): string {
  const start = dirname(fileURLToPath(import.meta.url));
  for (let folder = start; folder !== dirname(folder); folder = dirname(folder))
    if (existsSync(join(folder, 'package.json'))) return folder;
  return start;
}

const MB = 1024 * 1024;
/** How much memory one connection may need in ordinary use. */
const MEMORY_PER_CONNECTION_BYTES = 100_000;

/** Reads from Linux how many files this process may open. Other systems count as unlimited. */
function mostOpenFiles(): number {
  try {
    const limits = readFileSync('/proc/self/limits', 'utf8');
    return Number(/^Max open files +(\d+)/m.exec(limits)?.[1]) || Number.POSITIVE_INFINITY;
  } catch {
    return Number.POSITIVE_INFINITY;
  }
}

/** As many connections as fit into the memory and into the limit for open files, of which a quarter is left for everything else. */
const defaultConnections = () =>
  Math.floor(Math.min(getHeapStatistics().heap_size_limit / MEMORY_PER_CONNECTION_BYTES, 0.75 * mostOpenFiles()));
const isOrigin = (entry: string) => /^https?:\/\/[^/]+\/*$/.test(entry);
const isRelay = (entry: string) => /^(turn|stun)s?:/.test(entry);

/**
 * Checks the address of a database. It contains the password, so no error message may show it. If "@", "/" or "#" in the password are not
 * encoded, a part of it would count as the host name.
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

/** An invalid setting prevents the start, because a gateway with a wrong limit or folder would seem to work. */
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
  // Unknown names are only logged, because container systems add names of their own.
  for (const name of Object.keys(env))
    if (name.startsWith('HALVEX_') && !known.has(name)) log(`[gateway] there is no setting ${name}`);
  return settings;
}
