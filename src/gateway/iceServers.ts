/** Which servers help two devices to find a way to each other. The gateway names them, and mostly is the only one itself. */
import { fetchWithTimeout } from '../foundation/fetchWithTimeout';
import type { UncheckedAnswer } from '../foundation/gatewayRequests';
import { resolveHttpBase } from '../foundation/origin';
import { readFields, readList, readText, readWhole } from '../foundation/readers';

const KEPT_MS = 300_000;
/** Somebody waits for their call to begin. Two devices in one network need no server. */
const LIMIT_MS = 4_000;
const MOST_SERVERS = 20;

let iceServersCache: { base: string; at: number; servers: readonly RTCIceServer[] } | null = null;

function readServer(value: unknown): RTCIceServer | undefined {
  const fields = readFields(value);
  const urls = readList([fields?.urls].flat(), MOST_SERVERS, (url) => readText(url))?.filter((url) =>
    /^(stun|turn)s?:./.test(url),
  );
  if (!fields || !urls?.length) return undefined;
  const [username, credential] = [readText(fields.username), readText(fields.credential)];
  if (username && credential) return { urls, username, credential };
  // Browsers refuse a whole connection for the sake of one relay without credentials.
  const open = urls.filter((url) => url.startsWith('stun'));
  return open.length ? { urls: open } : undefined;
}

/** The gateway gives the port alone: only its visitors know under which name they reach it. */
function readServers(answer: UncheckedAnswer<'GET /ice'>, base: string): RTCIceServer[] {
  const port = readWhole(answer.stunPort);
  const own = port && port > 0 && port < 65_536 ? [{ urls: [`stun:${new URL(base).hostname}:${port}`] }] : [];
  return [...own, ...(readList(answer.iceServers, MOST_SERVERS, readServer) ?? [])];
}

/** Never fails: without an answer there are none. `base` is that of the gateway's other requests. */
export async function getIceServers(base = resolveHttpBase()): Promise<readonly RTCIceServer[]> {
  const origin = base.replace(/\/$/, '');
  const cached = iceServersCache;
  if (cached?.base === origin && performance.now() - cached.at < KEPT_MS) return cached.servers;
  try {
    const response = await fetchWithTimeout(`${origin}/ice`, { cache: 'no-store', credentials: 'omit' }, LIMIT_MS);
    const answer = response.ok ? readFields(await response.json()) : null;
    const servers = answer ? readServers(answer, origin) : [];
    if (servers.length) iceServersCache = { base: origin, at: performance.now(), servers };
    return servers;
  } catch {
    return [];
  }
}
