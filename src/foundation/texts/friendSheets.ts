import type { Rows } from './rows';

/** Further texts of the sheets for friend requests and for adding a friend. */
export const friendSheets = {
  resend: ['重发', 'Resend'],
  nearfield: ['面对面近场碰一碰', 'Add someone next to you'],
} satisfies Rows;
