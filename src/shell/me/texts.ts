import type { Rows } from '../../foundation/texts/rows';

export const meTexts = {
  dropPhoto: ['松手即可上传新头像', 'Let go to use it as your photo'],
  photoHint: ['QuorID: @{id} · 点击更换头像', 'QuorID: @{id} · tap to change your photo'],
  notPicture: ['请选择图片文件（PNG / JPG / WebP / HEIC）', 'Choose a picture (PNG, JPG, WebP or HEIC)'],
  advanced: ['网络诊断与高级选项', 'Diagnostics and advanced options'],
  adminConsole: ['核心治理中台', 'Core governance console'],
  adminConsoleNone: ['此版本中没有任何内容', 'There is nothing behind it in this version'],
  geekOn: ['⚡ 已激活开发者模式与极客实验室！', '⚡ Developer mode and GeekLab are on'],
  geekOff: ['🔒 开发者模式已关闭', '🔒 Developer mode is off'],
  checkUpdate: ['检查更新', 'Check for updates'],
  checking: ['检查中...', 'Checking…'],
  checkingNewest: ['正在检查最新版本...', 'Looking for the latest version…'],
  updateFound: ['发现新版本 v{version}，已打开更新窗口', 'Version {version} is here. See the update card'],
  upToDate: ['当前已是最新版本 (v{version})', 'You have the latest version (v{version})'],
  checkFailed: ['检查更新失败 ({why})', 'Could not check for updates ({why})'],
  checkFailedNetwork: ['检查更新失败，请检查网络连接', 'Could not check for updates. Check your connection'],
} satisfies Rows;
