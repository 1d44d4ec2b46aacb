/** Translates stored entries of the security log, which are always in Chinese. */
import type { Locale } from '../foundation/translate';

/**
 * All texts of the security log in both languages. Names in braces stand for words that are copied from the stored log entry. For `{n}`,
 * only digits are copied.
 */
const SECURITY_LOG_TEXT_TRANSLATIONS = [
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

/**
 * Compares an entry of the security log with a known text. Returns the words of the entry that stand in place of the braces. Returns an
 * empty text if the known text has no braces, and null if the entry does not match.
 */
function matchForm(form: string, text: string): string | null {
  const [before = '', after] = form.split(/\{\w+\}/);
  if (after === undefined) return text === form ? '' : null;
  if (!text.startsWith(before) || !text.endsWith(after)) return null;
  const inside = text.slice(before.length, text.length - after.length);
  return form.includes('{n}') ? inside.replace(/\D/g, '') : inside;
}

export function localizeAuditText(text: string, locale: Locale): string {
  for (const form of SECURITY_LOG_TEXT_TRANSLATIONS) {
    const inside = matchForm(form.zh, text) ?? matchForm(form.en, text);
    if (inside !== null) return form[locale].replace(/\{\w+\}/, () => inside);
  }
  return text;
}
