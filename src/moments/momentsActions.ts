/**
 * The actions of the user in the feed, and the answers to friends' devices. Decides who is told about an action, and who gets a push
 * notification for it.
 */
import { readLocalJson, writeLocalJson } from '../device/localStore';
import type { App } from '../foundation/app';
import type { SharedClock } from '../foundation/clock';
import { throwWhileMoving, whyActionsAreRefused } from '../foundation/departure';
import { includesDid, normalizeDid, sameDid, toDidSet } from '../foundation/did';
import { didFallbackName } from '../foundation/displayNames';
import { ErrorForUser } from '../foundation/ErrorForUser';
import { errorMessageFor } from '../foundation/errorMessageFor';
import { forEachInParallel } from '../foundation/forEachInParallel';
import { isContactOnline } from '../foundation/presence';
import { createQueue, createQueues } from '../foundation/queues';
import { readFields, readTime } from '../foundation/readers';
import type { Contact, Did, MediaDescriptor } from '../foundation/records';
import { translate } from '../foundation/translate';
import { watch } from '../foundation/watch';
import type { Arrival } from '../messaging/arrival';
import { findContact } from '../messaging/contactList';
import { selectFriends } from '../messaging/contacts/selectFriends';
import type { PreparedFile } from '../messaging/media/prepareFile';
import { isPresenceHidden } from '../messaging/receiving/presenceGuard';
import type { QueueDeps } from '../messaging/sending/persistentQueue';
import { isConnected } from '../messaging/session';
import { deletedName, describeDeleted, likeRef } from '../messaging/stored/deletedMoments';
import {
  encodeMomentsControl,
  MAX_POSTS_SENT_PER_FEED_REQUEST,
  type MomentsEvent,
  type NewMomentsEvent,
} from '../protocol/controls/momentsEvent';
import {
  MAX_LIKES_OR_COMMENTS_SENT_WITH_POST,
  type MomentComment,
  type MomentPost,
  type MomentVisibility,
} from '../protocol/moments';
import { audienceOf, interactionRecipients, isMentioned, peopleToWake } from './audience';
import { type CommentRef, isPost, type PostRef } from './feedChanges';
import { jsonOf } from './feedLimits';
import { createMomentPhotos, isShareable } from './momentPhotos';
import { createMomentsOutbox, type OutboxEvent } from './momentsOutbox';
import type { MomentsProfile } from './momentsState';
import { createPassOn } from './passOn';
import { deletedBy, isDeletion } from './remoteChange';
import { createSentPosts } from './sentPosts';
import { withoutDeleted } from './withoutDeleted';

/** A friend's requests for the user's posts are answered at most this often. */
const IGNORE_REPEATED_FEED_REQUESTS_OF_FRIEND_FOR_MS = 5_000;
/** Friends who are offline are asked for their posts at most this often, because each request takes space in their mailbox. */
const MIN_AUTOMATIC_FEED_REQUEST_INTERVAL_PER_OFFLINE_FRIEND_MS = 3_600_000;
const LAST_FEED_REQUEST_TIMES_STORAGE_KEY = 'halvex_moments_asked_v1';
/** Limits the size of the answer to a friend who requests posts. A longer answer would keep a slow connection busy for a long time. */
const OMIT_OLDER_POSTS_FROM_FEED_ANSWER_ABOVE_CHARS = 200_000;
const MAX_FRIENDS_ASKED_FOR_POSTS_IN_PARALLEL = 6;

export type MomentDraft = {
  text: string;
  images: readonly MediaDescriptor[];
  location?: string;
  visibility: MomentVisibility;
  /** The friends whom the user selected. Depending on `visibility`, the post is shown only to them, or to everybody but them. */
  selectedDids: readonly Did[];
  reminderDids: readonly Did[];
};

type Deps = App &
  QueueDeps & {
    clock: Pick<SharedClock, 'isOver'>;
    nextMessageId(): number;
    prepare(file: File): Promise<PreparedFile>;
  };

