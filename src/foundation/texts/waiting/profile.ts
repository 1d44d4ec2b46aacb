import type { Rows } from '../rows';

/** The Me tab: the own profile and the settings. */
export const profile = {
  themeIntro: ['选择浅色、深色，或跟随系统。', 'Choose light or dark, or follow the system.'],
  avatarUploading: ['正在上传头像…', 'Uploading photo…'],
  accountTransfer: ['换机与恢复', 'Transfer & restore'],
  keepNumber: ['换手机，账号不变', 'Keep your number on a new phone'],
  chatBackup: ['聊天备份', 'Chat backup'],
  suggestBackup: ['建议备份', 'Backup recommended'],
  storageData: ['存储与缓存', 'Storage and cache'],
  presenceIntro: ['选择谁能看到你的在线状态。', 'Choose who sees when you are online.'],
  wallpaperDefault: ['默认', 'Default'],
  wallpaperDusk: ['暮蓝', 'Dusk'],
  wallpaperSlate: ['岩灰', 'Slate'],
  wallpaperMist: ['薄雾', 'Mist'],
  wallpaperDots: ['点纹', 'Dots'],
  soundOnSuffix: [' · 提示音开', ' · Sound on'],
  soundOffSuffix: [' · 提示音关', ' · Sound off'],
  nameRequired: ['请输入昵称', 'Please enter a name'],
  storageIntro: ['聊天记录和密钥只保存在本设备上。', 'Your chats and keys are stored only on this device.'],
  persistBtn: ['防止浏览器清理数据', 'Keep my data on this device'],
  clearMediaCache: ['清理媒体缓存', 'Clear media cache'],
  dangerWarning: [
    '本设备上的所有聊天记录和账号密钥将被永久删除，无法恢复。输入“清空”以确认。',
    'This erases all chats and account keys on this device for good. Type RESET to confirm.',
  ],
  wipeConfirmPh: ['输入“清空”', 'Type RESET'],
  wipeAll: ['清除全部数据', 'Erase everything'],
  quorIdAccount: ['QuorID 账号', 'QuorID account'],
  notifyGranted: ['已开启', 'On'],
} satisfies Rows;
