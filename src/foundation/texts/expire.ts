import type { Rows } from './rows';

/** The timer after which messages disappear. */
export const expire = {
  title: ['限时消息', 'Disappearing messages'],
  hint: [
    '新消息会在设定时间后从双方手机上消失。截图和转发的内容仍会保留。',
    'New messages will disappear from both phones after this time. Screenshots and forwards remain.',
  ],
  groupHint: [
    '新的群消息会在设定时间后从成员的手机上消失。截图和转发的内容仍会保留。',
    'New group messages will disappear from members’ phones after this time. Screenshots and forwards remain.',
  ],
  off: ['关闭', 'Off'],
  sec: ['{n} 秒', '{n} sec'],
  min: ['{n} 分钟', '{n} min'],
  hour: ['{n} 小时', '{n} hr'],
  day: ['1 天', '1 day'],
  days: ['{n} 天', '{n} days'],
  offGroupPeer: [
    '群成员关闭了限时消息，之后的消息会保留。',
    'A member turned off disappearing messages. Later messages will stay.',
  ],
  offGroupSelf: [
    '你关闭了限时消息，之后的群消息会保留。',
    'You turned off disappearing messages. Later group messages will stay.',
  ],
  offPeer: [
    '对方关闭了限时消息，之后的消息会保留。',
    'They turned off disappearing messages. Later messages will stay.',
  ],
  offSelf: ['你关闭了限时消息，之后的消息会保留。', 'You turned off disappearing messages. Later messages will stay.'],
  onGroupPeer: [
    '群成员开启了限时消息：之后的消息会在 {label} 后从所有成员的设备上消失。截图仍会保留。',
    'A member turned on disappearing messages. Later messages will disappear from everyone’s devices after {label}. Screenshots still remain.',
  ],
  onGroupSelf: [
    '之后的群消息会在 {label} 后从所有成员的设备上消失。截图仍会保留。',
    'Later messages will disappear from everyone’s devices after {label}. Screenshots still remain.',
  ],
  onPeer: [
    '对方开启了限时消息：之后的消息会在 {label} 后从双方设备上消失。截图仍会保留。',
    'They turned on disappearing messages. Later messages will disappear from both devices after {label}. Screenshots still remain.',
  ],
  onSelf: [
    '之后的消息会在 {label} 后从双方设备上消失。截图仍会保留。',
    'Later messages will disappear from both devices after {label}. Screenshots still remain.',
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
