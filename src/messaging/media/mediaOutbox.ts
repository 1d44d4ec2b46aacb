/**
 * Uploads files to the gateway in encrypted chunks. Each uploaded chunk is noted, so an upload continues after a lost connection or a
 * reload. After the upload, the message with the file is sent like any other. The file of a failed upload is kept until the user sends it
 * again, unsends or deletes it.
 */
import type { KvRecordKey } from '../../device/kv';
import { readBlob, storeBlob } from '../../device/storedBlob';
import type { Store } from '../../foundation/app';
import { toBase64 } from '../../foundation/bytes';
import { sameDid } from '../../foundation/did';
import { errorMessageFor } from '../../foundation/errorMessageFor';
import type { Did, MediaDescriptor, MessageId } from '../../foundation/records';
import { UPLOAD_REFUSAL_TEXTS_IF_STORAGE_IS_FULL } from '../../gateway/wire';
import { type PendingMediaDescriptor, serializeMediaDescriptor, serializePendingMedia } from '../../protocol/media';
import { messageContent } from '../../protocol/messageContent';
import { decodeEnvelope, encodeRichMessage } from '../../protocol/messageEnvelope';
import { setOutgoingStatus, updateMessages } from '../conversations';
import { createPersistentQueue, type QueueDeps, type QueueJob } from '../sending/persistentQueue';
import { withWaitingMessages } from '../sending/waitingMessages';
import { isConnected, type Session } from '../session';
import type { StateSaver } from '../stored/stateSaver';
import { emptyWaitingQuotes, type IsGone } from '../stored/withoutRemovedQuotes';
import type { MediaCache } from './mediaCache';
import type { PreparedFile } from './prepareFile';
import { describeMedia, newSealing, type Sealing, sealChunk } from './sealedChunks';

export const MEDIA_OUTBOX_KEY = 'halvex_media_outbox_v1';
const MAX_FAILED_UPLOAD_ATTEMPTS_WHILE_CONNECTED = 5;
const UPLOAD_RETRY_DELAY_MS = 3_000;

export type UploadJob = QueueJob &
  Sealing &
  Pick<MediaDescriptor, 'mime' | 'name' | 'size' | 'w' | 'h'> & {
    /** The text of the message that shows the file while the file waits for its upload. */
    text: string;
    /** The addresses of the chunks that are already uploaded. */
    cids: string[];
    isGivenUp?: true;
    /** A photo as it was chosen. It must be made smaller before it is sent, which also removes its metadata. */
    isRaw?: boolean;
  };

type Deps = QueueDeps & {
  store: Store;
  prepare(file: File): Promise<PreparedFile>;
  services: {
    session: { gateway: Pick<Session['gateway'], 'isReady' | 'putBlob'> } | null;
    stateSaver: Pick<StateSaver, 'save' | 'reread'>;
    mediaCache: Pick<MediaCache, 'put'>;
    messageSender: { complete(did: Did, id: MessageId, body: string): Promise<unknown> };
    peerSignals: { maybeExchangeProfile(did: Did, force?: boolean): void };
    shownMedia: { hasArrived(pending: PendingMediaDescriptor, media: MediaDescriptor): void };
  };
};

/** The content of a file is stored apart from its outbox entry, because the entry is written again after each uploaded chunk. */
const contentKey = (id: MessageId): KvRecordKey => `${MEDIA_OUTBOX_KEY}:${id}`;

/** True if the gateway refuses a file for good, so that a retry is useless. */
export const isRefused = (error: unknown) =>
  Object.values<unknown>(UPLOAD_REFUSAL_TEXTS_IF_STORAGE_IS_FULL).includes((error as Error | null)?.message);

const percentOf = ({ cids, ivs }: UploadJob) => Math.round((100 * cids.length) / ivs.length);

