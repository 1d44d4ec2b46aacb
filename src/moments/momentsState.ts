/** The state of the feed. Only `momentsStore` changes and stores it. */
import type { AppState } from '../foundation/app';
import type { Did, MediaDescriptor } from '../foundation/records';
import type { MomentPost } from '../protocol/moments';

export type MomentNotice = {
  /** The id of the notice. It is always the same for the same like or comment, so that a like that arrives twice gives one notice. */
  id: string;
  kind: 'post' | 'mention' | 'like' | 'comment';
  postId: string;
  actorDid: Did;
  actorName: string;
  actorAvatar?: MediaDescriptor;
  previewText: string;
  previewImage?: MediaDescriptor;
  createdAt: number;
  read: boolean;
};

export const COVER_PICTURE_THEMES = ['aurora', 'midnight', 'emerald', 'sunset'] as const;
export type CoverTheme = (typeof COVER_PICTURE_THEMES)[number];

export type MomentsProfile = {
  coverTheme: CoverTheme;
  /** The user's own cover picture. If set, it is shown instead of the theme. */
  coverMedia?: MediaDescriptor;
  signature: string;
};

/** The feed's posts and notices are sorted, the newest first. */
export type MomentsState = {
  posts: readonly MomentPost[];
  notices: readonly MomentNotice[];
  profile: MomentsProfile;
  /**
   * The ids of the user's own posts that were deleted, and of deleted comments and likes under their posts. `deletedName` makes these ids.
   */
  deleted: readonly string[];
};

/** The motto under the user's name, if they have not written one. It is stored in Chinese, but shown in the user's language. */
export const DEFAULT_PROFILE_MOTTO = '记录生活，端到端加密仅好友可见';

export const emptyMoments: MomentsState = {
  posts: [],
  notices: [],
  profile: { coverTheme: 'aurora', signature: DEFAULT_PROFILE_MOTTO },
  deleted: [],
};

export const getUnreadCount = ({ moments }: Pick<AppState, 'moments'>): number =>
  moments.notices.reduce((count, { read }) => (read ? count : count + 1), 0);

declare module '../foundation/app' {
  interface AppState {
    moments: MomentsState;
  }
}
