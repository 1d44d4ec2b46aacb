/**
 * Remembers who got which post from this device, so that all of them are told when it is deleted, even if they are not friends any more.
 * The list is never sent.
 */
import type { Kv, KvChanges, KvRecordKey } from '../device/kv';
import { normalizeDid } from '../foundation/did';
import { readDid, readList } from '../foundation/readers';
import type { Did } from '../foundation/records';
import type { PostRef } from './feedChanges';

const RECIPIENTS_OF_SENT_POSTS_STORAGE_KEY = 'halvex_moments_sent_v1';
/** For this many posts, the app stores who got them. That is more than the number of the user's own posts that it keeps. */
const MAX_POSTS_WITH_STORED_RECIPIENTS = 400;

const keyOf = ({ id }: Pick<PostRef, 'id'>): KvRecordKey => `${RECIPIENTS_OF_SENT_POSTS_STORAGE_KEY}:${id}`;
const readDids = (stored: unknown): readonly Did[] => readList(stored, Number.POSITIVE_INFINITY, readDid) ?? [];

export function createSentPosts(kv: Kv) {
  return {
    /**
     * Notes the recipients of posts before these are sent. Never rejects. If the disk is too full for the note, only friends are told when
     * the post is deleted.
     */
    async note(posts: readonly Pick<PostRef, 'id'>[], to: readonly Did[]): Promise<void> {
      const dids = to.map(normalizeDid);
      await kv
        .updateMany(posts.map(keyOf), (stored) =>
          posts.flatMap((post) => {
            const known = readDids(stored.get(keyOf(post)));
            const all = [...new Set([...known, ...dids])];
            return all.length > known.length ? [[keyOf(post), all] as const] : [];
          }),
        )
        .catch((error) => console.warn('[Moments] not noted who gets a post', error));
    },

    /** The ids of the posts whose recipients are stored, the oldest first. If there are too many, the oldest ones are deleted. */
    async ids(): Promise<string[]> {
      const keys = [...(await kv.getKeys(`${RECIPIENTS_OF_SENT_POSTS_STORAGE_KEY}:`))].sort();
      if (keys.length > MAX_POSTS_WITH_STORED_RECIPIENTS)
        await kv.delete(keys.splice(0, keys.length - MAX_POSTS_WITH_STORED_RECIPIENTS));
      return keys.map((key) => key.slice(RECIPIENTS_OF_SENT_POSTS_STORAGE_KEY.length + 1));
    },

    readersOf: async (post: Pick<PostRef, 'id'>): Promise<readonly Did[]> => readDids(await kv.get(keyOf(post))),

    /**
     * Returns the storage changes that delete the stored recipients of a post. Used after all of them were told that the post was deleted.
     */
    forgetting: (post: Pick<PostRef, 'id'>): KvChanges => [[keyOf(post), null]],
  };
}

export type SentPosts = ReturnType<typeof createSentPosts>;
