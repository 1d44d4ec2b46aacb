/**
 * Files on their way to the gateway, chunk by chunk. What is there already is noted after each chunk, so that neither a tunnel nor
 * a reload begins anew. The message that speaks of the file then leaves as every other does. What was given up keeps its bytes
 * until it is sent again, unsent or deleted.
 */
import type { KvRecordKey } from '../../device/kv';
import { readBlob, storeBlob } from '../../device/storedBlob';
import type { Store } from '../../foundation/app';
import { toBase64 } from '../../foundation/bytes';
import { sameDid } from '../../foundation/did';
import { errorMessageFor } from '../../foundation/errorMessageFor';
import type { Did, MediaDescriptor, MessageId } from '../../foundation/records';
import { NO_ROOM } from '../../gateway/wire';
import { type PendingMediaDescriptor, serializeMediaDescriptor, serializePendingMedia } from '../../protocol/media';
import { messageContent } from '../../protocol/messageContent';
import { decodeEnvelope, encodeRichMessage } from '../../protocol/messageEnvelope';
import { setOutgoingStatus, updateMessages } from '../conversations';
import { createPersistentQueue, type QueueDeps, type QueueJob } from '../sending/persistentQueue';
import { withWaiting } from '../sending/waitingRows';
import { isConnected, type Session } from '../session';
import { emptyWaitingQuotes, type IsGone } from '../stored/lastingQuotes';
import type { StateSaver } from '../stored/stateSaver';
import type { MediaCache } from './mediaCache';
import type { PreparedFile } from './prepareFile';
import { describeMedia, newSealing, type Sealing, sealChunk } from './sealedChunks';

export const MEDIA_OUTBOX_KEY = 'halvex_media_outbox_v1';
const MOST_ATTEMPTS = 5;
const RETRY_MS = 3_000;

export type UploadJob = QueueJob &
  Sealing &
  Pick<MediaDescriptor, 'mime' | 'name' | 'size' | 'w' | 'h'> & {
    /** As its row has it while it waits. */
    text: string;
    /** Names the chunks that the gateway has. */
    cids: string[];
    isGivenUp?: true;
    /** As the camera made it: it must not leave like that. */
    isRaw?: boolean;
  };

type Deps = QueueDeps & {
  store: Store;
  prepare(file: File): Promise<PreparedFile>;
  services: {
    session: { gateway: Pick<Session['gateway'], 'isReady' | 'putBlob'> } | null;
    stateSaver: Pick<StateSaver, 'save'>;
    mediaCache: Pick<MediaCache, 'put'>;
    messageSender: { complete(did: Did, id: MessageId, body: string): Promise<unknown> };
    peerSignals: { maybeExchangeProfile(did: Did, force?: boolean): void };
    shownMedia: { hasArrived(pending: PendingMediaDescriptor, media: MediaDescriptor): void };
  };
};

/** The content has a record of its own: in the one with the jobs, each noted chunk would write all files anew. */
const contentKey = (id: MessageId): KvRecordKey => `${MEDIA_OUTBOX_KEY}:${id}`;

/** Asking again would bring the same answer. */
export const isRefused = (error: unknown) => Object.values<unknown>(NO_ROOM).includes((error as Error | null)?.message);

const percentOf = ({ cids, ivs }: UploadJob) => Math.round((100 * cids.length) / ivs.length);

/** How far those came that were begun. */
export const percentsOf = (jobs: readonly UploadJob[]): Record<MessageId, number> =>
  Object.fromEntries(jobs.filter((job) => job.cids.length).map((job) => [job.id, percentOf(job)]));

