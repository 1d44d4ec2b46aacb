/** What this device knows of Moments. `momentsStore` alone changes it, and keeps it. */
import type { AppState } from '../foundation/app';
import type { Did, MediaDescriptor } from '../foundation/records';
import type { MomentPost } from '../protocol/moments';

export type MomentNotice = {
  /** The same for the same event, however often it arrives. */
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

export const COVER_THEMES = ['aurora', 'midnight', 'emerald', 'sunset'] as const;
export type CoverTheme = (typeof COVER_THEMES)[number];

export type MomentsProfile = {
  coverTheme: CoverTheme;
  /** The user's own photo, shown instead of the theme. */
  coverMedia?: MediaDescriptor;
  signature: string;
};

/** The newest posts and notices come first. */
export type MomentsState = {
  posts: readonly MomentPost[];
  notices: readonly MomentNotice[];
  profile: MomentsProfile;
  /** What is gone from the user's own album, by name. */
  deleted: readonly string[];
};

/** Stored as it stands, and shown in the user's language. */
export const FIRST_SIGNATURE = '记录生活，端到端加密仅好友可见';

export const emptyMoments: MomentsState = {
  posts: [],
  notices: [],
  profile: { coverTheme: 'aurora', signature: FIRST_SIGNATURE },
  deleted: [],
};

export const getUnreadCount = ({ moments }: Pick<AppState, 'moments'>): number =>
  moments.notices.reduce((count, { read }) => (read ? count : count + 1), 0);

declare module '../foundation/app' {
  interface AppState {
    moments: MomentsState;
  }
}
