/*
 * Checks that entries stored in either language can be shown in both, and that unknown or empty
 * texts stay unchanged.
 */
import { expect, test } from 'vitest';
import { localizeAuditText } from './localizeAuditText';

// The name with $& must be copied literally, not read as a replacement pattern.
test.each([
  ['完成安全云备份（离线暂存）', 'Created E2EE Cloud Backup (Offline)'],
  ['完成安全云备份', 'Created E2EE Cloud Backup'],
  ['已添加信任设备: 我的手机 $& {name}', 'Paired device: 我的手机 $& {name}'],
  ['设备识别号: 1a2b', 'Device ID: 1a2b'],
  ['已恢复 24 条聊天记录', '24 messages recovered'],
  ['24 条聊天记录', '24 messages'],
  ['Something else', 'Something else'],
  ['', ''],
])('the entry "%s" of the security log is shown in English as "%s"', (zh, en) => {
  for (const stored of [zh, en]) {
    expect(localizeAuditText(stored, 'zh')).toBe(zh);
    expect(localizeAuditText(stored, 'en')).toBe(en);
  }
});
