import type { Rows } from '../../foundation/texts/rows';

/** Texts of the sheet for disappearing messages. */
export const expireTexts = {
  title: ['限时消息', 'Disappearing messages'],
  hint: [
    '新消息会在设定时间后从双方手机上消失。截图和转发的内容仍会保留。',
    'New messages will disappear from both phones after this time. Screenshots and forwards remain.',
  ],
  groupHint: [
    '新的群消息会在设定时间后从成员的手机上消失。截图和转发的内容仍会保留。',
    'New group messages will disappear from members’ phones after this time. Screenshots and forwards remain.',
  ],
  descOff: ['关闭（消息永久保留）', 'Off (Messages kept permanently)'],
  desc30s: ['30 秒后消失', 'Disappears in 30 seconds'],
  desc5m: ['5 分钟后消失', 'Disappears in 5 minutes'],
  desc1h: ['1 小时后消失', 'Disappears in 1 hour'],
  desc24h: ['24 小时后消失', 'Disappears in 24 hours'],
  desc7d: ['7 天后消失', 'Disappears in 7 days'],
  securityFooter: [
    '从发送时开始计时，即使对方还没有读到。',
    'The time runs from sending, even if a message has not been read yet.',
  ],
} satisfies Rows;
