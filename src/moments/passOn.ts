/**
 * Friends say and take back under the user's posts, and write that to the user alone: they do not all know one another. From here
 * it goes on to everybody who may see the post.
 */
import type { App } from '../foundation/app';
import { sameDid } from '../foundation/did';
import type { Did } from '../foundation/records';
import { isHidden } from '../messaging/receiving/discretion';
import { deletedName, likeRef } from '../messaging/stored/deletedMoments';
import { encodeMomentsControl, type MomentsEvent, type NewMomentsEvent } from '../protocol/controls/momentsEvent';
import { MAX_INTERACTIONS, type MomentPost } from '../protocol/moments';
import { audienceOf, maySee } from './audience';
import { findPost, isComment, isPost } from './feedChanges';
import { isShareable } from './momentPhotos';
import type { MomentsOutbox } from './momentsOutbox';

/** What is said in the meantime goes together: one letter of a friend makes one to each of the others. */
const EVERY_MS = 5_000;
const FIRST_MS = 500;

/** So long the next letter of a friend waits for each that theirs has cost. */
const LETTER_MS = 5;

type Deps = App & {
  outbox: Pick<MomentsOutbox, 'tell'>;
  friends(): readonly Did[];
  now(): number;
};

const hasLike = ({ likes }: MomentPost, did: Did) => likes.some((one) => sameDid(one.did, did));

export function createPassOn({ store, services, outbox, friends, now }: Deps) {
  /** Posts with the words of which the others have heard. */
  let before: readonly MomentPost[] = [];
  let timer: ReturnType<typeof setTimeout> | undefined;
  let lastAt = Number.NEGATIVE_INFINITY;

  const me = () => store.get().myIdentity?.did ?? '';

  async function tellNews(): Promise<void> {
    timer = undefined;
    lastAt = performance.now();
    const former = before;
    before = [];
    for (const old of former) {
      const post = findPost(store.get().moments.posts, old);
      if (!post || !isShareable(post)) continue;
      const likes = post.likes.filter(({ did }) => !hasLike(old, did)).slice(-MAX_INTERACTIONS);
      const comments = post.comments.filter((one) => !old.comments.some(isComment(one))).slice(-MAX_INTERACTIONS);
      if (!likes.length && !comments.length) continue;
      const said: NewMomentsEvent = { action: 'sync_resp', posts: [{ ...post, likes, comments }], at: now() };
      const words = [...likes.map(({ did, createdAt }) => likeRef(did, createdAt)), ...comments].map((word) =>
        deletedName(me(), post, word),
      );
      await outbox.tell({
        text: encodeMomentsControl(said),
        to: audienceOf(post, friends()),
        post,
        words,
        isWhole: true,
      });
    }
  }

  /** How the others hear that this is gone, if it stands there. */
  function goneBy(event: MomentsEvent, by: Did, post: MomentPost) {
    const like = post.likes.find(({ did }) => sameDid(did, by));
    if (like && event.action === 'like' && !event.liked) {
      const named = { postId: post.id, likeAuthorDid: by, likedAt: like.createdAt };
      return { told: { action: 'del_like', ...named, at: event.at } as const, word: likeRef(by, like.createdAt) };
    }
    if (event.action !== 'del_comment') return null;
    const word = { id: event.commentId, authorDid: by };
    if (!post.comments.some(isComment(word))) return null;
    const { commentId, at } = event;
    const named = { commentId, commentAuthorDid: by, postAuthorDid: me() };
    return { told: { action: 'del_comment', postId: post.id, ...named, at } as const, word };
  }

  return {
    /** Stored when this resolves: only then may the word go here, which comes again if the page ends before. */
    async takenBack(event: MomentsEvent, by: Did): Promise<void> {
      if (!('postId' in event)) return;
      const post = findPost(store.get().moments.posts, { id: event.postId, authorDid: me() });
      const gone = post && maySee(post, by) && goneBy(event, by, post);
      if (!gone) return;
      const told: NewMomentsEvent = gone.told;
      const words = [deletedName(me(), post, gone.word)];
      const to = audienceOf(post, friends());
      await outbox.tell({ text: encodeMomentsControl(told), to, post, words, isLast: true });
      services.mailLanes.charge(by, to.length * LETTER_MS);
    },

    /** `posts` as they were before that. */
    said(event: MomentsEvent, posts: readonly MomentPost[]): void {
      if (event.action !== 'comment' && !(event.action === 'like' && event.liked)) return;
      const post = findPost(posts, { id: event.postId, authorDid: me() });
      // Whoever hides is seen by nobody who has not written: the others hear when they ask.
      if (!post || isHidden()) return;
      const old = findPost(before, post) ?? post;
      const likes = post.likes.filter(({ did }) => hasLike(old, did));
      const comments = post.comments.filter((one) => old.comments.some(isComment(one)));
      before = [...before.filter((one) => !isPost(post)(one)), { ...post, likes, comments }];
      const wait = Math.max(FIRST_MS, lastAt + EVERY_MS - performance.now());
      timer ??= setTimeout(
        () => void tellNews().catch((error) => console.warn('[Moments] not passed on', error)),
        wait,
      );
    },

    stop(): void {
      clearTimeout(timer);
      timer = undefined;
      before = [];
    },
  };
}
