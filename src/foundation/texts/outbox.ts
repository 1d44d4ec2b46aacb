import type { Rows } from './rows';

/** What the list of chats says of messages that wait. */
export const outbox = {
  bannerSummary: ['{n} 条消息离线待发送', '{n} {n|message|messages} pending offline'],
} satisfies Rows;
