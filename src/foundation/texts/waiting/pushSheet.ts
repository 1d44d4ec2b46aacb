import type { Rows } from '../rows';

/** The offer to turn on notifications. */
export const pushSheet = {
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
