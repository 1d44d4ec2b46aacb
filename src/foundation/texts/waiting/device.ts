import type { Rows } from '../rows';

/** The devices signed in to the account. */
export const device = {
  title: ['已登录设备', 'Logged-in Devices'],
  subtitle: ['管理登录此账号的设备和会话', 'Manage devices and sessions logged into this account'],
  confirmRevoke: ['确定要让这台设备退出登录吗？', 'Are you sure you want to log out this device?'],
  e2eeNote: [
    '所有设备均受端到端加密保护。已退出的设备无法接收新消息。',
    'All devices are end-to-end encrypted. Logged-out devices cannot receive new messages.',
  ],
  thisDevice: ['当前设备', 'Current Device'],
  onlineNow: ['当前在线', 'Online now'],
  lastActive: ['最近活跃', 'Last active'],
  revoke: ['退出登录', 'Log Out'],
  pairNew: ['在新设备上登录', 'Log in on New Device'],
} satisfies Rows;
