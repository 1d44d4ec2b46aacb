import type { Rows } from './rows';

/** Texts of the strip that shows whether the app is online, and notices about the connection. */
export const network = {
  reconnected: ['网络已恢复', 'Network reconnected'],
  offlineMode: ['离线模式', 'Offline mode'],
  pendingOutbox: ['条消息待发送', 'pending outbox {n|message|messages}'],
  caughtUp: ['离线期间收到 {n} 条新消息', 'New messages while you were offline: {n}'],
  twoSessions: [
    '此账号正在 {n} 台设备上同时在线。群聊消息每台都会收到；私聊消息和通话只会送达你最后登录或最后发消息的那一台。',
    'Your account is online on {n} devices. Group messages reach each of them. Private messages and calls reach only the one that you signed in on, or wrote from, last.',
  ],
  serviceKilled: [
    '后台守护曾被系统终止 {n} 次，{hint}',
    'The system has stopped the background service (times: {n}). {hint}',
  ],
  hintBattery: [
    '请前往「我的 → 通知与保活」开启电池白名单',
    'Exempt Halvex from battery saving under Me → Notifications',
  ],
  hintAlarm: ['请前往「我的 → 通知与保活」允许精确闹钟', 'Allow exact alarms under Me → Notifications'],
  hintAutostart: [
    '请前往「我的 → 通知与保活」按机型开启自启动并锁定任务卡片',
    "Allow auto-start and lock the app's task card under Me → Notifications",
  ],
} satisfies Rows;
