import type { Rows } from './rows';

/** Texts for the timers of disappearing messages, and notices about who has changed them. */
export const expire = {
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
    '群成员开启了限时消息：之后的消息会在 {label}后从所有成员的设备上消失。截图仍会保留。',
    'A member turned on disappearing messages. Later messages will disappear from everyone’s devices after {label}. Screenshots still remain.',
  ],
  onGroupSelf: [
    '之后的群消息会在 {label}后从所有成员的设备上消失。截图仍会保留。',
    'Later messages will disappear from everyone’s devices after {label}. Screenshots still remain.',
  ],
  onPeer: [
    '对方开启了限时消息：之后的消息会在 {label}后从双方设备上消失。截图仍会保留。',
    'They turned on disappearing messages. Later messages will disappear from both devices after {label}. Screenshots still remain.',
  ],
  onSelf: [
    '之后的消息会在 {label}后从双方设备上消失。截图仍会保留。',
    'Later messages will disappear from both devices after {label}. Screenshots still remain.',
  ],
} satisfies Rows;
