import type { Rows } from './rows';

/** Text of the banner above the chat list about messages that wait to be sent. */
export const outbox = {
  bannerSummary: ['{n} 条消息离线待发送', '{n} {n|message|messages} pending offline'],
} satisfies Rows;