/** For each upload that has begun: how much of it is done, in percent. */
export const percentsOf = (jobs: readonly UploadJob[]): Record<MessageId, number> =>
  Object.fromEntries(jobs.filter((job) => job.cids.length).map((job) => [job.id, percentOf(job)]));

export function createMediaOutbox({ store, services, prepare, ...queueDeps }: Deps) {
  const { kv } = queueDeps;
  const queue = createPersistentQueue<UploadJob>(MEDIA_OUTBOX_KEY, queueDeps);
  let timer: ReturnType<typeof setTimeout> | undefined;

  const isReady = () => isConnected(store.get(), services.session);

  /** Changes a stored upload. Returns undefined if it was removed, also by another tab. */
  const note = (id: MessageId, change: (job: UploadJob) => void): Promise<UploadJob | undefined> =>
    queue.update((jobs) => {
      const job = jobs[id];
      if (job) change(job);
      return job;
    });

  /**
   * Files that could not be stored because the disk is full. They are kept in memory, so that the user can send them again while this page
   * is open.
   */
  const unstored = new Map<MessageId, { did: Did; content: Blob; addAgain(): Promise<unknown> }>();

  async function contentOf(id: MessageId): Promise<Blob | null> {
    return readBlob(await kv.get(contentKey(id))) ?? unstored.get(id)?.content ?? null;
  }

  function showPercent(id: MessageId, percent?: number) {
    store.set('uploadPercent', ({ [id]: _, ...others }) =>
      percent === undefined ? others : { ...others, [id]: percent },
    );
  }

  function showState(did: Did, id: MessageId, state: PendingMediaDescriptor['state'], error?: string) {
    store.set('conversations', (all) =>
      updateMessages(all, did, (messages) =>
        messages.map((message) => {
          const { pendingMedia } = message.id === id ? messageContent(message) : {};
          if (!pendingMedia) return message;
          const body = serializePendingMedia({ ...pendingMedia, state, error });
          return { ...message, text: encodeRichMessage({ ...decodeEnvelope(message.text), body }) };
        }),
      ),
    );
    store.set('conversations', (all) => setOutgoingStatus(all, did, id, state === 'failed' ? 'failed' : 'sending'));
  }

  const preparing = new Map<MessageId, Promise<UploadJob | undefined>>();

  /** Makes a photo smaller and stores the result in place of the original, unless another tab has done so. */
  async function prepareOnce({ id, conversationId, name = '', mime }: UploadJob): Promise<UploadJob | undefined> {
    const chosen = await contentOf(id);
    if (!chosen) return undefined;
    const made = await prepare(new File([chosen], name, { type: mime })).catch(async (error) => {
      await note(id, (job) => {
        job.isGivenUp = true;
      });
      showState(conversationId, id, 'failed', errorMessageFor(error, 'sendErr.attachFail'));
    });
    if (!made) return undefined;
    const { content, ...file } = made;
    const { size } = content;
    const job = await storeBlob(content, (stored) => {
      const beside: [KvRecordKey, unknown][] = [];
      return queue.update((jobs) => {
        beside.length = 0;
        const job = jobs[id];
        const { pendingMedia } = job?.isRaw ? messageContent(job) : {};
        if (!job || !pendingMedia) return job;
        const body = serializePendingMedia({ ...pendingMedia, ...file, size });
        const text = encodeRichMessage({ ...decodeEnvelope(job.text), body });
        Object.assign(job, { ...file, size, text, ...newSealing(size), isRaw: false });
        beside.push([contentKey(id), stored]);
        return job;
      }, beside);
    });
    if (job) showText(job);
    return job;
  }

  function prepared(job: UploadJob): Promise<UploadJob | undefined> {
    const running = preparing.get(job.id) ?? prepareOnce(job).finally(() => preparing.delete(job.id));
    preparing.set(job.id, running);
    return running;
  }

  function showText({ conversationId, id, text }: UploadJob) {
    store.set('conversations', (all) =>
      updateMessages(all, conversationId, (messages) =>
        messages.map((message) =>
          message.id === id && messageContent(message).pendingMedia ? { ...message, text } : message,
        ),
      ),
    );
  }

  /** Uploads the remaining chunks. Stops early if the upload was cancelled; returns undefined if its message was deleted. */
  async function uploadChunks(job: UploadJob, content: Blob): Promise<UploadJob | undefined> {
    let current: UploadJob | undefined = job;
    while (current && !current.isGivenUp && current.cids.length < current.ivs.length) {
      showPercent(job.id, percentOf(current));
      const { session } = services;
      if (!session) throw new Error('Not connected');
      const place = current.cids.length;
      const chunk = await sealChunk(content, current, place);
      const cid = await session.gateway.putBlob(toBase64(chunk));
      current = await note(job.id, (job) => {
        // If the user has cancelled and restarted the upload meanwhile, it begins with the first chunk again, so do not count this chunk.
        if (job.cids.length !== place) return;
        job.cids.push(cid);
        job.attempts = 0;
      });
    }
    return current;
  }

  async function send(chosen: UploadJob): Promise<void> {
    const { myIdentity: me } = store.get();
    const job = chosen.isRaw ? await prepared(chosen) : chosen;
    if (!job) return;
    // Save before uploading, because this also loads the changes of other tabs. One of them may have just changed or deleted this message.
    await services.stateSaver.save();
    const content = await contentOf(job.id);
    // If the content of the file is missing, the user may have just deleted the message with the file. Then stop here, because the next
    // step would show that message again.
    if (!content) throw new Error('The content is gone');
    if (me) store.set('conversations', (all) => withWaitingMessages(all, [job], me));
    const uploaded = await uploadChunks(job, content);
    if (!uploaded || uploaded.isGivenUp) return;
    const media = await describeMedia(uploaded, uploaded, uploaded.cids);
    await services.mediaCache.put(media, content);
    const { pendingMedia } = messageContent(job);
    if (pendingMedia) services.shownMedia.hasArrived(pendingMedia, media);
    // Another tab may have sent messages during the upload.
    await services.stateSaver.reread([job.conversationId]);
    await services.messageSender.complete(job.conversationId, job.id, serializeMediaDescriptor(media));
    // After each file, a friend also gets the user's name and photo again, even if these were sent a moment ago.
    services.peerSignals.maybeExchangeProfile(job.conversationId, true);
  }

  /** Counts a failed upload attempt and retries later. Attempts that ended with a lost connection are not counted. */
  async function handleFailedUpload({ id, conversationId }: UploadJob, error: unknown) {
    if (!isReady()) return;
    console.warn('[MediaOutbox] attempt failed', error);
    const job = await note(id, (job) => {
      job.attempts = isRefused(error) ? MAX_FAILED_UPLOAD_ATTEMPTS_WHILE_CONNECTED : job.attempts + 1;
      if (job.attempts >= MAX_FAILED_UPLOAD_ATTEMPTS_WHILE_CONNECTED) job.isGivenUp = true;
    });
    if (job?.isGivenUp) {
      showPercent(id);
      return showState(conversationId, id, 'failed', errorMessageFor(error, 'media.uploadFailed'));
    }
    clearTimeout(timer);
    timer = setTimeout(flush, UPLOAD_RETRY_DELAY_MS);
  }

  async function pass() {
    for await (const job of queue.oneByOne()) {
      if (!isReady()) return;
      if (job.isGivenUp) continue;
      await send(job).then(
        () => showPercent(job.id),
        (error) => handleFailedUpload(job, error),
      );
    }
  }

  const flush = queue.createFlush(pass);

  return {
    flush,
    contentOf,
    /** Returns the file of a waiting message as it will be sent: a photo is made smaller first. */
    async preparedOf(id: MessageId): Promise<Blob | null> {
      const job = (await queue.getAll()).find((one) => one.id === id);
      if (job?.isRaw) await prepared(job).catch(() => 'tried again in its turn');
      return contentOf(id);
    },
    getAll: queue.getAll,

    /**
     * Stores a file for upload. Returns null if it is stored, otherwise the reason why not. With `isGivenUp`, the file counts as failed,
     * and is uploaded only when the user sends it again.
     */
    async add(
      { id, text }: { id: MessageId; text: string },
      did: Did,
      { content, ...file }: PreparedFile & Pick<UploadJob, 'isRaw' | 'isGivenUp'>,
    ): Promise<string | null> {
      if (file.isGivenUp) store.set('conversations', (all) => setOutgoingStatus(all, did, id, 'failed'));
      const { size } = content;
      const job = { id, conversationId: did, text, ...file, size, ...newSealing(size), cids: [] };
      try {
        const stored = await storeBlob(content, (stored) => queue.enqueue(job, [[contentKey(id), stored]]));
        // Make the photo smaller now, and not only when the uploads before it are done.
        if (file.isRaw) prepared(stored).catch(() => 'tried again in its turn');
        void flush();
        return null;
      } catch (error) {
        const { name, mime } = file;
        // There is no room for the original photo, but the smaller version may fit on the disk.
        const smaller = file.isRaw && (await prepare(new File([content], name, { type: mime })).catch(() => null));
        if (smaller) return this.add({ id, text }, did, smaller);
        console.warn('[MediaOutbox] not stored', error);
        const problem = errorMessageFor(error, 'sendErr.attachFail');
        const addAgain = () => this.add({ id, text }, did, { content, ...file, isGivenUp: undefined });
        unstored.set(id, { did, content, addAgain });
        showState(did, id, 'failed', problem);
        return problem;
      }
    },

    /**
     * Uploads a failed or cancelled file again. Sends all chunks, because it is unknown why the upload failed. Returns false if the file is
     * not on this device any more.
     */
    async resend(did: Did, id: MessageId): Promise<boolean> {
      const file = unstored.get(id);
      if (file) {
        unstored.delete(id);
        showState(did, id, 'queued');
        await file.addAgain();
        return true;
      }
      const job = await note(id, (job) => {
        job.attempts = 0;
        job.cids = [];
        delete job.isGivenUp;
      });
      if (!job) return false;
      showState(did, id, 'queued');
      void flush();
      return true;
    },

    /** Cancels an upload. The message and the file stay until they are sent again, unsent or deleted. */
    async giveUp(did: Did, id: MessageId): Promise<void> {
      await note(id, (job) => {
        job.isGivenUp = true;
      });
      showState(did, id, 'failed');
    },

    /** Removes a file from the outbox. Returns true if it was still there. If a chunk is being uploaded, that chunk is still completed. */
    takeBack: async (id: MessageId): Promise<boolean> =>
      unstored.delete(id) || (await queue.dequeue(id, [[contentKey(id), null]])) !== undefined,

    emptyQuotes: (did: Did, isGone: IsGone): Promise<void> =>
      queue.update((jobs) => emptyWaitingQuotes(jobs, did, isGone)),

    dropConversation(did: Did): Promise<void> {
      for (const [id, file] of unstored) if (sameDid(file.did, did)) unstored.delete(id);
      const contents: [KvRecordKey, null][] = [];
      return queue.update((jobs) => {
        for (const { id, conversationId } of Object.values(jobs)) {
          if (!sameDid(conversationId, did)) continue;
          delete jobs[id];
          contents.push([contentKey(id), null]);
        }
      }, contents);
    },

    clear(): Promise<void> {
      unstored.clear();
      return kv.delete({ prefix: MEDIA_OUTBOX_KEY });
    },

    stop: (): void => clearTimeout(timer),
  };
}

export type MediaOutbox = ReturnType<typeof createMediaOutbox>;

declare module '../../foundation/app' {
  interface Services {
    mediaOutbox: MediaOutbox;
  }
}
