import type { Rows } from './rows';

/** What an open conversation says of messages that are sent later. */
export const scheduleSend = {
  pendingBanner: ['{n} 条消息定时发送', 'Scheduled messages: {n}'],
  viewQueue: ['查看', 'View'],
} satisfies Rows;
