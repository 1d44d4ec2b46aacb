import type { Rows } from './rows';

/** What the friend requests and the add-friend sheet say besides. */
export const friendSheets = {
  resend: ['重发', 'Resend'],
  nearfield: ['面对面近场碰一碰', 'Add someone next to you'],
} satisfies Rows;