export function createMomentsActions(deps: Deps) {
  const { store, services, now } = deps;
  const friends = (): Did[] => selectFriends(store.get()).map(({ did }) => normalizeDid(did));
  const sentPosts = createSentPosts(deps.kv);
  const outbox = createMomentsOutbox({ ...deps, sentPosts });
  const passOn = createPassOn({ store, services, outbox, friends, now });
  const photos = createMomentPhotos(deps);
  const [inTurn, wordsInTurn, inTurnOf] = [createQueue(), createQueue(), createQueues()];
  /** Posts that the user liked and unliked before their authors were notified. The next like of such a post notifies its author. */
  let likedWithoutAlert: readonly PostRef[] = [];
  const answeredAt = new Map<Did, number>();

  const me = () => ({ did: store.get().myIdentity?.did ?? '', name: store.get().myIdentity?.nickname ?? '' });
  const isMine = ({ authorDid }: MomentPost) => sameDid(authorDid, me().did);

  function dropPhotos(photos: readonly MediaDescriptor[]): void {
    services.mediaFiles.drop(photos).catch((error) => console.warn('[Moments] photos not removed', error));
  }

  const readAsked = (): Record<Did, number> =>
    Object.fromEntries(
      Object.entries(readFields(readLocalJson(LAST_FEED_REQUEST_TIMES_STORAGE_KEY)) ?? {}).map(([did, at]) => [
        did,
        readTime(at) ?? 0,
      ]),
    );

  type Recipients = Pick<OutboxEvent, 'to' | 'alerts' | 'isLast'>;
  /**
   * Stores a like, a comment or its deletion in the outbox, which sends it to friends. If the disk is full, this tells the user and
   * resolves to false.
   */
  const tell = (post: MomentPost, word: CommentRef, event: NewMomentsEvent, whom: () => Recipients): Promise<boolean> =>
    wordsInTurn(async () => {
      const words = [deletedName(me().did, post, word)];
      try {
        const { wokeNobody } = await outbox.tell({ text: encodeMomentsControl(event), post, words, ...whom() });
        if (wokeNobody) likedWithoutAlert = [...likedWithoutAlert, post];
        return true;
      } catch (error) {
        services.toast(errorMessageFor(error, 'common.storageFull'));
        return false;
      }
    });

  /**
   * Deletes a like or comment. It is hidden immediately, but only deleted after the message to the other people was stored. If the page
   * closes before that, the like or comment is shown again here, as on all other devices.
   */
  async function deleteCommentOrLike(
    post: MomentPost,
    word: CommentRef,
    event: NewMomentsEvent,
    comment?: MomentComment,
  ) {
    const { momentsStore } = services;
    const show = momentsStore.hide(post, word);
    // Also tell the author of the post that the comment or like was deleted, even if they are not a friend any more. Their device tells
    // everybody else who has the post.
    const people = isMine(post) ? friends() : [...toDidSet([...friends(), post.authorDid])];
    const to = interactionRecipients(post, me().did, people, comment);
    if (await tell(post, word, event, () => ({ to, isLast: true }))) momentsStore.deleteCommentOrLike(post, word);
    show();
  }

  /**
   * Tells everybody who got a post that it was deleted. Also called after each login, because the page may have closed right after a
   * deletion, and when another device of this account has deleted a post.
   */
  async function tellDeleted(): Promise<void> {
    const sent = await sentPosts.ids();
    // Backups do not say who got a post, so everybody who may see it is assumed to have it.
    for (const post of store.get().moments.posts)
      if (isMine(post) && !sent.includes(post.id)) await sentPosts.note([post], audienceOf(post, friends()));
    for (const post of services.momentsStore.deletedAmong(sent.map((id) => ({ id, authorDid: me().did })))) {
      const text = encodeMomentsControl({ action: 'delete', postId: post.id, at: now() });
      const to = await sentPosts.readersOf(post);
      await outbox.tell({ text, to, post, isLast: true }, sentPosts.forgetting(post));
    }
  }
  const tellDeletedInTurn = () =>
    void inTurn(tellDeleted).catch((error) => console.warn('[Moments] not told yet what was deleted', error));

  /** Deletes the photos of deleted posts, also if a friend or another device deleted the post. Returns the function that stops this. */
  function clearUpPhotos(): () => void {
    let last = store.get().moments.posts;
    return watch(
      store,
      ({ moments }) => moments.posts,
      (posts) => {
        const gone = services.momentsStore.deletedAmong(last);
        last = posts;
        if (gone.length) dropPhotos(gone.flatMap(({ images }) => images));
      },
    );
  }

  /** Returns false, and tells the user why, if nothing can be sent because the account has moved to another device. */
  function canSend(): boolean {
    const why = whyActionsAreRefused();
    if (why) services.toast(translate(why));
    return !why;
  }

  /** The posts that a friend may see, with their newest likes and comments, because receivers accept only a limited number. */
  function answerFor(viewer: Did, since: number): MomentPost[] {
    let room = OMIT_OLDER_POSTS_FROM_FEED_ANSWER_ABOVE_CHARS;
    return services.momentsStore
      .getVisiblePostsForPeer(viewer, since, MAX_POSTS_SENT_PER_FEED_REQUEST)
      .filter(isShareable)
      .map((post) => ({
        ...post,
        likes: post.likes.slice(-MAX_LIKES_OR_COMMENTS_SENT_WITH_POST),
        comments: post.comments.slice(-MAX_LIKES_OR_COMMENTS_SENT_WITH_POST),
      }))
      .filter((post, index) => {
        room -= jsonOf(post).length;
        return room >= 0 || index === 0;
      });
  }

  async function answer(viewer: Did, since: number): Promise<void> {
    const lastAt = answeredAt.get(viewer) ?? Number.NEGATIVE_INFINITY;
    if (now() - lastAt < IGNORE_REPEATED_FEED_REQUESTS_OF_FRIEND_FOR_MS || !friends().includes(viewer)) return;
    answeredAt.set(viewer, now());
    await photos.uploadAllLocalPhotos().catch((error) => console.warn('[Moments] photos not uploaded yet', error));
    const posts = answerFor(viewer, since);
    if (!posts.length) return;
    await sentPosts.note(posts, [viewer]);
    await services.sendControl(viewer, encodeMomentsControl({ action: 'sync_resp', posts, at: now() }));
  }

  async function apply(event: MomentsEvent, { senderDid, relayedAt }: Arrival): Promise<{ isStored?: Promise<void> }> {
    const { contacts, moments } = store.get();
    const contact = findContact(contacts, senderDid);
    // Uses the name that this person gave themselves, not the user's private name for them, because comments are passed on to others.
    const name = contact?.name.trim() || didFallbackName(senderDid);
    const receipt = {
      sender: { did: senderDid, name, avatar: contact?.avatarRef },
      me: me().did,
      at: relayedAt,
    };
    if (isDeletion(event)) {
      const names = deletedBy(event, receipt, moments.posts);
      const isHere = withoutDeleted(moments, describeDeleted(names), receipt.me) !== moments;
      // People who are not friends can only delete posts, comments and likes that exist here. Otherwise strangers could fill the list of
      // deleted ones.
      if (!isHere && !includesDid(friends(), senderDid)) return {};
      await outbox.drop(names);
    }
    await passOn.passOnDeletion(event, senderDid);
    const isStored = services.momentsStore.applyRemoteEvent(event, receipt);
    passOn.said(event, moments.posts);
    return { isStored };
  }

  return {
    addPhoto: photos.add,
    /** Deletes photos that were uploaded for a post that was not published. */
    dropPhotos,

    /** Publishes a post. Rejects with a text for the user if it cannot be stored, and then nobody gets it. */
    async publish({ text, images, location, visibility, selectedDids, reminderDids }: MomentDraft): Promise<void> {
      throwWhileMoving();
      const { did, name } = me();
      const { momentsStore } = services;
      const post = momentsStore.createPost({
        authorDid: did,
        authorName: name,
        authorAvatar: store.get().myAvatarPhoto ?? undefined,
        text,
        images: [...images],
        location,
        visibility,
        visibleDids: visibility === 'include' ? [...selectedDids] : undefined,
        excludedDids: visibility === 'exclude' ? [...selectedDids] : undefined,
        reminderDids: reminderDids.length ? [...reminderDids] : undefined,
      });
      if (!post) throw new ErrorForUser('moments.noRoom');
      const to = audienceOf(post, friends());
      const event = encodeMomentsControl({ action: 'post', post });
      try {
        const alerts = to.filter((friend) => isMentioned(post, friend));
        await outbox.tell({ text: event, to, alerts, post, isWhole: true });
      } catch (error) {
        momentsStore.deletePost(post);
        throw error;
      }
    },

    /** Changes the cover picture to a theme or to the user's own photo. */
    changeCover(cover: Pick<MomentsProfile, 'coverTheme'> | Required<Pick<MomentsProfile, 'coverMedia'>>): void {
      const { coverMedia } = store.get().moments.profile;
      const isKept = services.momentsStore.updateProfile({ coverMedia: undefined, ...cover });
      // Delete the former photo only if the new cover picture was stored. Otherwise the former photo is shown again when the page is
      // reloaded.
      if (coverMedia && isKept) dropPhotos([coverMedia]);
    },

    toggleLike(post: MomentPost): void {
      if (!canSend()) return;
      const { did, name } = me();
      const isMeant = isPost(post);
      const event = { action: 'like', postId: post.id, postAuthorDid: post.authorDid, name } as const;
      const given = store
        .get()
        .moments.posts.find(isMeant)
        ?.likes.find((one) => sameDid(one.did, did));
      if (given) {
        void deleteCommentOrLike(post, likeRef(did, given.createdAt), { ...event, liked: false, at: now() });
        return;
      }
      const toggle = () => services.momentsStore.toggleLike(post, did, name);
      const { like, isFirst } = toggle() ?? {};
      if (!like) return;
      const liked = { ...event, liked: true, at: like.createdAt };
      const isTold = tell(post, likeRef(did, like.createdAt), liked, () => {
        const alerts = isFirst || likedWithoutAlert.some(isMeant) ? peopleToWake(post, did) : [];
        likedWithoutAlert = likedWithoutAlert.filter((one) => !isMeant(one));
        return { to: interactionRecipients(post, did, friends()), alerts };
      });
      void isTold.then((isKept) => isKept || toggle());
    },

    /** Adds the user's comment to a post, perhaps as an answer to the comment `answered`. Returns false if the comment was refused. */
    comment(post: MomentPost, text: string, answered?: MomentComment): boolean {
      if (!canSend()) return false;
      const { did, name } = me();
      const { momentsStore } = services;
      const comment = momentsStore.addComment(post, {
        authorDid: did,
        authorName: name,
        replyToDid: answered?.authorDid,
        replyToName: answered?.authorName,
        text,
      });
      if (!comment) return false;
      const event = { action: 'comment', postId: post.id, comment, postAuthorDid: post.authorDid } as const;
      const to = interactionRecipients(post, did, friends(), comment);
      void tell(post, comment, event, () => ({ to, alerts: peopleToWake(post, did, comment) })).then(
        (isKept) => isKept || momentsStore.deleteCommentOrLike(post, comment),
      );
      return true;
    },

    async deletePost(post: MomentPost): Promise<void> {
      if (!canSend()) return;
      const show = services.momentsStore.hide(post);
      // Note who has got the post before deleting it, so that these people are told of the deletion even if the page closes in between.
      await sentPosts.note([post], audienceOf(post, friends()));
      services.momentsStore.deletePost(post);
      show();
      tellDeletedInTurn();
    },

    async deleteComment(post: MomentPost, comment: MomentComment): Promise<void> {
      if (!canSend()) return;
      const named = { commentId: comment.id, commentAuthorDid: comment.authorDid, postAuthorDid: post.authorDid };
      await deleteCommentOrLike(
        post,
        comment,
        { action: 'del_comment', postId: post.id, ...named, at: now() },
        comment,
      );
    },

    /**
     * Asks friends for their posts. With `isWanted`, all friends are asked, because the user has requested it. Otherwise only those are
     * asked who are online or were not asked recently. Returns false if nobody was asked.
     */
    requestMomentsSync(isWanted = false): boolean {
      if (!isConnected(store.get(), services.session)) return false;
      // If the app asks friends for their posts, these friends see that the user is online, and send chat messages to this device as well.
      // So if the user hides their presence or uses another device, the app only asks when the user requests it.
      if (!isWanted && (isPresenceHidden() || !services.otherDevice.mayTell())) return false;
      const asked = readAsked();
      const { presenceByDid } = store.get();
      const isDue = ({ did }: Contact) =>
        isContactOnline({ did }, presenceByDid) ||
        now() - (asked[normalizeDid(did)] ?? 0) >= MIN_AUTOMATIC_FEED_REQUEST_INTERVAL_PER_OFFLINE_FRIEND_MS;
      const dids = selectFriends(store.get())
        .filter((friend) => isWanted || isDue(friend))
        .map(({ did }) => normalizeDid(did));
      const text = encodeMomentsControl({ action: 'sync_req', since: 0, at: now() });
      const ask = async (did: Did) => {
        const { outcome } = await services.sendControl(did, text);
        if (outcome === 'sent') writeLocalJson(LAST_FEED_REQUEST_TIMES_STORAGE_KEY, { ...readAsked(), [did]: now() });
      };
      void forEachInParallel(MAX_FRIENDS_ASKED_FOR_POSTS_IN_PARALLEL, dids, ask);
      return dids.length > 0;
    },

    /**
     * Handles a post, comment, like, deletion or request that a friend's device has sent. Resolves after the attempt to store it. The
     * gateway then deletes its copy, even if the storage was full.
     */
    async takeEvent(event: MomentsEvent, arrival: Arrival): Promise<void> {
      if (event.action === 'sync_req') return void answer(arrival.senderDid, event.since);
      // The posts and comments of one friend are applied in the order in which they arrive. The next one does not have to wait until this
      // one is stored.
      const { isStored } = await inTurnOf(arrival.senderDid, () => apply(event, arrival));
      await isStored;
    },

    /** Called after each login. Sends the posts, comments, likes and deletions and uploads the photos that had to wait for a connection. */
    async flush(): Promise<void> {
      tellDeletedInTurn();
      await outbox.flush();
      await photos.uploadAllLocalPhotos();
    },

    start(): () => void {
      const undo = [
        services.momentsStore.start(),
        clearUpPhotos(),
        // Another device of the account may have deleted posts. Everybody who got them must be told.
        watch(store, ({ moments }) => moments.deleted, tellDeletedInTurn),
      ];
      return () => {
        for (const end of undo.reverse()) end();
        outbox.stop();
        passOn.stop();
        answeredAt.clear();
      };
    },
  };
}

export type MomentsActions = ReturnType<typeof createMomentsActions>;

declare module '../foundation/app' {
  interface Services {
    momentsActions: MomentsActions;
  }
}
