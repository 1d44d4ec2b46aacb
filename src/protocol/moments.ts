/** Posts of the Moments feed with likes and comments, as they are stored and as friends send them. */
import {
  readDid,
  readFields,
  readFilledText,
  readLine,
  readList,
  readOneOf,
  readText,
  readTime,
  readTrimmed,
} from '../foundation/readers';
import type { Did, MediaDescriptor, Time } from '../foundation/records';
import { readMediaDescriptor } from './media';

export type MomentLike = { did: Did; name: string; createdAt: Time };

export type MomentComment = {
  id: string;
  authorDid: Did;
  authorName: string;
  replyToDid?: Did;
  replyToName?: string;
  text: string;
  createdAt: Time;
};

export type MomentVisibility = 'all' | 'private' | 'include' | 'exclude';

export type MomentPost = {
  id: string;
  authorDid: Did;
  authorName: string;
  authorAvatar?: MediaDescriptor;
  text: string;
  images: MediaDescriptor[];
  location?: string;
  visibility: MomentVisibility;
  /**
   * `visibleDids` lists the only friends who can see the post; `excludedDids` lists friends who cannot. Only the author may know this, so
   * both lists stay on the author's device.
   */
  visibleDids?: Did[];
  excludedDids?: Did[];
  reminderDids?: Did[];
  likes: MomentLike[];
  comments: MomentComment[];
  createdAt: Time;
};

const MAX_POST_FIELD_LENGTHS = { id: 64, name: 32, text: 2_000, comment: 500, location: 60 };
const MAX_IMAGES_PER_POST = 9;
/** If a post mentions more friends than this, the further ones are ignored when it is read. */
const IGNORE_MENTIONS_IN_POST_AFTER_NUMBER = 30;
/** If a friend's device sends a post with more likes than this, the further ones are ignored. The same limit applies to comments. */
export const MAX_LIKES_OR_COMMENTS_SENT_WITH_POST = 100;

const readAuthorName = (value: unknown) => readLine(value, MAX_POST_FIELD_LENGTHS.name) ?? 'QuorUser';
export const readMomentTime = (value: unknown): Time => readTime(value) ?? Date.now();

export const parseMomentImages = (value: unknown): MediaDescriptor[] =>
  readList(value, MAX_IMAGES_PER_POST, readMediaDescriptor) ?? [];

export const parseMomentLikes = (value: unknown, most = MAX_LIKES_OR_COMMENTS_SENT_WITH_POST): MomentLike[] =>
  readList(value, most, (entry) => {
    const like = readFields(entry);
    const did = readDid(like?.did);
    return like && did ? { did, name: readAuthorName(like.name), createdAt: readMomentTime(like.createdAt) } : null;
  }) ?? [];

export function parseMomentComment(value: unknown): MomentComment | null {
  const comment = readFields(value);
  const [id, text] = [
    readText(comment?.id, MAX_POST_FIELD_LENGTHS.id),
    readFilledText(comment?.text, MAX_POST_FIELD_LENGTHS.comment),
  ];
  if (!comment || id === undefined || text === undefined) return null;
  return {
    id,
    authorDid: readDid(comment.authorDid) ?? '',
    authorName: readAuthorName(comment.authorName),
    replyToDid: readDid(comment.replyToDid),
    replyToName: readLine(comment.replyToName, MAX_POST_FIELD_LENGTHS.name),
    text,
    createdAt: readMomentTime(comment.createdAt),
  };
}

export const parseMomentComments = (value: unknown, most = MAX_LIKES_OR_COMMENTS_SENT_WITH_POST): MomentComment[] =>
  readList(value, most, parseMomentComment) ?? [];

/**
 * Reads a post from a friend's app. `withInteractions` also reads its likes and comments. A new post has none, so they are only read when
 * the author's app was asked for its posts.
 */
export function parseMomentPost(value: unknown, withInteractions: boolean): MomentPost | null {
  const post = readFields(value);
  const [id, authorDid] = [readFilledText(post?.id, MAX_POST_FIELD_LENGTHS.id), readDid(post?.authorDid)];
  if (!post || !id || !authorDid) return null;
  return {
    id,
    authorDid,
    authorName: readAuthorName(post.authorName),
    authorAvatar: readMediaDescriptor(post.authorAvatar) ?? undefined,
    text: readText(post.text, MAX_POST_FIELD_LENGTHS.text) ?? '',
    images: parseMomentImages(post.images),
    location: readTrimmed(post.location, MAX_POST_FIELD_LENGTHS.location),
    visibility: readOneOf(post.visibility, ['include', 'exclude', 'private']) ?? 'all',
    reminderDids: readList(post.reminderDids, Number.POSITIVE_INFINITY, readDid)?.slice(
      0,
      IGNORE_MENTIONS_IN_POST_AFTER_NUMBER,
    ),
    likes: withInteractions ? parseMomentLikes(post.likes) : [],
    comments: withInteractions ? parseMomentComments(post.comments) : [],
    createdAt: readMomentTime(post.createdAt),
  };
}

/** Reads a post from this device's own storage, with its audience and with all likes and comments. */
export function parseStoredMoment(value: unknown): MomentPost | null {
  const post = parseMomentPost(value, false);
  const { likes, comments, visibleDids, excludedDids } = readFields(value) ?? {};
  const everything = Number.POSITIVE_INFINITY;
  return (
    post && {
      ...post,
      visibleDids: readList(visibleDids, everything, readDid),
      excludedDids: readList(excludedDids, everything, readDid),
      likes: parseMomentLikes(likes, everything),
      comments: parseMomentComments(comments, everything),
    }
  );
}
