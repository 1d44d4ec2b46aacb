import type { Rows } from '../foundation/texts/rows';

/** Texts that say whether turning notifications on or off has worked, and why not. */
export const pushTexts = {
  swMissing: ['通知服务未启动，请刷新后重试', 'Notification worker did not start — refresh and try again'],
  swReplaced: [
    '通知服务被浏览器替换，请刷新后重试',
    'Notification worker was replaced by the browser — refresh and try again',
  ],
  swTimeout: ['通知服务超时，请刷新后重试', 'Notification worker timed out — refresh and try again'],
  swFail: ['通知服务启动失败，请刷新后重试', 'Notification worker failed to start — refresh and try again'],
  enableTimeout: ['操作超时，请刷新后重试', 'Timed out — refresh and try again'],
  enableFail: ['开启失败', 'Could not enable'],
  unsupported: [
    '当前环境不支持网页推送（需要 HTTPS；iPhone 需先添加到主屏幕）',
    'Web Push is not supported here (needs HTTPS; iPhone must be on the Home Screen)',
  ],
  iosHome: [
    '在 iPhone 上，请先把 Tillwick 添加到主屏幕，再开启通知',
    'On iPhone, add Tillwick to the Home Screen first, then enable notifications',
  ],
  permDenied: ['通知权限被拒绝，请在系统设置中开启', 'Notification permission denied — enable it in system settings'],
  permMissing: ['未获得通知权限', 'Notification permission not granted'],
  vapidTimeout: ['获取通知密钥超时，请检查网络', 'Timed out fetching notification key — check you are online'],
  noVapid: ['服务器未提供推送公钥（VAPID）', 'Gateway did not provide a VAPID public key'],
  emptyVapid: ['推送公钥（VAPID）为空', 'VAPID public key is empty'],
  browserSubTimeout: [
    '浏览器订阅超时。如果刚刷新过页面，请再试一次',
    'Browser subscription timed out. If you just refreshed, try once more',
  ],
  registerTimeout: ['向服务器注册超时', 'Timed out registering with the server'],
  needOnline: ['请先连接网络，再开启通知', 'Connect to the network before enabling notifications'],
  rateLimited: ['推送注册过于频繁，请稍后再试', 'Push registration is rate-limited — try again shortly'],
  subscribeFail: ['订阅失败', 'Subscription failed'],
  subscribeFailDetail: ['订阅失败：{detail}', 'Subscription failed: {detail}'],
  on: ['已开启', 'On'],
  unsupportedShort: ['当前环境不支持', 'Not supported here'],
  needHome: ['请先添加到主屏幕', 'Add to Home Screen first'],
  systemOff: ['已被系统禁止', 'Blocked by the system'],
  off: ['已关闭', 'Off'],
  refused: ['网关暂未接受，正在重试', 'Refused by the gateway, trying again'],
  fcmSynced: ['FCM 离线推送已同步', 'FCM offline synced'],
  fcmRegistered: ['FCM 离线推送已注册', 'FCM offline push registered'],
  fcmUnavailable: [
    'Google Play 服务不可用（离线推送已停用）',
    'Google Play Services unavailable (offline push disabled)',
  ],
  fcmError: ['FCM 组件出错', 'FCM component error'],
  sampleBody: ['通知已开启，新消息会在这里提醒你', 'Notifications enabled, new messages will alert here'],
  channelMessages: ['消息通知', 'Message Notifications'],
  channelCalls: ['来电', 'Incoming Calls'],
} satisfies Rows;

/** Texts of the sheet that offers to turn on notifications. */
export const pushSheetTexts = {
  title: ['开启通知', 'Enable notifications'],
  body: [
    '有新消息和来电时及时提醒你。推送中不含消息内容。',
    'Hear about new messages and calls right away. Pushes never carry what was written.',
  ],
  later: ['暂不开启', 'Not now'],
  enable: ['开启', 'Enable'],
  enabling: ['正在开启…', 'Enabling…'],
  needOnline: ['请先连接网络，再开启通知', 'Connect to the network first, then enable notifications'],
  fail: ['开启失败', 'Could not enable'],
} satisfies Rows;
