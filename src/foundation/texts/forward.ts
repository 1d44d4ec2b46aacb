import type { Rows } from './rows';

/** Texts for choosing to whom a message is forwarded. */
export const forward = {
  title: ['转发给', 'Forward to'],
  empty: ['没有可转发的聊天', 'No other chats to forward to'],
  groupTag: ['群', 'Group'],
} satisfies Rows;
