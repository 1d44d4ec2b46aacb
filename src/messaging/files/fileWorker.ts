import type { FileManifest } from '../../protocol/fileOffer';
import workerScript from './files.worker?worker&url';
import type { Tell } from './wholeFile';

export type FileJob = { file: Blob } | { manifest: FileManifest };
export type FileAnswer = { share: number } | { result: string | Blob } | { error: string };

/** Each job has a thread of its own, which ends with it, or when `signal` says so. */
function run<T extends string | Blob>(job: FileJob, tell?: Tell, signal?: AbortSignal): Promise<T> {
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

/** What takes long with a large file, and keeps no screen waiting. */
export const fileWorker = {
  hash: (file: Blob, tell?: Tell, signal?: AbortSignal) => run<string>({ file }, tell, signal),
  join: (manifest: FileManifest, tell?: Tell, signal?: AbortSignal) => run<Blob>({ manifest }, tell, signal),
};

export type FileWorker = typeof fileWorker;
