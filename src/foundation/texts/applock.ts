import type { Rows } from './rows';

/** Texts of the lock screen, which asks for the PIN. */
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
  lockedOut: ['错误次数过多，请 {minutes} 分钟后再试', 'Too many wrong tries. Wait {minutes} min'],
  usePassword: ['忘记 PIN？用本地密码解锁', 'Forgot your PIN? Use your local password'],
  turnedOff: ['应用锁已关闭，可在“我”中重新设置 PIN', 'App lock is off. You can set a new PIN under Me'],
  passwordHint: ['输入本地密码以继续。', 'Enter your local password to continue.'],
  usePin: ['改用 PIN 解锁', 'Use your PIN instead'],
} satisfies Rows;
