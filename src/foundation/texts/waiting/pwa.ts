import type { Rows } from '../rows';

/** Installing the app on the home screen. */
export const pwa = {
  close: ['关闭', 'Close'],
  lockTitle: ['开启锁屏来电', 'Calls on the lock screen'],
  lockDesc: [
    '开启通知后，锁屏时也能收到来电和消息提醒。',
    'Turn on notifications to hear about calls and messages while the phone is locked.',
  ],
  lockSuccess: ['锁屏提醒已开启', 'Lock screen alerts are on'],
  enabling: ['正在开启…', 'Enabling…'],
  enableAction: ['立即开启', 'Turn on'],
  homeTitle: ['添加到主屏幕（支持锁屏来电）', 'Add to Home Screen (Lockscreen Call Privilege)'],
  homeDesc: [
    '像普通应用一样打开，锁屏时也能收到来电。',
    'Opens like any other app and can ring while your phone is locked.',
  ],
  iosStep1: ['点浏览器底部的“分享”', 'Tap Share at the bottom of the browser'],
  iosStep2: ['选择“添加到主屏幕”', 'Choose “Add to Home Screen”'],
  iosStep3: ['从主屏幕打开，并开启通知', 'Open it from the Home Screen and turn on notifications'],
  androidStep1: ['打开浏览器菜单 ⋮', 'Open the browser menu ⋮'],
  androidStep2: ['选择“安装应用”或“添加到主屏幕”', 'Choose “Install app” or “Add to Home screen”'],
} satisfies Rows;
