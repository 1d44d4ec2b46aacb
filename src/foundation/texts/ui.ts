import type { Rows } from './rows';

/** Texts inside of the shared components, such as buttons. */
export const ui = {
  back: ['返回', 'Back'],
  clear: ['清空', 'Clear'],
  remove: ['移除', 'Remove'],
  showPassword: ['显示密码', 'Show password'],
  hidePassword: ['隐藏密码', 'Hide password'],
  qrTooLong: ['内容过长，无法生成二维码', 'Too long for a QR code'],
  online: ['在线', 'Online'],
  copyFail: ['复制失败，请长按手动选择', 'Copy failed — long-press to select manually'],
} satisfies Rows;
