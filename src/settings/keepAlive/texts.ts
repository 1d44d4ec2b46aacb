import type { Rows } from '../../foundation/texts/rows';

/** Texts about the phone's background service. */
export const keepAliveTexts = {
  title: ['后台保活通道', 'Background Keep-Alive Channel'],
  desc: ['保持低功耗加密连接，锁屏时也能提醒你', 'Maintains low-power encrypted connection for lockscreen alerts'],
  statusRunning: ['运行中', 'Running'],
  statusStopped: ['已停止', 'Stopped'],
  refusedStart: ['系统没有启动后台服务', 'The phone did not start the service'],
  refusedStop: ['系统没有停止后台服务', 'The phone did not stop the service'],

  health: ['保活健康度诊断', 'How the service fares'],
  channel: ['守护通道', 'Connection'],
  connected: ['已直连网关', 'Connected to the gateway'],
  waiting: ['等待重连', 'Waiting'],
  lastHeartbeat: ['最近心跳', 'Last heartbeat'],
  noHeartbeat: ['等待首次心跳', 'Waiting for the first'],
  secondsAgo: ['{n} 秒前', '{n} s ago'],
  minutesAgo: ['{n} 分钟前', '{n} min ago'],
  hoursAgo: ['{n} 小时前', '{n} h ago'],
  dozePeriod: ['灭屏心跳周期', 'Period with the screen off'],
  seconds: ['{n} 秒', '{n} s'],
  killed: ['系统异常终止', 'Stopped by the system'],
  times: ['{n} 次', '{n}×'],
  authFail: [
    '守护凭证异常（{why}），请关闭再开启上方开关刷新连接',
    'The gateway refused the service ({why}). Turn the switch above off and on again',
  ],
  killAlert: [
    '检测到后台曾被系统终止 {n} 次，建议确认下方第 3、4 步设置',
    'The system has stopped the service (times: {n}). Check steps 3 and 4 below',
  ],
  understood: ['知道了', 'Got it'],

  wizard: ['{brand} 保活向导', 'Keep it running: {brand}'],
  essentialsReady: [
    '系统必选项已就绪，建议核对自启动与锁定任务',
    'What the system needs is set. Check auto-start and the task lock as well',
  ],
  essentialsMissing: ['还有系统关键权限未开启，请逐项完成', 'The system still lacks permissions. Go through the steps'],
  expand: ['展开', 'Show'],
  collapse: ['收起', 'Hide'],
  battery: ['电池优化白名单', 'No battery optimisation'],
  batteryReady: ['已设为后台无限制，锁屏不会被系统立刻休眠', 'The system does not put the service to sleep'],
  batteryMissing: [
    '未开启：锁屏几分钟后网络会被系统切断导致收信延迟',
    'Off: minutes after the screen locks the system cuts the connection, and messages come late',
  ],
  on: ['已开启', 'On'],
  turnOn: ['去开启', 'Turn on'],
  alarm: ['精确闹钟定时唤醒', 'Exact alarms'],
  alarmReady: [
    '已授权，息屏每 75 秒准时心跳维持网关连接',
    'Allowed: with the screen off, a heartbeat every 75 s keeps the connection',
  ],
  alarmMissing: [
    '未授权：息屏后闹钟会被延后至 9 分钟以上',
    'Not allowed: with the screen off, alarms come more than 9 minutes late',
  ],
  allowed: ['已授权', 'Allowed'],
  allow: ['去授权', 'Allow'],
  autoStart: ['自启动与后台运行', 'Auto-start and background use'],
  openSettings: ['去设置', 'Settings'],
  lockTask: ['锁定最近任务卡片', 'Lock the card among recent apps'],
  notifications: ['系统通知权限', 'Notification settings'],
  appDetails: ['应用权限详情', 'App permissions'],
} satisfies Rows;
