/** The names under which texts travel that carry no chat message. */

/** What people's devices tell each other. */
export type PeerTag =
  | 'receipt'
  | 'delivered'
  | 'gap_closed'
  | 'typing'
  | 'react'
  | 'expire'
  | 'profile'
  | 'recall'
  | 'edit'
  | 'call'
  | 'group_meeting'
  | 'link_over'
  | 'p2p_direct'
  | 'moments';

/** Rows that the app writes for its own user. */
export type LocalTag = 'call_log' | 'sess' | 'dec_fail' | 'peer_off' | 'legacy';
