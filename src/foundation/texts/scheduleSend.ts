import type { Rows } from './rows';

/** Texts of the banner in a conversation about its scheduled messages. */
export const scheduleSend = {
  pendingBanner: ['{n} 条消息定时发送', 'Scheduled messages: {n}'],
  viewQueue: ['查看', 'View'],
} satisfies Rows;
