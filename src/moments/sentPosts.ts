/**
 * Whom this device has sent which of the user's posts: all of them hear when one is deleted, whether or not they are friends by then.
 * The list never leaves the device.
 */
import type { Kv, KvChanges, KvRecordKey } from '../device/kv';
import { normalizeDid } from '../foundation/did';
import { readDid, readList } from '../foundation/readers';
import type { Did } from '../foundation/records';
import type { PostRef } from './feedChanges';

const KEY = 'halvex_moments_sent_v1';
/** The user's album holds fewer. */
const MOST_POSTS = 400;

const keyOf = ({ id }: Pick<PostRef, 'id'>): KvRecordKey => `${KEY}:${id}`;
const readDids = (stored: unknown): readonly Did[] => readList(stored, Number.POSITIVE_INFINITY, readDid) ?? [];

export function createSentPosts(kv: Kv) {
  return {
    /** Before they leave. Never fails: without room for it, friends hear all the same. */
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

    /** The ids of these posts, which say when each was made. */
    async ids(): Promise<string[]> {
      const keys = [...(await kv.getKeys(`${KEY}:`))].sort();
      if (keys.length > MOST_POSTS) await kv.delete(keys.splice(0, keys.length - MOST_POSTS));
      return keys.map((key) => key.slice(KEY.length + 1));
    },

    readersOf: async (post: Pick<PostRef, 'id'>): Promise<readonly Did[]> => readDids(await kv.get(keyOf(post))),

    /** What changes when all of them have been told that it is gone. */
    forgetting: (post: Pick<PostRef, 'id'>): KvChanges => [[keyOf(post), null]],
  };
}

export type SentPosts = ReturnType<typeof createSentPosts>;
