import type { Rows } from '../rows';

/** The banner of a group whose messages disappear. */
export const burn = {
  activeTitle: ['阅后即焚已开启', 'Disappearing messages are on'],
  activeHint: ['消息会在到时后自动消失', 'Messages disappear when their time is up'],
  secondsLeft: ['微纪元 {n}s', '{n}s left'],
  cycles: ['已销毁 {n} 纪元', 'Rounds erased: {n}'],
} satisfies Rows;
