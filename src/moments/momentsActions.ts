/** What the user does in Moments, and what friends' devices ask for: who hears of it, and whom it wakes. */
import { readLocalJson, writeLocalJson } from '../device/localStore';
import type { App } from '../foundation/app';
import type { SharedClock } from '../foundation/clock';
import { mustBeHere, whyNothingLeaves } from '../foundation/departure';
import { normalizeDid, sameDid } from '../foundation/did';
import { didFallbackName } from '../foundation/displayNames';
import { ErrorForUser } from '../foundation/ErrorForUser';
import { fewAtOnce } from '../foundation/fewAtOnce';
import { isContactOnline } from '../foundation/presence';
import { readFields, readTime } from '../foundation/readers';
import type { Contact, Did, MediaDescriptor } from '../foundation/records';
import { translate } from '../foundation/translate';
import type { Arrival } from '../messaging/arrival';
import { findContact } from '../messaging/contactList';
import { selectFriends } from '../messaging/contacts/selectFriends';
import type { PreparedFile } from '../messaging/media/prepareFile';
import type { QueueDeps } from '../messaging/sending/persistentQueue';
import { isConnected } from '../messaging/session';
import {
  encodeMomentsControl,
  MAX_SYNCED_POSTS,
  type MomentsEvent,
  type NewMomentsEvent,
} from '../protocol/controls/momentsEvent';
import { MAX_INTERACTIONS, type MomentComment, type MomentPost, type MomentVisibility } from '../protocol/moments';
import { audienceOf, interactionRecipients, isMentioned, whomItAlerts } from './audience';
import { findPost } from './feedChanges';
import { jsonOf } from './feedLimits';
import { createMomentPhotos, isShareable } from './momentPhotos';
import { createMomentsOutbox } from './momentsOutbox';
import type { MomentsProfile } from './momentsState';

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
  const outbox = createMomentsOutbox(deps);
  const photos = createMomentPhotos(deps);
  const answeredAt = new Map<Did, number>();

  const me = () => ({ did: store.get().myIdentity?.did ?? '', name: store.get().myIdentity?.nickname ?? '' });
  const friends = (): Did[] => selectFriends(store.get()).map(({ did }) => normalizeDid(did));
  /** The user's own likes and comments, each under a name of its own. */
  const ownOf = ({ id, authorDid, likes, comments }: MomentPost): string[] => [
    ...likes.filter(({ did }) => sameDid(did, me().did)).map(() => `${normalizeDid(authorDid)} ${id}`),
    ...comments.filter((one) => sameDid(one.authorDid, me().did)).map((one) => one.id),
  ];
  const ownWords = () => new Set(store.get().moments.posts.flatMap(ownOf));
  let ownWhenAsked: ReadonlySet<string> = new Set();

  /** Answers may cross what the user takes back, in whichever tab. */
  function withoutTakenBack(posts: readonly MomentPost[]): MomentPost[] {
    const own = ownWords();
    const isGone = (name: string) => ownWhenAsked.has(name) && !own.has(name);
    return posts.map((post) => ({
      ...post,
      likes: post.likes.filter((one) => !ownOf({ ...post, likes: [one], comments: [] }).some(isGone)),
      comments: post.comments.filter((one) => !ownOf({ ...post, likes: [], comments: [one] }).some(isGone)),
    }));
  }

  const failed = (error: unknown) => console.warn('[Moments] not stored', error);

  function dropPhotos(photos: readonly MediaDescriptor[]): void {
    services.mediaFiles.drop(photos).catch((error) => console.warn('[Moments] photos not removed', error));
  }

  const readAsked = (): Record<Did, number> =>
    Object.fromEntries(
      Object.entries(readFields(readLocalJson(ASKED_KEY)) ?? {}).map(([did, at]) => [did, readTime(at) ?? 0]),
    );

  /** Those who hear of it; of them it wakes those who will be told of it, if it `isNews`. */
  function tell(post: MomentPost, event: NewMomentsEvent, isNews = false, comment?: MomentComment): void {
    const to = interactionRecipients(post, me().did, friends(), comment);
    const alerts = isNews ? whomItAlerts(post, me().did, comment) : [];
    const isLast = event.action === 'delete';
    void outbox.tell({ text: encodeMomentsControl(event), to, alerts, post, isLast }).catch(failed);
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
    await services.sendControl(viewer, encodeMomentsControl({ action: 'sync_resp', posts, at: now() }));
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
        await outbox.tell({ text: event, to, alerts: to.filter((friend) => isMentioned(post, friend)), post });
      } catch (error) {
        momentsStore.deletePost(post);
        throw error;
      }
    },

    /** A theme, or a photo of the user's own, which is then shown instead. */
    changeCover(cover: Pick<MomentsProfile, 'coverTheme'> | Required<Pick<MomentsProfile, 'coverMedia'>>): void {
      const { coverMedia } = store.get().moments.profile;
      services.momentsStore.updateProfile({ coverMedia: undefined, ...cover });
      if (coverMedia) dropPhotos([coverMedia]);
    },

    toggleLike(post: MomentPost): void {
      if (!mayTell()) return;
      const { did, name } = me();
      const { liked } = services.momentsStore.toggleLike(post, did, name);
      tell(post, { action: 'like', postId: post.id, liked, name, at: now(), postAuthorDid: post.authorDid }, liked);
    },

    /** `answered`: the comment to which this one is the answer. False when it was not taken. */
    comment(post: MomentPost, text: string, answered?: MomentComment): boolean {
      if (!mayTell()) return false;
      const { did, name } = me();
      const added = services.momentsStore.addComment(post, {
        authorDid: did,
        authorName: name,
        replyToDid: answered?.authorDid,
        replyToName: answered?.authorName,
        text,
      });
      if (!added) return false;
      const { comment } = added;
      tell(post, { action: 'comment', postId: post.id, comment, postAuthorDid: post.authorDid }, true, comment);
      return true;
    },

    deletePost(post: MomentPost): void {
      if (!mayTell()) return;
      services.momentsStore.deletePost(post);
      dropPhotos(post.images);
      tell(post, { action: 'delete', postId: post.id, at: now() });
    },

    deleteComment(post: MomentPost, comment: MomentComment): void {
      if (!mayTell()) return;
      services.momentsStore.deleteComment(post, comment);
      const named = { commentId: comment.id, commentAuthorDid: comment.authorDid, postAuthorDid: post.authorDid };
      tell(post, { action: 'del_comment', postId: post.id, ...named, at: now() }, false, comment);
    },

    /** Asks friends for their posts: everybody when the user wants it, else those who can answer now. False when nobody was asked. */
    requestMomentsSync(isWanted = false): boolean {
      if (!isConnected(store.get(), services.session)) return false;
      // Friends answer the device that they heard last, in their chats as well.
      if (!isWanted && !services.otherDevice.mayTell()) return false;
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
      // Or the answers would bring back what the user has deleted meanwhile.
      void outbox.sendWaiting().then(() => {
        ownWhenAsked = ownWords();
        return fewAtOnce(AT_ONCE, dids, ask);
      });
      return dids.length > 0;
    },

    /** Resolves once it is stored: the gateway forgets it then. */
    async takeEvent(told: MomentsEvent, { senderDid, relayedAt }: Arrival): Promise<void> {
      if (told.action === 'sync_req') return void answer(senderDid, told.since);
      const event = told.action === 'sync_resp' ? { ...told, posts: withoutTakenBack(told.posts) } : told;
      const { contacts, moments } = store.get();
      const contact = findContact(contacts, senderDid);
      // Never the user's own name for them: comments travel on from here.
      const name = contact?.name.trim() || didFallbackName(senderDid);
      const sender = { did: senderDid, name, avatar: contact?.avatarRef };
      await services.momentsStore.applyRemoteEvent(event, { sender, me: me().did, at: relayedAt });
      if (event.action !== 'delete') return;
      const gone = findPost(moments.posts, { id: event.postId, authorDid: senderDid });
      if (gone) dropPhotos(gone.images);
    },

    /** With each new connection. */
    async flush(): Promise<void> {
      await outbox.flush();
      await photos.uploadAllKept();
    },

    start(): () => void {
      const leave = services.momentsStore.start();
      return () => {
        leave();
        outbox.stop();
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
