/** What the user does in Moments, and what friends' devices ask for: who hears of it, and whom it wakes. */
import { readLocalJson, writeLocalJson } from '../device/localStore';
import type { App } from '../foundation/app';
import type { SharedClock } from '../foundation/clock';
import { mustBeHere, whyNothingLeaves } from '../foundation/departure';
import { includesDid, normalizeDid, sameDid, toDidSet } from '../foundation/did';
import { didFallbackName } from '../foundation/displayNames';
import { ErrorForUser } from '../foundation/ErrorForUser';
import { errorMessageFor } from '../foundation/errorMessageFor';
import { fewAtOnce } from '../foundation/fewAtOnce';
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
import { isHidden } from '../messaging/receiving/discretion';
import type { QueueDeps } from '../messaging/sending/persistentQueue';
import { isConnected } from '../messaging/session';
import { deletedName, describeDeleted, likeRef } from '../messaging/stored/deletedMoments';
import {
  encodeMomentsControl,
  MAX_SYNCED_POSTS,
  type MomentsEvent,
  type NewMomentsEvent,
} from '../protocol/controls/momentsEvent';
import { MAX_INTERACTIONS, type MomentComment, type MomentPost, type MomentVisibility } from '../protocol/moments';
import { audienceOf, interactionRecipients, isMentioned, whomItAlerts } from './audience';
import { type CommentRef, isPost, type PostRef } from './feedChanges';
import { jsonOf } from './feedLimits';
import { createMomentPhotos, isShareable } from './momentPhotos';
import { createMomentsOutbox, type MomentsWord } from './momentsOutbox';
import type { MomentsProfile } from './momentsState';
import { createPassOn } from './passOn';
import { deletedBy, isDeletion } from './remoteChange';
import { createSentPosts } from './sentPosts';
import { standing } from './standing';

/** One friend's feed is opened no more often than that. */
const ANSWER_EVERY_MS = 5_000;
/** A request that waits for somebody absent takes room in their mailbox. */
const ASK_ABSENT_EVERY_MS = 3_600_000;
const ASKED_KEY = 'halvex_moments_asked_v1';
/** Friends would read no more, and a slow line would be busy with it. */
const ANSWER_CHARACTERS = 200_000;
const AT_ONCE = 6;

