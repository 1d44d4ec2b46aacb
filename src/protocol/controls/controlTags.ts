/** The names of all kinds of signals. By signals, apps tell each other about receipts, reactions, edits, calls and so on. */

/** Signals that the devices of different people send each other, such as receipts and calls. */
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

/** The tags of notices that the app writes into a chat for its own user. */
export type LocalTag = 'call_log' | 'sess' | 'dec_fail' | 'peer_off' | 'legacy';
