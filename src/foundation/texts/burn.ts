import type { Rows } from './rows';

/** Texts of the banner in a conversation with disappearing messages. */
export const burn = {
  activeTitle: ['限时消息已开启', 'Disappearing messages are on'],
  activeHint: ['消息会在到时后自动消失', 'Messages disappear when their time is up'],
  next: ['下一条 {left}', 'Next in {left}'],
  erased: ['已销毁 {n} 条', 'Erased: {n}'],
} satisfies Rows;
