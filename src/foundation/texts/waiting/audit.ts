import type { Rows } from '../rows';

/** The log of security events on this device. */
export const audit = {
  title: ['安全活动记录', 'Security Activity Log'],
  subtitle: [
    '仅保存在本设备上，用于记录敏感的安全与登录事件',
    'Saved only on this device to record sensitive security and login events',
  ],
  confirmClear: [
    '确定要清空本设备上的全部安全记录吗？此操作无法撤销。',
    'Are you sure you want to clear all local security records? This cannot be undone.',
  ],
  filterAuth: ['登录与锁定', 'Login & Lock'],
  filterBackup: ['备份', 'Backup'],
  filterDevice: ['设备', 'Devices'],
  empty: ['还没有安全活动记录', 'No security activities recorded'],
  clear: ['清空记录', 'Clear Records'],
} satisfies Rows;
