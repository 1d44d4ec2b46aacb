import type { Rows } from '../rows';

/** Backups of the chat history, as a file and in the cloud. */
export const backup = {
  title: ['聊天记录备份', 'Chat history backup'],
  intro: [
    '可选，仅备份聊天记录。换手机请优先使用“换机与恢复”（换机二维码 + 好友快照）。此文件不含会话密钥，服务器从不保存明文。',
    'Optional history-only backup. To switch phones, prefer Transfer & restore (migrate QR + friends snapshot). This file has no session keys; the server never stores plaintext.',
  ],
  export: ['导出聊天备份', 'Export chat backup'],
  restore: ['从文件恢复', 'Restore from file'],
  wrongDid: [
    '此备份属于另一个账号。请先在“换机与恢复”中导入迁移包（或旧版账号密钥），再恢复聊天备份。',
    'This backup belongs to another number. Import a transfer pack (or legacy account key) under Transfer & restore first, then restore this chat backup.',
  ],
  generated: [
    '已生成随机备份密码，请立即保存，丢失后无法找回。',
    'Random backup password generated. Save it now — there is no recovery if lost.',
  ],
  downloaded: [
    '聊天备份已下载（{n} 条消息）。其中不含会话密钥，恢复后会重新建立加密。',
    'Chat backup downloaded ({n} messages). Session keys are not included — chats will re-handshake after restore.',
  ],
  fail: ['备份失败', 'Backup failed'],
  needPassword: ['请先输入备份密码', 'Enter the backup password first'],
  restored: [
    '聊天记录已恢复，正在重新建立加密（安全码会改变，这是正常的）。此备份之后的消息不包含在内。',
    'Chat history restored. Reconnecting encryption (safety numbers will change — that is expected). Messages sent after this backup are not included.',
  ],
  restoreFail: ['恢复失败：密码错误或文件已损坏', 'Restore failed: wrong password or damaged file'],
  nudgeStrong: [
    '你有很多消息还没有备份。手机一旦丢失，聊天记录就找不回来了。',
    'Many of your messages have no backup. If you lose this phone, they are gone.',
  ],
  nudgeSoft: ['建议备份一下最近的聊天记录。', 'It is a good time to back up your recent chats.'],
  lastRun: ['上次聊天备份：{when} · {n} 条消息 · {kb} KB', 'Last chat backup: {when} · {n} msgs · {kb} KB'],
  password: ['备份密码', 'Backup password'],
  passwordPh: ['至少 8 个字符，或点“生成”', 'At least 8 characters, or tap Generate'],
  generate: ['生成', 'Generate'],
  irrevocable: [
    '这个密码无法找回。我们不保存它，也无法重置。丢失密码，备份将永远无法读取。',
    'This password cannot be recovered. We do not store it and cannot reset it. Lost password = backup forever unreadable.',
  ],
  ack: ['我已将密码保存在安全的地方', 'I have saved this password somewhere safe'],
  processing: ['处理中…', 'Working…'],
  multiDeviceSyncDone: ['已从你的另一台设备同步联系人', 'Contacts synced from your other device'],
  passwordTooShort: ['密码至少需要 6 个字符', 'Password must be at least 6 characters'],
  passwordsMismatch: ['两次输入的密码不一致', 'Passwords do not match'],
  cloudBackupSuccess: ['加密云备份已完成', 'Encrypted cloud backup completed successfully'],
  uploadFailed: ['上传失败', 'Upload failed'],
  enterPassword: ['请输入密码', 'Enter the password'],
  noCloudBackupFound: ['没有找到云备份', 'No cloud backup found'],
  restoreSuccess: ['聊天记录已恢复', 'Chat history restored successfully'],
  cloudTitle: ['端到端加密云备份', 'End-to-End Encrypted Cloud Backup'],
  cloudSubtitle: [
    '先在本设备上加密再上传，只有你的密码能打开',
    'Encrypted here before it is uploaded. Only your password opens it',
  ],
  tabBackup: ['备份', 'Backup'],
  tabRestore: ['恢复', 'Restore'],
  lastBackup: ['上次备份', 'Last backup'],
  messages: ['消息', 'messages'],
  createHint: [
    '请设置一个强密码，没有它就无法解密数据。',
    'Set a strong password. Data cannot be decrypted without it.',
  ],
  enterBackupPassword: ['输入加密密码', 'Enter encryption password'],
  confirmBackupPassword: ['再次输入加密密码', 'Confirm encryption password'],
  encrypting: ['正在加密并上传…', 'Encrypting & uploading…'],
  btnCreate: ['创建加密备份', 'Create Encrypted Backup'],
  restoreHint: [
    '输入密码，解密并把消息合并到本设备。',
    'Enter password to decrypt and merge messages into local storage.',
  ],
  enterRestorePassword: ['输入解密密码', 'Enter decryption password'],
  decrypting: ['正在解密并同步…', 'Decrypting & syncing…'],
  btnRestore: ['解密并恢复', 'Decrypt & Restore'],
  restoreSessionReset: [
    '聊天记录已恢复，所有会话已重新安全协商。',
    'Chat history restored. All sessions safely re-negotiated.',
  ],
  cloudBackupFail: ['云备份失败，请稍后重试', 'Cloud backup failed — try again later'],
} satisfies Rows;
