/**
 * Friends send their likes and comments under the user's posts only to the user, because they need not know each other. The user's device
 * passes them on to everybody who may see the post.
 */
import type { App } from '../foundation/app';
import { sameDid } from '../foundation/did';
import type { Did } from '../foundation/records';
import { isPresenceHidden } from '../messaging/receiving/presenceGuard';
import { deletedName, likeRef } from '../messaging/stored/deletedMoments';
import { encodeMomentsControl, type MomentsEvent, type NewMomentsEvent } from '../protocol/controls/momentsEvent';
import { MAX_LIKES_OR_COMMENTS_SENT_WITH_POST, type MomentPost } from '../protocol/moments';
import { audienceOf, maySee } from './audience';
import { findPost, isComment, isPost } from './feedChanges';
import { isShareable } from './momentPhotos';
import type { MomentsOutbox } from './momentsOutbox';

/** After likes and comments were passed on to the other friends, new ones are collected for this long and then passed on together. */
const MIN_INTERVAL_TO_PASS_COMMENTS_TO_OTHER_FRIENDS_MS = 5_000;
const MIN_DELAY_TO_PASS_COMMENT_TO_OTHER_FRIENDS_MS = 500;

/**
 * The estimated time that this device needs to pass on a friend's deletion to one other friend. If a friend deletes a lot, their next
 * deliveries have to wait for as long as this takes, so that one friend cannot keep the device busy.
 */
const ESTIMATED_TIME_TO_SEND_DELETION_PER_RECIPIENT_MS = 5;

type Deps = App & {
  outbox: Pick<MomentsOutbox, 'tell'>;
  friends(): readonly Did[];
  now(): number;
};

const hasLike = ({ likes }: MomentPost, did: Did) => likes.some((one) => sameDid(one.did, did));

export function createPassOn({ store, services, outbox, friends, now }: Deps) {
  /**
   * The user's posts with new likes or comments, as they were before these arrived. The new ones have yet to be sent to the other friends.
   */
  let before: readonly MomentPost[] = [];
  let timer: ReturnType<typeof setTimeout> | undefined;
  let lastAt = Number.NEGATIVE_INFINITY;

  const me = () => store.get().myIdentity?.did ?? '';

  async function passOnCollected(): Promise<void> {
    timer = undefined;
    lastAt = performance.now();
    const former = before;
    before = [];
    for (const old of former) {
      const post = findPost(store.get().moments.posts, old);
      if (!post || !isShareable(post)) continue;
      const likes = post.likes.filter(({ did }) => !hasLike(old, did)).slice(-MAX_LIKES_OR_COMMENTS_SENT_WITH_POST);
      const comments = post.comments
        .filter((one) => !old.comments.some(isComment(one)))
        .slice(-MAX_LIKES_OR_COMMENTS_SENT_WITH_POST);
      if (!likes.length && !comments.length) continue;
      const passOnLater: NewMomentsEvent = { action: 'sync_resp', posts: [{ ...post, likes, comments }], at: now() };
      const words = [...likes.map(({ did, createdAt }) => likeRef(did, createdAt)), ...comments].map((word) =>
        deletedName(me(), post, word),
      );
      await outbox.tell({
        text: encodeMomentsControl(passOnLater),
        to: audienceOf(post, friends()),
        post,
        words,
        isWhole: true,
      });
    }
  }

  /** Creates the message that tells friends of a deleted like or comment. Null if the post does not have that like or comment. */
  function deletionFor(event: MomentsEvent, by: Did, post: MomentPost) {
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
    /**
     * Passes on a friend's deletion of a comment or like to the other friends. Resolves when this is stored in the outbox. Only then may
     * the deletion be applied on this device: if the page closes before, the friend's deletion arrives again and is passed on.
     */
    async passOnDeletion(event: MomentsEvent, by: Did): Promise<void> {
      if (!('postId' in event)) return;
      const post = findPost(store.get().moments.posts, { id: event.postId, authorDid: me() });
      const gone = post && maySee(post, by) && deletionFor(event, by, post);
      if (!gone) return;
      const told: NewMomentsEvent = gone.told;
      const words = [deletedName(me(), post, gone.word)];
      const to = audienceOf(post, friends());
      await outbox.tell({ text: encodeMomentsControl(told), to, post, words, isLast: true });
      services.deliveryQueue.charge(by, to.length * ESTIMATED_TIME_TO_SEND_DELETION_PER_RECIPIENT_MS);
    },

    /** Collects a friend's new like or comment, to send it to the other friends later. `posts` is the feed without it. */
    said(event: MomentsEvent, posts: readonly MomentPost[]): void {
      if (event.action !== 'comment' && !(event.action === 'like' && event.liked)) return;
      const post = findPost(posts, { id: event.postId, authorDid: me() });
      // If the app passed on likes and comments now, others would see that the user is online. So if the user hides their presence, friends
      // only get these likes and comments when they ask for posts.
      if (!post || isPresenceHidden()) return;
      const old = findPost(before, post) ?? post;
      const likes = post.likes.filter(({ did }) => hasLike(old, did));
      const comments = post.comments.filter((one) => old.comments.some(isComment(one)));
      before = [...before.filter((one) => !isPost(post)(one)), { ...post, likes, comments }];
      const wait = Math.max(
        MIN_DELAY_TO_PASS_COMMENT_TO_OTHER_FRIENDS_MS,
        lastAt + MIN_INTERVAL_TO_PASS_COMMENTS_TO_OTHER_FRIENDS_MS - performance.now(),
      );
      timer ??= setTimeout(
        () => void passOnCollected().catch((error) => console.warn('[Moments] not passed on', error)),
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
