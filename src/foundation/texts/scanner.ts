import type { Rows } from './rows';

/** Texts about scanning QR codes, outside of the scanner itself. */
export const scanner = {
  title: ['扫一扫', 'Scan QR Code'],
  copySuccess: ['扫描内容已复制', 'Scanned content copied'],
  copyFail: ['无法复制扫描内容', 'This could not be copied'],
  actionJoinGroup: ['加入群聊', 'Join Group'],
  actionEnterGroup: ['进入群聊', 'Enter Group Chat'],
} satisfies Rows;
