import type { Rows } from '../../foundation/texts/rows';

/** Texts of live broadcasts, where a host speaks and others listen, in Chinese and English. */
export const liveTexts = {
  needIdentity: ['请先登录您的去中心化身份', 'Sign in to your decentralised identity first'],
  hostsOnly: [
    '🔒 QuorLive 搞钱直播间目前为特邀内测阶段，仅限领航舵手与群主发起开播。',
    '🔒 QuorLive rooms are in an invited trial: only featured hosts and group owners can start one.',
  ],
  isFull: [
    '🔒 当前直播间观众人数已达内测上限 ({n}人)，请稍后进入。',
    '🔒 This room has reached the trial’s limit of {n} listeners. Please come back later.',
  ],
  mediaFailed: ['启动媒体流失败: {reason}', 'Could not start the stream: {reason}'],
  noScreen: [
    '当前设备受系统限制暂不支持屏幕共享，请使用电脑桌面端发起',
    'This device cannot share its screen. Please start from a computer.',
  ],
  defaultTitle: ['QuorAlpha 搞钱实战连麦直播', 'QuorAlpha live trading talk'],
  title: ['QuorLive 搞钱直播间', 'QuorLive trading room'],
  badge: ['内测特许', 'Invited trial'],
  onlyHere: [
    '目前直播只在此设备上，其他人还听不到。',
    'For now the room stays on this device: nobody else can hear it.',
  ],
  live: ['正在开播', 'Live now'],
  roomOf: ['{name} 的直播', '{name}’s room'],
  host: ['主讲舵手: {name}', 'Host: {name}'],
  listeners: ['{n} 人在听', '{n} listening'],
  muted: ['已静音', 'Muted'],
  speaking: ['开麦中', 'Mic on'],
  signal: ['实时发车 SOL', 'Call SOL now'],
  listening: ['正在连麦收听中 · 免流量', 'Listening · uses no data'],
  collapse: ['收起', 'Collapse'],
  leave: ['离开', 'Leave'],
} satisfies Rows;
