import type { Rows } from './rows';

/** Notifications that hide what was written. */
export const notif = {
  newMessage: ['你有一条新消息', 'You have a new message'],
} satisfies Rows;
