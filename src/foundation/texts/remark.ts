import type { Rows } from './rows';

/** A private name for a contact. */
export const remark = {
  title: ['联系人', 'Contact'],
  original: ['原昵称：{name}', 'Original name: {name}'],
  copied: ['账号已复制', 'Number copied'],
  copyCode: ['复制账号 {code}', 'Copy number {code}'],
  placeholder: ['备注（留空则显示原昵称）', 'Remark (leave empty to use original name)'],
} satisfies Rows;
