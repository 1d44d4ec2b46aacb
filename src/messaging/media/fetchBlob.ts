/** Fetches encrypted chunks from the gateway, over a line as slow as it may be: only silence ends a download. */
import { buildSettings } from '../../device/buildSettings';
import { type Bytes, fromUtf8 } from '../../foundation/bytes';
import { fetchWithTimeout } from '../../foundation/fetchWithTimeout';
import {
  getCustomGatewayOrigin,
  getSiblingGateways,
  resolveBlobHttpBase,
  resolvePublicOrigin,
} from '../../foundation/origin';
import { parseFields } from '../../foundation/readers';

/** Without a byte. */
const SILENCE_LIMIT_MS = 15_000;
/** The waits between four attempts. */
const RETRY_DELAYS_MS = [280, 560, 840];
/** One chunk with its authentication tag. More is not what was asked for. */
const MOST_BYTES = 768_016;
const MOST_ERROR_BYTES = 8_192;

class BlobError extends Error {
  /** 0 when there was no answer. */
  constructor(readonly status: number) {
    super(status ? `blob ${status}` : 'blob fetch failed');
  }
}
/** Whoever asks again may get something else. */
const isPassing = (error: unknown) => !(error instanceof BlobError) || [0, 429, 502, 503].includes(error.status);

/** Gateways between here and there may wrap their refusal in a good answer. */
const isRefusal = (bytes: Bytes) =>
  bytes.length <= MOST_ERROR_BYTES &&
  bytes[0] === 0x7b &&
  typeof parseFields(fromUtf8(bytes) ?? '')?.error === 'string';

async function fetchOnce(url: string): Promise<Bytes> {
  const silence = new AbortController();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const heard = () => {
    clearTimeout(timer);
    timer = setTimeout(() => silence.abort(), SILENCE_LIMIT_MS);
  };
  try {
    heard();
    const response = await fetch(url, { cache: 'no-store', credentials: 'omit', signal: silence.signal });
    const isJson = response.headers.get('Content-Type')?.includes('application/json');
    if (!response.ok || isJson || !response.body) throw new BlobError(response.ok ? 404 : response.status);
    const bytes = new Uint8Array(MOST_BYTES);
    let length = 0;
    const reader = response.body.getReader();
    for (let part = await reader.read(); !part.done; part = await reader.read()) {
      heard();
      if (length + part.value.length > MOST_BYTES) throw new BlobError(413);
      bytes.set(part.value, length);
      length += part.value.length;
    }
    const whole = bytes.subarray(0, length);
    if (isRefusal(whole)) throw new BlobError(404);
    return whole;
  } finally {
    clearTimeout(timer);
    // Ends what is still coming.
    silence.abort();
  }
}

/** Whether it is there. */
async function lookOnce(url: string): Promise<boolean> {
  const options = { method: 'HEAD', cache: 'no-store', credentials: 'omit' } as const;
  const { ok, status, headers } = await fetchWithTimeout(url, options, SILENCE_LIMIT_MS);
  // Whoever answers everything with a page has no files.
  if (!ok || /json|html/.test(headers.get('Content-Type') ?? '')) throw new BlobError(ok ? 404 : status);
  return true;
}

async function askFor<T>(ask: (url: string) => Promise<T>, origin: string, cid: string): Promise<T> {
  const url = `${origin}/blobs/${encodeURIComponent(cid)}`;
  for (const delayMs of RETRY_DELAYS_MS) {
    try {
      return await ask(url);
    } catch (error) {
      if (!isPassing(error)) throw error;
      await new Promise((done) => setTimeout(done, delayMs));
    }
  }
  return ask(url);
}

/**
 * Others that serve the same people have whatever this page's gateway has, and help while it is away. What it does not have, the
 * public one may: its people write to each other's.
 */
async function askGateways<T>(ask: (url: string) => Promise<T>, httpBase: string, cid: string): Promise<T> {
  const origin = resolveBlobHttpBase(httpBase);
  try {
    return await askFor(ask, origin, cid);
  } catch (error) {
    const siblings = isPassing(error) ? [resolvePublicOrigin(), ...getSiblingGateways()] : [];
    const others = getCustomGatewayOrigin() ? [] : [...siblings, buildSettings.prodGatewayOrigin];
    for (const other of new Set(others)) {
      const found = other && other !== origin && (await askFor(ask, other, cid).catch(() => null));
      if (found) return found;
    }
    throw error;
  }
}

export const fetchBlob = (httpBase: string, cid: string): Promise<Bytes> => askGateways(fetchOnce, httpBase, cid);

/**
 * Whether a gateway still has it, which will then keep it for as long as if it had been fetched. Fails where that cannot be found out
 * right now.
 */
export const isBlobThere = (httpBase: string, cid: string): Promise<boolean> =>
  askGateways(lookOnce, httpBase, cid).catch((error) => {
    if (isPassing(error)) throw error;
    return false;
  });
