/** Uploads encrypted pieces of files one after another, and retries after timeouts and rate limits. */
import { fromBase64, sha256HexAsync } from '../foundation/bytes';
import { ErrorForUser } from '../foundation/ErrorForUser';
import type { GatewayPorts, Undo } from './gatewayPorts';

const RETRY_UNANSWERED_UPLOAD_AFTER_MS = 25_000;
const MAX_UPLOAD_RETRIES_AFTER_TIMEOUT = 2;
const MAX_UPLOAD_RETRIES_AFTER_RATE_LIMIT = 3;
const UPLOAD_PAUSE_AFTER_RATE_LIMIT_MS = 1_200;

type BlobJob = {
  dataB64: string;
  resolve(cid: string): void;
  reject(error: Error): void;
  /** How many times this upload was retried, for any reason. */
  retries: number;
  /**
   * Hash of the uploaded content in hex. The gateway's answer contains the same hash, so it can be matched to this upload. Undefined before
   * the first attempt, empty if it cannot be computed.
   */
  sha256?: string;
};

async function hashOf(dataB64: string): Promise<string> {
  const bytes = fromBase64(dataB64);
  return bytes ? sha256HexAsync(bytes).catch(() => '') : '';
}

export type GatewayBlobPipeline = ReturnType<typeof createGatewayBlobPipeline>;

type Deps = Pick<GatewayPorts, 'setTimer'> & {
  send(dataB64: string): void;
  isReady(): boolean;
  /** Whether the socket still has unsent data. */
  isSending(): boolean;
};

export function createGatewayBlobPipeline({ send, isReady, isSending, setTimer }: Deps) {
  let blobQueue: BlobJob[] = [];
  let inFlight: BlobJob | null = null;
  let stopTimer: Undo | undefined;
  /** True during the pause after the gateway has refused an upload because of its rate limit. */
  let isResting = false;

  const timedOut = () => new ErrorForUser('gatewayErr.uploadTimeout');

  function pump() {
    if (inFlight || isResting || !isReady()) return;
    const job = blobQueue.shift();
    if (!job) return;
    inFlight = job;
    void start(job);
  }

  async function start(job: BlobJob) {
    job.sha256 ??= await hashOf(job.dataB64);
    if (inFlight !== job) return;
    send(job.dataB64);
    waitForAnswer(job);
  }

  function waitForAnswer(job: BlobJob) {
    stopTimer = setTimer(() => {
      // The upload is still being sent over a slow connection. A retry would only make it slower.
      if (isSending()) return waitForAnswer(job);
      inFlight = null;
      if (job.retries < MAX_UPLOAD_RETRIES_AFTER_TIMEOUT) {
        job.retries++;
        console.warn(`[GatewayBlobPipeline] blob upload timed out, retrying attempt ${job.retries + 1}...`);
        blobQueue.unshift(job);
      } else job.reject(timedOut());
      pump();
    }, RETRY_UNANSWERED_UPLOAD_AFTER_MS);
  }

  /**
   * Returns the running upload if the gateway's answer belongs to it. An answer with another hash belongs to an earlier upload that timed
   * out, so the answer is ignored.
   */
  function takeAnswered(sha256: string | undefined): BlobJob | null {
    const job = inFlight;
    if (job?.sha256 === undefined) return null;
    if (sha256 && job.sha256 && sha256 !== job.sha256) return null;
    stopTimer?.();
    inFlight = null;
    return job;
  }

  return {
    enqueue: (dataB64: string): Promise<string> =>
      new Promise((resolve, reject) => {
        blobQueue.push({ dataB64, resolve, reject, retries: 0 });
        pump();
      }),

    pump,

    onBlobStored(cid: string, sha256?: string) {
      takeAnswered(sha256)?.resolve(cid);
      pump();
    },

    onBlobRejected(reason: string, sha256?: string) {
      takeAnswered(sha256)?.reject(new Error(reason || 'blob_rejected'));
      pump();
    },

    onRateLimited(sha256?: string) {
      const job = takeAnswered(sha256);
      if (!job) return;
      if (job.retries >= MAX_UPLOAD_RETRIES_AFTER_RATE_LIMIT) {
        job.reject(timedOut());
        return pump();
      }
      job.retries++;
      console.warn(`[GatewayBlobPipeline] blob upload rate-limited, retrying in 1.2s (attempt ${job.retries})...`);
      blobQueue.unshift(job);
      isResting = true;
      setTimer(() => {
        isResting = false;
        pump();
      }, UPLOAD_PAUSE_AFTER_RATE_LIMIT_MS);
    },

    /** The gateway is still receiving the upload, so the timeout starts again. */
    onReceiving() {
      if (!inFlight) return;
      stopTimer?.();
      waitForAnswer(inFlight);
    },

    /** Reports all uploads as failed, the running one first. */
    onConnectionClosed() {
      stopTimer?.();
      const jobs = [...(inFlight ? [inFlight] : []), ...blobQueue];
      inFlight = null;
      blobQueue = [];
      for (const job of jobs) job.reject(timedOut());
    },
  };
}
