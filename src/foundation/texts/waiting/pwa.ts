import type { Rows } from '../rows';

/** Calls on the lock screen of an installed app. */
export const pwa = {
  lockTitle: ['开启锁屏来电', 'Calls on the lock screen'],
  lockDesc: [
    '开启通知后，锁屏时也能收到来电和消息提醒。',
    'Turn on notifications to hear about calls and messages while the phone is locked.',
  ],
  lockSuccess: ['锁屏提醒已开启', 'Lock screen alerts are on'],
  enabling: ['正在开启…', 'Enabling…'],
  enableAction: ['立即开启', 'Turn on'],
} satisfies Rows;
