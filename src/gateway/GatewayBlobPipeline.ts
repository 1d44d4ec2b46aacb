/** Uploads blobs one at a time, in order, and tries again on time-outs and rate limits. */
import { fromBase64, sha256HexAsync } from '../foundation/bytes';
import { ErrorForUser } from '../foundation/ErrorForUser';
import type { GatewayPorts, Undo } from './gatewayPorts';

const ANSWER_LIMIT_MS = 25_000;
const MOST_TIMEOUT_RETRIES = 2;
const MOST_RATE_RETRIES = 3;
const RATE_WAIT_MS = 1_200;

type BlobJob = {
  dataB64: string;
  resolve(cid: string): void;
  reject(error: Error): void;
  /** One count for time-outs and rate limits. */
  retries: number;
  /** Hex, of the decoded bytes; set before the first copy goes out, and empty where it cannot be known. */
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
  /** Whether written frames are still leaving the device. */
  isSending(): boolean;
};

export function createGatewayBlobPipeline({ send, isReady, isSending, setTimer }: Deps) {
  let blobQueue: BlobJob[] = [];
  let inFlight: BlobJob | null = null;
  let stopTimer: Undo | undefined;
  /** The gateway asked for a pause. */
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
      // On a slow line a second copy behind the first would only make it slower.
      if (isSending()) return waitForAnswer(job);
      inFlight = null;
      if (job.retries < MOST_TIMEOUT_RETRIES) {
        job.retries++;
        console.warn(`[GatewayBlobPipeline] blob upload timed out, retrying attempt ${job.retries + 1}...`);
        blobQueue.unshift(job);
      } else job.reject(timedOut());
      pump();
    }, ANSWER_LIMIT_MS);
  }

  /** An answer that names other bytes belongs to an upload that was given up, and settles nothing. */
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
      if (job.retries >= MOST_RATE_RETRIES) {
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
      }, RATE_WAIT_MS);
    },

    /** The answer is awaited from here on anew. */
    onReceiving() {
      if (!inFlight) return;
      stopTimer?.();
      waitForAnswer(inFlight);
    },

    /** Fails every upload, the one in flight first. */
    onConnectionClosed() {
      stopTimer?.();
      const jobs = [...(inFlight ? [inFlight] : []), ...blobQueue];
      inFlight = null;
      blobQueue = [];
      for (const job of jobs) job.reject(timedOut());
    },
  };
}