export type MomentDraft = {
  text: string;
  images: readonly MediaDescriptor[];
  location?: string;
  visibility: MomentVisibility;
  /** Who may see it, or who may not. */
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
  /** Posts whose authors were to be woken, had the user not thought better of it just then. */
  let notWoken: readonly PostRef[] = [];
  const answeredAt = new Map<Did, number>();

  const me = () => ({ did: store.get().myIdentity?.did ?? '', name: store.get().myIdentity?.nickname ?? '' });
  const isMine = ({ authorDid }: MomentPost) => sameDid(authorDid, me().did);

  function dropPhotos(photos: readonly MediaDescriptor[]): void {
    services.mediaFiles.drop(photos).catch((error) => console.warn('[Moments] photos not removed', error));
  }

  const readAsked = (): Record<Did, number> =>
    Object.fromEntries(
      Object.entries(readFields(readLocalJson(ASKED_KEY)) ?? {}).map(([did, at]) => [did, readTime(at) ?? 0]),
    );

  type Whom = Pick<MomentsWord, 'to' | 'alerts' | 'isLast'>;
  /** False, with a word to the user, where it cannot be kept until the others have it. */
  const tell = (post: MomentPost, word: CommentRef, event: NewMomentsEvent, whom: () => Whom): Promise<boolean> =>
    wordsInTurn(async () => {
      const words = [deletedName(me().did, post, word)];
      try {
        const { wokeNobody } = await outbox.tell({ text: encodeMomentsControl(event), post, words, ...whom() });
        if (wokeNobody) notWoken = [...notWoken, post];
        return true;
      } catch (error) {
        services.toast(errorMessageFor(error, 'common.storageFull'));
        return false;
      }
    });

  /** It goes from sight at once. The others hear first, though: whenever the page ends, its user sees what they see. */
  async function takeBack(post: MomentPost, word: CommentRef, event: NewMomentsEvent, comment?: MomentComment) {
    const { momentsStore } = services;
    const show = momentsStore.hide(post, word);
    // The author passes it on to everybody who has the post, so they hear of it even if they are no friend any more.
    const people = isMine(post) ? friends() : [...toDidSet([...friends(), post.authorDid])];
    const to = interactionRecipients(post, me().did, people, comment);
    if (await tell(post, word, event, () => ({ to, isLast: true }))) momentsStore.deleteWord(post, word);
    show();
  }

  /**
   * Everybody who was sent a post hears that it is gone, also where the page ended right after the user deleted it, and where another
   * device of the account did.
   */
  async function tellDeleted(): Promise<void> {
    const sent = await sentPosts.ids();
    // No backup says it: whoever may see a post is taken to have it.
    for (const post of store.get().moments.posts)
      if (isMine(post) && !sent.includes(post.id)) await sentPosts.note([post], audienceOf(post, friends()));
    for (const post of services.momentsStore.deletedAmong(sent.map((id) => ({ id, authorDid: me().did })))) {
      const text = encodeMomentsControl({ action: 'delete', postId: post.id, at: now() });
      const to = await sentPosts.readersOf(post);
      await outbox.tell({ text, to, post, isLast: true }, sentPosts.forgetting(post));
    }
  }
  const settle = () =>
    void inTurn(tellDeleted).catch((error) => console.warn('[Moments] not told yet what was deleted', error));

  /** Whoever deleted the post, and wherever. */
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

  /** False, with the reason shown, where nobody would hear of it. */
  function mayTell(): boolean {
    const why = whyNothingLeaves();
    if (why) services.toast(translate(why));
    return !why;
  }

  /** The newest words under each: whoever reads it takes a hundred. */
  function answerFor(viewer: Did, since: number): MomentPost[] {
    let room = ANSWER_CHARACTERS;
    return services.momentsStore
      .getVisiblePostsForPeer(viewer, since, MAX_SYNCED_POSTS)
      .filter(isShareable)
      .map((post) => ({
        ...post,
        likes: post.likes.slice(-MAX_INTERACTIONS),
        comments: post.comments.slice(-MAX_INTERACTIONS),
      }))
      .filter((post, index) => {
        room -= jsonOf(post).length;
        return room >= 0 || index === 0;
      });
  }

  async function answer(viewer: Did, since: number): Promise<void> {
    const lastAt = answeredAt.get(viewer) ?? Number.NEGATIVE_INFINITY;
    if (now() - lastAt < ANSWER_EVERY_MS || !friends().includes(viewer)) return;
    answeredAt.set(viewer, now());
    await photos.uploadAllKept().catch((error) => console.warn('[Moments] photos not uploaded yet', error));
    const posts = answerFor(viewer, since);
    if (!posts.length) return;
    await sentPosts.note(posts, [viewer]);
    await services.sendControl(viewer, encodeMomentsControl({ action: 'sync_resp', posts, at: now() }));
  }

  async function apply(event: MomentsEvent, { senderDid, relayedAt }: Arrival): Promise<{ isStored?: Promise<void> }> {
    const { contacts, moments } = store.get();
    const contact = findContact(contacts, senderDid);
    // Never the user's own name for them: comments travel on from here.
    const name = contact?.name.trim() || didFallbackName(senderDid);
    const receipt = {
      sender: { did: senderDid, name, avatar: contact?.avatarRef },
      me: me().did,
      at: relayedAt,
    };
    if (isDeletion(event)) {
      const names = deletedBy(event, receipt, moments.posts);
      const isHere = standing(moments, describeDeleted(names), receipt.me) !== moments;
      // Strangers could otherwise fill the list of what was deleted with names of things that were never here.
      if (!isHere && !includesDid(friends(), senderDid)) return {};
      await outbox.drop(names);
    }
    await passOn.takenBack(event, senderDid);
    const isStored = services.momentsStore.applyRemoteEvent(event, receipt);
    passOn.said(event, moments.posts);
    return { isStored };
  }

  return {
    addPhoto: photos.add,
    /** That were added, and then not posted. */
    dropPhotos,

    /** Fails with a text for the user, and then nobody gets it. */
    async publish({ text, images, location, visibility, selectedDids, reminderDids }: MomentDraft): Promise<void> {
      mustBeHere();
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

    /** A theme, or a photo of the user's own, which is then shown instead. */
    changeCover(cover: Pick<MomentsProfile, 'coverTheme'> | Required<Pick<MomentsProfile, 'coverMedia'>>): void {
      const { coverMedia } = store.get().moments.profile;
      const isKept = services.momentsStore.updateProfile({ coverMedia: undefined, ...cover });
      // The next page would still show the former one.
      if (coverMedia && isKept) dropPhotos([coverMedia]);
    },

    toggleLike(post: MomentPost): void {
      if (!mayTell()) return;
      const { did, name } = me();
      const isMeant = isPost(post);
      const event = { action: 'like', postId: post.id, postAuthorDid: post.authorDid, name } as const;
      const given = store
        .get()
        .moments.posts.find(isMeant)
        ?.likes.find((one) => sameDid(one.did, did));
      if (given) {
        void takeBack(post, likeRef(did, given.createdAt), { ...event, liked: false, at: now() });
        return;
      }
      const toggle = () => services.momentsStore.toggleLike(post, did, name);
      const { like, isFirst } = toggle() ?? {};
      if (!like) return;
      const liked = { ...event, liked: true, at: like.createdAt };
      const isTold = tell(post, likeRef(did, like.createdAt), liked, () => {
        const alerts = isFirst || notWoken.some(isMeant) ? whomItAlerts(post, did) : [];
        notWoken = notWoken.filter((one) => !isMeant(one));
        return { to: interactionRecipients(post, did, friends()), alerts };
      });
      void isTold.then((isKept) => isKept || toggle());
    },

    /** `answered`: the comment to which this one is the answer. False when it was not taken. */
    comment(post: MomentPost, text: string, answered?: MomentComment): boolean {
      if (!mayTell()) return false;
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
      void tell(post, comment, event, () => ({ to, alerts: whomItAlerts(post, did, comment) })).then(
        (isKept) => isKept || momentsStore.deleteWord(post, comment),
      );
      return true;
    },

    async deletePost(post: MomentPost): Promise<void> {
      if (!mayTell()) return;
      const show = services.momentsStore.hide(post);
      // Whenever the page ends, it is known who has yet to hear.
      await sentPosts.note([post], audienceOf(post, friends()));
      services.momentsStore.deletePost(post);
      show();
      settle();
    },

    async deleteComment(post: MomentPost, comment: MomentComment): Promise<void> {
      if (!mayTell()) return;
      const named = { commentId: comment.id, commentAuthorDid: comment.authorDid, postAuthorDid: post.authorDid };
      await takeBack(post, comment, { action: 'del_comment', postId: post.id, ...named, at: now() }, comment);
    },

    /** Asks friends for their posts: everybody when the user wants it, else those who can answer now. False when nobody was asked. */
    requestMomentsSync(isWanted = false): boolean {
      if (!isConnected(store.get(), services.session)) return false;
      // Friends answer the device that they heard last, in their chats as well. And all of them would see that somebody is there.
      if (!isWanted && (isHidden() || !services.otherDevice.mayTell())) return false;
      const asked = readAsked();
      const { presenceByDid } = store.get();
      const isDue = ({ did }: Contact) =>
        isContactOnline({ did }, presenceByDid) || now() - (asked[normalizeDid(did)] ?? 0) >= ASK_ABSENT_EVERY_MS;
      const dids = selectFriends(store.get())
        .filter((friend) => isWanted || isDue(friend))
        .map(({ did }) => normalizeDid(did));
      const text = encodeMomentsControl({ action: 'sync_req', since: 0, at: now() });
      const ask = async (did: Did) => {
        const { outcome } = await services.sendControl(did, text);
        if (outcome === 'sent') writeLocalJson(ASKED_KEY, { ...readAsked(), [did]: now() });
      };
      void fewAtOnce(AT_ONCE, dids, ask);
      return dids.length > 0;
    },

    /** Resolves once it is stored: the gateway forgets it then. */
    async takeEvent(event: MomentsEvent, arrival: Arrival): Promise<void> {
      if (event.action === 'sync_req') return void answer(arrival.senderDid, event.since);
      // What the same friend said next is stored together with it.
      const { isStored } = await inTurnOf(arrival.senderDid, () => apply(event, arrival));
      await isStored;
    },

    /** With each new connection. */
    async flush(): Promise<void> {
      settle();
      await outbox.flush();
      await photos.uploadAllKept();
    },

    start(): () => void {
      const undo = [
        services.momentsStore.start(),
        clearUpPhotos(),
        // Another device may have deleted some.
        watch(store, ({ moments }) => moments.deleted, settle),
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