export function createMediaOutbox({ store, services, prepare, ...queueDeps }: Deps) {
  const { kv } = queueDeps;
  const queue = createPersistentQueue<UploadJob>(MEDIA_OUTBOX_KEY, queueDeps);
  let timer: ReturnType<typeof setTimeout> | undefined;

  const isReady = () => isConnected(store.get(), services.session);

  /** Nothing when it was taken back, in whichever tab. */
  const note = (id: MessageId, change: (job: UploadJob) => void): Promise<UploadJob | undefined> =>
    queue.update((jobs) => {
      const job = jobs[id];
      if (job) change(job);
      return job;
    });

  /** The disk has no room for these, and there may be no other copy: while this page lasts they can be sent again. */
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

  /** What it became is stored in the place of what was chosen, unless another tab was quicker. */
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

  /** Nothing when it was taken back; as far as it came when it was given up. */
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
        // The user may have given it up and begun anew meanwhile.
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
    // Another tab may have written its row a moment ago.
    await services.stateSaver.save();
    const content = await contentOf(job.id);
    // Also when it was taken back a moment ago: then its row must not return.
    if (!content) throw new Error('The content is gone');
    if (me) store.set('conversations', (all) => withWaiting(all, [job], me));
    const uploaded = await uploadChunks(job, content);
    if (!uploaded || uploaded.isGivenUp) return;
    const media = await describeMedia(uploaded, uploaded, uploaded.cids);
    await services.mediaCache.put(media, content);
    const { pendingMedia } = messageContent(job);
    if (pendingMedia) services.shownMedia.hasArrived(pendingMedia, media);
    await services.messageSender.complete(job.conversationId, job.id, serializeMediaDescriptor(media));
    // Whoever gets a photo sees from whom.
    services.peerSignals.maybeExchangeProfile(job.conversationId, true);
  }

  /** A lost connection costs no attempt: the next one goes on. */
  async function settleFailed({ id, conversationId }: UploadJob, error: unknown) {
    if (!isReady()) return;
    console.warn('[MediaOutbox] attempt failed', error);
    const job = await note(id, (job) => {
      job.attempts = isRefused(error) ? MOST_ATTEMPTS : job.attempts + 1;
      if (job.attempts >= MOST_ATTEMPTS) job.isGivenUp = true;
    });
    if (job?.isGivenUp) {
      showPercent(id);
      return showState(conversationId, id, 'failed', errorMessageFor(error, 'media.uploadFailed'));
    }
    clearTimeout(timer);
    timer = setTimeout(flush, RETRY_MS);
  }

  async function pass() {
    for await (const job of queue.oneByOne()) {
      if (!isReady()) return;
      if (job.isGivenUp) continue;
      await send(job).then(
        () => showPercent(job.id),
        (error) => settleFailed(job, error),
      );
    }
  }

  const flush = queue.createFlush(pass);

  return {
    flush,
    contentOf,
    /** As it will leave: photos are made smaller first. */
    async preparedOf(id: MessageId): Promise<Blob | null> {
      const job = (await queue.getAll()).find((one) => one.id === id);
      if (job?.isRaw) await prepared(job).catch(() => 'tried again in its turn');
      return contentOf(id);
    },
    getAll: queue.getAll,

    /**
     * Answers null once the file is kept, so that nothing is lost from there on, or else why it is not. What is given up from the start
     * waits for the user's word.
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
        // Not only once those before it have left.
        if (file.isRaw) prepared(stored).catch(() => 'tried again in its turn');
        void flush();
        return null;
      } catch (error) {
        const { name, mime } = file;
        // Made smaller, it may still find room.
        const smaller = file.isRaw && (await prepare(new File([content], name, { type: mime })).catch(() => null));
        if (smaller) return this.add({ id, text }, did, smaller);
        // The disk is full, or the file was moved away meanwhile.
        console.warn('[MediaOutbox] not stored', error);
        const problem = errorMessageFor(error, 'sendErr.attachFail');
        const addAgain = () => this.add({ id, text }, did, { content, ...file, isGivenUp: undefined });
        unstored.set(id, { did, content, addAgain });
        showState(did, id, 'failed', problem);
        return problem;
      }
    },

    /** The user wants it sent after all. False when it is no longer here. Chunks are sent anew: why it failed is not known. */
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

    /** The user no longer wants it sent. Its row stays, and so does the file, until it is sent again, unsent or deleted. */
    async giveUp(did: Did, id: MessageId): Promise<void> {
      await note(id, (job) => {
        job.isGivenUp = true;
      });
      showState(did, id, 'failed');
    },

    /** True when it was still here. The chunk on its way is the last one. */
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
