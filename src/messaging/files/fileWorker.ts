import type { FileManifest } from '../../protocol/fileOffer';
import workerScript from './files.worker?worker&url';
import type { ReportProgress } from './wholeFile';

export type FileJob = { file: Blob } | { manifest: FileManifest };
export type FileAnswer = { share: number } | { result: string | Blob } | { error: string };

/** Runs a job on a large file in a worker of its own, which ends with the job or when `signal` is aborted. */
function run<T extends string | Blob>(job: FileJob, tell?: ReportProgress, signal?: AbortSignal): Promise<T> {
  return new Promise((resolve, reject) => {
    const worker = new Worker(workerScript, { type: 'module' });
    const end = (settle: () => void) => {
      worker.terminate();
      settle();
    };
    signal?.addEventListener('abort', () => end(() => reject(signal.reason)));
    worker.onerror = () => end(() => reject(new Error('The file worker failed')));
    worker.onmessage = ({ data }: MessageEvent<FileAnswer>) => {
      if ('share' in data) tell?.(data.share);
      else if ('error' in data) end(() => reject(new Error(data.error)));
      else end(() => resolve(data.result as T));
    };
    worker.postMessage(job);
  });
}

/** Hashes and joins large files in a worker, because this work would block the page. */
export const fileWorker = {
  hash: (file: Blob, tell?: ReportProgress, signal?: AbortSignal) => run<string>({ file }, tell, signal),
  join: (manifest: FileManifest, tell?: ReportProgress, signal?: AbortSignal) => run<Blob>({ manifest }, tell, signal),
};

export type FileWorker = typeof fileWorker;
