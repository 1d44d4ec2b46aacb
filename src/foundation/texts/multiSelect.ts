import type { Rows } from './rows';

/** Texts of the bar that is shown while messages are selected. */
export const multiSelect = {
  selected: ['已选 {count} 条', '{count} selected'],
  forward: ['转发', 'Forward'],
  delete: ['删除', 'Delete'],
  cancel: ['取消', 'Cancel'],
  stillUploading: ['{n} 个文件还在上传，没有转发', 'Still uploading, so not forwarded: {n}'],
} satisfies Rows;
