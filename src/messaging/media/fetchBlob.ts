/** Fetches encrypted chunks from the gateway. A download may take as long as it needs, and ends only if no data arrives for a while. */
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

const ABORT_DOWNLOAD_WITHOUT_NEW_DATA_AFTER_MS = 15_000;
/** The delays between four attempts to download a file. */
const DOWNLOAD_RETRY_DELAYS_MS = [280, 560, 840];
/** An encrypted file chunk has up to 768,000 bytes and an authentication tag of 16 bytes. */
const MAX_ENCRYPTED_FILE_CHUNK_BYTES = 768_016;
/** An answer up to this size may be an error as JSON text instead of the file. */
const SKIP_JSON_ERROR_CHECK_IF_DOWNLOAD_EXCEEDS_BYTES = 8_192;

class BlobError extends Error {
  /** The HTTP status of a failed download; 0 if there was no answer. */
  constructor(readonly status: number) {
    super(status ? `blob ${status}` : 'blob fetch failed');
  }
}
/** True for download errors after which another attempt may succeed. */
const isTemporaryError = (error: unknown) => !(error instanceof BlobError) || [0, 429, 502, 503].includes(error.status);

/** Some proxies send an error as a successful answer with JSON. */
const isRefusal = (bytes: Bytes) =>
  bytes.length <= SKIP_JSON_ERROR_CHECK_IF_DOWNLOAD_EXCEEDS_BYTES &&
  bytes[0] === 0x7b &&
  typeof parseFields(fromUtf8(bytes) ?? '')?.error === 'string';

async function fetchOnce(url: string): Promise<Bytes> {
  const silence = new AbortController();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const heard = () => {
    clearTimeout(timer);
    timer = setTimeout(() => silence.abort(), ABORT_DOWNLOAD_WITHOUT_NEW_DATA_AFTER_MS);
  };
  try {
    heard();
    const response = await fetch(url, { cache: 'no-store', credentials: 'omit', signal: silence.signal });
    const isJson = response.headers.get('Content-Type')?.includes('application/json');
    if (!response.ok || isJson || !response.body) throw new BlobError(response.ok ? 404 : response.status);
    const bytes = new Uint8Array(MAX_ENCRYPTED_FILE_CHUNK_BYTES);
    let length = 0;
    const reader = response.body.getReader();
    for (let part = await reader.read(); !part.done; part = await reader.read()) {
      heard();
      if (length + part.value.length > MAX_ENCRYPTED_FILE_CHUNK_BYTES) throw new BlobError(413);
      bytes.set(part.value, length);
      length += part.value.length;
    }
    const whole = bytes.subarray(0, length);
    if (isRefusal(whole)) throw new BlobError(404);
    return whole;
  } finally {
    clearTimeout(timer);
    // If the download has failed half-way, cancel the request.
    silence.abort();
  }
}

/** Checks that the gateway has a file without loading it. */
async function lookOnce(url: string): Promise<boolean> {
  const options = { method: 'HEAD', cache: 'no-store', credentials: 'omit' } as const;
  const { ok, status, headers } = await fetchWithTimeout(url, options, ABORT_DOWNLOAD_WITHOUT_NEW_DATA_AFTER_MS);
  // Some servers answer every request with a web page. They do not have the file.
  if (!ok || /json|html/.test(headers.get('Content-Type') ?? '')) throw new BlobError(ok ? 404 : status);
  return true;
}

async function askFor<T>(ask: (url: string) => Promise<T>, origin: string, cid: string): Promise<T> {
  const url = `${origin}/blobs/${encodeURIComponent(cid)}`;
  for (const delayMs of DOWNLOAD_RETRY_DELAYS_MS) {
    try {
      return await ask(url);
    } catch (error) {
      if (!isTemporaryError(error)) throw error;
      await new Promise((done) => setTimeout(done, delayMs));
    }
  }
  return ask(url);
}

/**
 * Asks the gateway that this app uses for a file. If that gateway cannot be reached, asks its sibling gateways, which have the same files.
 * If this fails, too, asks the gateway of the phone app (`prodGatewayOrigin`), because the sender may use that one. But if the user has
 * chosen a gateway in the settings, only that one is asked.
 */
async function askGateways<T>(ask: (url: string) => Promise<T>, httpBase: string, cid: string): Promise<T> {
  const origin = resolveBlobHttpBase(httpBase);
  try {
    return await askFor(ask, origin, cid);
  } catch (error) {
    const siblings = isTemporaryError(error) ? [resolvePublicOrigin(), ...getSiblingGateways()] : [];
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
 * Whether a gateway still has a file. Asking makes the gateway keep it longer, as fetching does. Throws if this cannot be found out now.
 */
export const isBlobThere = (httpBase: string, cid: string): Promise<boolean> =>
  askGateways(lookOnce, httpBase, cid).catch((error) => {
    if (isTemporaryError(error)) throw error;
    return false;
  });
