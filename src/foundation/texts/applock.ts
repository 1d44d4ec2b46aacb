import type { Rows } from './rows';

/** The lock in front of the app. */
export const applock = {
  title: ['应用已锁定', 'App locked'],
  hint: [
    '输入 PIN 继续。它只锁定屏幕，不是保险箱。',
    'Enter your PIN to continue. This only locks the screen — not a vault.',
  ],
  pinPh: ['4–6 位数字', '4–6 digits'],
  unlocking: ['正在解锁…', 'Unlocking…'],
  unlock: ['解锁', 'Unlock'],
  wrong: ['PIN 错误', 'Wrong PIN'],
} satisfies Rows;
