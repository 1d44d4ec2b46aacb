/** Posts of the Moments feed with their likes and comments, as they are kept and as they arrive from friends. */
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
  /** The audience is the author's secret: both lists stay on the author's device. */
  visibleDids?: Did[];
  excludedDids?: Did[];
  reminderDids?: Did[];
  likes: MomentLike[];
  comments: MomentComment[];
  createdAt: Time;
};

const MAX_LENGTH = { id: 64, name: 32, text: 2_000, comment: 500, location: 60 };
const MAX_IMAGES = 9;
const MAX_REMINDERS = 30;
/** Likes or comments of one post in an answer: whoever reads it takes the first ones. */
export const MAX_INTERACTIONS = 100;

const readAuthorName = (value: unknown) => readLine(value, MAX_LENGTH.name) ?? 'QuorUser';
export const readMomentTime = (value: unknown): Time => readTime(value) ?? Date.now();

export const parseMomentImages = (value: unknown): MediaDescriptor[] =>
  readList(value, MAX_IMAGES, readMediaDescriptor) ?? [];

export const parseMomentLikes = (value: unknown, most = MAX_INTERACTIONS): MomentLike[] =>
  readList(value, most, (entry) => {
    const like = readFields(entry);
    const did = readDid(like?.did);
    return like && did ? { did, name: readAuthorName(like.name), createdAt: readMomentTime(like.createdAt) } : null;
  }) ?? [];

export function parseMomentComment(value: unknown): MomentComment | null {
  const comment = readFields(value);
  const [id, text] = [readText(comment?.id, MAX_LENGTH.id), readFilledText(comment?.text, MAX_LENGTH.comment)];
  if (!comment || id === undefined || text === undefined) return null;
  return {
    id,
    authorDid: readDid(comment.authorDid) ?? '',
    authorName: readAuthorName(comment.authorName),
    replyToDid: readDid(comment.replyToDid),
    replyToName: readLine(comment.replyToName, MAX_LENGTH.name),
    text,
    createdAt: readMomentTime(comment.createdAt),
  };
}

export const parseMomentComments = (value: unknown, most = MAX_INTERACTIONS): MomentComment[] =>
  readList(value, most, parseMomentComment) ?? [];

/** Likes and comments are taken only where the author sends them, never with a new post. */
export function parseMomentPost(value: unknown, withInteractions: boolean): MomentPost | null {
  const post = readFields(value);
  const [id, authorDid] = [readFilledText(post?.id, MAX_LENGTH.id), readDid(post?.authorDid)];
  if (!post || !id || !authorDid) return null;
  return {
    id,
    authorDid,
    authorName: readAuthorName(post.authorName),
    authorAvatar: readMediaDescriptor(post.authorAvatar) ?? undefined,
    text: readText(post.text, MAX_LENGTH.text) ?? '',
    images: parseMomentImages(post.images),
    location: readTrimmed(post.location, MAX_LENGTH.location),
    visibility: readOneOf(post.visibility, ['include', 'exclude', 'private']) ?? 'all',
    reminderDids: readList(post.reminderDids, Number.POSITIVE_INFINITY, readDid)?.slice(0, MAX_REMINDERS),
    likes: withInteractions ? parseMomentLikes(post.likes) : [],
    comments: withInteractions ? parseMomentComments(post.comments) : [],
    createdAt: readMomentTime(post.createdAt),
  };
}

/** As its own device keeps it: with its audience, and with every word under it. */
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
