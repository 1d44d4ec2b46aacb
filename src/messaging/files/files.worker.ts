/** A worker for one job on a large file. The page ends the worker after its answer. */
import { P2pFileStore } from './fileStore';
import type { FileAnswer, FileJob } from './fileWorker';
import { hashFile, joinFile } from './wholeFile';

const scope = self as unknown as Pick<Worker, 'postMessage' | 'onmessage'>;
const answer = (message: FileAnswer) => scope.postMessage(message);
const tell = (share: number) => answer({ share });

scope.onmessage = async ({ data }: MessageEvent<FileJob>) => {
  try {
    const result = 'file' in data ? hashFile(data.file, tell) : joinFile(data.manifest, P2pFileStore, tell);
    answer({ result: await result });
  } catch (error) {
    answer({ error: error instanceof Error ? error.message : String(error) });
  }
};
