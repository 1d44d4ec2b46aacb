import type { Rows } from './rows';

/** Texts of the screen that welcomes people and is shown while the app starts. */
export const splash = {
  createIdentity: ['创建主权去中心化身份', 'Create your identity'],
  syncing: ['正在同步最新消息...', 'Syncing your latest messages…'],
  connecting: ['正在安全连接...', 'Connecting securely…'],
  enter: ['开启主权加密通讯', 'Start encrypted messaging'],
  badge: ['私密安全 • 唯你掌控', 'Private & secure • Yours alone'],
  retry: ['重试连接', 'Try again'],
  autoEnter: ['点击或 3 秒后自动进入', 'Tap, or wait 3 seconds'],
  slide1Title: ['私密安全，仅彼此可见', 'Private, just between you'],
  slide1Desc: [
    '端到端加密保护每条消息与通话，除了您和对方，任何第三方都无法读取',
    'Every message and call is end-to-end encrypted. Nobody but the two of you can read or hear it',
  ],
  slide1Badge: ['全程私密', 'Always private'],
  slide2Title: ['安全备份，永不丢失', 'Backed up, never lost'],
  slide2Desc: [
    '支持安全备份与扫码换机，更换手机轻松找回账号与好友',
    'Secure backups and a quick scan bring your account and friends to a new phone',
  ],
  slide2Badge: ['安全备份', 'Secure backup'],
  slide3Title: ['即时畅聊，丝滑省电', 'Instant chat, easy on the battery'],
  slide3Desc: [
    '消息秒级送达，无需耗电常驻后台，轻盈流畅无打扰',
    'Messages arrive within seconds, without draining your battery in the background',
  ],
  slide3Badge: ['极速流畅', 'Fast and smooth'],
} satisfies Rows;
