import type { Rows } from '../../foundation/texts/rows';

export { companionTexts } from './companions/texts';

/** Texts about the devices that are signed in to the account. */
export const deviceTexts = {
  title: ['已登录设备', 'Logged-in Devices'],
  subtitle: ['管理登录此账号的设备和会话', 'Manage devices and sessions logged into this account'],
  confirmRevoke: ['确定要让这台设备退出登录吗？', 'Are you sure you want to log out this device?'],
  e2eeNote: ['所有设备均受端到端加密保护。', 'All devices are end-to-end encrypted.'],
  listNote: [
    '此列表只保存在本设备上。移除一台设备不会让它真正退出登录。',
    'This list is kept on this device only. Removing a device does not sign it out there.',
  ],
  othersOnline: ['此账号现在还在其他 {n} 台设备上在线。', 'Other devices online with this account right now: {n}.'],
  thisDevice: ['当前设备', 'Current Device'],
  onlineNow: ['当前在线', 'Online now'],
  lastActive: ['最近活跃', 'Last active'],
  minutesAgo: ['{n} 分钟前', '{n} min ago'],
  hoursAgo: ['{n} 小时前', '{n} h ago'],
  daysAgo: ['{n} 天前', '{n} d ago'],
  revoke: ['退出登录', 'Log Out'],
  pairNew: ['在新设备上登录', 'Log in on New Device'],
  section: ['登录设备与安全', 'Devices and security'],
  sectionValue: ['多端同步', 'Sync'],
  scanToSync: ['多端扫码同步', 'Scan to sync devices'],
} satisfies Rows;
