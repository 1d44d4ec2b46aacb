/** The names under which texts travel that carry no chat message. */

/**
 * What people's devices tell each other. With `isNews` a kind is to its reader like a message: it stands in the conversation,
 * counts as unread, alerts, and wakes whoever is away. Any other only changes what is there.
 */
export const peerTags = {
  receipt: { isNews: false },
  delivered: { isNews: false },
  typing: { isNews: false },
  react: { isNews: false },
  expire: { isNews: false },
  profile: { isNews: false },
  recall: { isNews: false },
  edit: { isNews: false },
  // Not every one of these is news. Their features say which, and alert by themselves.
  call: { isNews: false },
  group_meeting: { isNews: false },
  p2p_direct: { isNews: false },
  moments: { isNews: false },
} as const satisfies Record<string, { isNews: boolean }>;

export type PeerTag = keyof typeof peerTags;
export type NewsTag = { [T in PeerTag]: (typeof peerTags)[T]['isNews'] extends true ? T : never }[PeerTag];

/** Rows that the app writes for its own user. */
export type LocalTag = 'call_log' | 'sess' | 'dec_fail' | 'peer_off' | 'legacy';

export const isNews = (control: { kind: string } | null | undefined): boolean =>
  control != null && Object.hasOwn(peerTags, control.kind) && peerTags[control.kind as PeerTag].isNews;
