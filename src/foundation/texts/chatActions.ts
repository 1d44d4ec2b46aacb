import type { Rows } from './rows';

/** The sheet of things to send beside text. */
export const chatActions = {
  sheetTitle: ['发送', 'Send'],
  image: ['图片', 'Photos'],
  file: ['加密文件', 'Encrypted File'],
  location: ['位置', 'Share Location'],
  card: ['名片', 'Contact Card'],
} satisfies Rows;
