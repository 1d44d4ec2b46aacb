/** Stored events keep the words with which they were written, in whatever language. This turns known ones into that of the screen. */
import type { Locale } from '../foundation/translate';

/** The longer of two that end alike comes first. What stands in braces is carried over; of `{n}` its digits. */
const FORMS = [
  { zh: '完成安全云备份', en: 'Created E2EE Cloud Backup' },
  { zh: '完成安全云备份（本地暂存）', en: 'Created E2EE Cloud Backup (Local Cache)' },
  { zh: '完成安全云备份（离线暂存）', en: 'Created E2EE Cloud Backup (Offline)' },
  { zh: '完成云备份恢复', en: 'Restored E2EE Cloud Backup' },
  { zh: '已添加信任设备: {name}', en: 'Paired device: {name}' },
  { zh: '已下线设备: {name}', en: 'Revoked device: {name}' },
  { zh: '设备识别号: {id}', en: 'Device ID: {id}' },
  { zh: '已恢复 {n} 条聊天记录', en: '{n} messages recovered' },
  { zh: '{n} 条聊天记录', en: '{n} messages' },
] as const;

/** What `text` has in the place of the braces, the empty text where there are none, or null when it is not of this form. */
function readForm(form: string, text: string): string | null {
  const [before = '', after] = form.split(/\{\w+\}/);
  if (after === undefined) return text === form ? '' : null;
  if (!text.startsWith(before) || !text.endsWith(after)) return null;
  const inside = text.slice(before.length, text.length - after.length);
  return form.includes('{n}') ? inside.replace(/\D/g, '') : inside;
}

export function localizeAuditText(text: string, locale: Locale): string {
  for (const form of FORMS) {
    const inside = readForm(form.zh, text) ?? readForm(form.en, text);
    if (inside !== null) return form[locale].replace(/\{\w+\}/, () => inside);
  }
  return text;
}
