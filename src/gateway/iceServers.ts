/**
 * Asks the gateway for the servers (STUN and TURN) that help two devices to connect directly. Usually the gateway itself is the only such
 * server.
 */
import { fetchWithTimeout } from '../foundation/fetchWithTimeout';
import type { UncheckedAnswer } from '../foundation/gatewayRequests';
import { resolveHttpBase } from '../foundation/origin';
import { readFields, readList, readText, readWhole } from '../foundation/readers';

const ICE_SERVERS_CACHED_FOR_MS = 300_000;
/**
 * How long to wait for the list of STUN and TURN servers. The limit is short, because a call cannot begin before this request has ended.
 * Without these servers, two devices in the same network can still connect.
 */
const CONNECT_WITHOUT_ICE_SERVERS_IF_NO_ANSWER_AFTER_MS = 4_000;
const MAX_ICE_SERVERS = 20;

let iceServersCache: { base: string; at: number; servers: readonly RTCIceServer[] } | null = null;

function readServer(value: unknown): RTCIceServer | undefined {
  const fields = readFields(value);
  const urls = readList([fields?.urls].flat(), MAX_ICE_SERVERS, (url) => readText(url))?.filter((url) =>
    /^(stun|turn)s?:./.test(url),
  );
  if (!fields || !urls?.length) return undefined;
  const [username, credential] = [readText(fields.username), readText(fields.credential)];
  if (username && credential) return { urls, username, credential };
  // Leave out relay servers without credentials, because browsers would refuse the whole connection.
  const open = urls.filter((url) => url.startsWith('stun'));
  return open.length ? { urls: open } : undefined;
}

/** The gateway only sends the port of its own STUN server, because it does not know under which name the app reaches it. */
function readServers(answer: UncheckedAnswer<'GET /ice'>, base: string): RTCIceServer[] {
  const port = readWhole(answer.stunPort);
  const own = port && port > 0 && port < 65_536 ? [{ urls: [`stun:${new URL(base).hostname}:${port}`] }] : [];
  return [...own, ...(readList(answer.iceServers, MAX_ICE_SERVERS, readServer) ?? [])];
}

/**
 * Returns the list of STUN and TURN servers; an empty one if the gateway does not answer. Never throws. `base` is the gateway's https
 * address.
 */
export async function getIceServers(base = resolveHttpBase()): Promise<readonly RTCIceServer[]> {
  const origin = base.replace(/\/$/, '');
  const cached = iceServersCache;
  if (cached?.base === origin && performance.now() - cached.at < ICE_SERVERS_CACHED_FOR_MS) return cached.servers;
  try {
    const response = await fetchWithTimeout(
      `${origin}/ice`,
      { cache: 'no-store', credentials: 'omit' },
      CONNECT_WITHOUT_ICE_SERVERS_IF_NO_ANSWER_AFTER_MS,
    );
    const answer = response.ok ? readFields(await response.json()) : null;
    const servers = answer ? readServers(answer, origin) : [];
    if (servers.length) iceServersCache = { base: origin, at: performance.now(), servers };
    return servers;
  } catch {
    return [];
  }
}
