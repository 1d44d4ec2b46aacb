import type { Rows } from '../../foundation/texts/rows';

/** Texts about moving the account to another device, and exporting or importing its keys. */
export const accountTexts = {
  migrateTab: ['迁移', 'Transfer'],
  advancedTab: ['高级', 'Advanced'],
  migrateQrHint: [
    '用新手机扫码即可恢复账号。请勿在公共屏幕上展示。',
    'Scan with your new phone to restore the number. Do not leave this on a public screen.',
  ],
  scanMigrate: ['扫描换机二维码', 'Scan migrate QR'],
  includeHistory: ['同时迁移聊天记录', 'Also migrate chat history'],
  includeHistoryHint: [
    '文件会更大，消息在其中同样加密保存。',
    'The file gets larger. Messages are encrypted in it, too.',
  ],
  exportSocial: ['导出好友快照', 'Export friends snapshot'],
  importSocial: ['导入好友快照', 'Import friends snapshot'],
  exportedSocial: [
    '好友快照已下载（账号 {code}），请在新手机上导入。聊天记录：{history}。',
    'Friends snapshot downloaded (number {code}). Import on the new phone. Chat history: {history}.',
  ],
  exportedSocialWithHistory: ['已包含', 'included'],
  exportedSocialNoHistory: ['未包含', 'not included'],
  confirmImportSocial: [
    '这会替换本设备上的账号，并恢复好友（以及聊天记录，如有）。继续吗？',
    'This replaces the number on this device and restores friends (and chat history if present). Continue?',
  ],
  restoredSocial: ['已恢复账号 {code} 和好友，正在重新加载…', 'Restored number {code} and friends. Reloading…'],
  restoredSocialWithHistory: [
    '已恢复账号 {code}、好友和聊天记录，正在重新加载…',
    'Restored number {code}, friends, and chat history. Reloading…',
  ],
  password: ['密码（至少 8 个字符）', 'Password (min 8 characters)'],
  passwordPlaceholder: ['导出和导入用同一个密码', 'Same password for export and import'],
  random: ['随机生成', 'Random'],
  ack: [
    '我明白：丢失密码就无法打开这个文件。我只把它保存在自己的网盘或电脑里。',
    'I understand: if I lose this password I cannot open the file. Keep it in my own drive/computer only.',
  ],
  processing: ['处理中…', 'Working…'],
  generated: [
    '已生成随机密码，请立即复制保存，丢失后无法找回。',
    'Random password generated. Copy it now — there is no recovery if lost.',
  ],
  needPassword: ['请输入导出时使用的密码', 'Enter the password used when exporting'],
  confirmImport: [
    '这是旧版的账号密钥文件，不含好友列表。本设备上的聊天会被清空。继续吗？',
    'This is a legacy account-key-only file (no friends list). Local chats on this device will be cleared. Continue?',
  ],
  looksLikeBackup: [
    '这看起来是单独的聊天备份，不是迁移包。',
    'This looks like a standalone chat backup, not a transfer pack.',
  ],
  wrongFile: [
    '无法识别的文件。请选择好友快照 / 迁移包（或旧版账号密钥）。',
    'Unrecognized file. Choose a friends snapshot / transfer pack (or a legacy account key).',
  ],
  restored: ['已恢复账号 {code}，正在重新加载…', 'Restored number {code}. Reloading…'],
  badPassword: ['密码错误或文件已损坏', 'Wrong password or damaged file'],
  exportFail: ['导出失败', 'Export failed'],
  privkeyTitle: ['原始私钥（高级）', 'Raw private key (advanced)'],
  privkeyWarning: [
    '谁拿到私钥，谁就能完全控制你的账号。不要截图，也不要发给任何人。',
    'Whoever has this key controls your account. Do not take a screenshot and never send it to anyone.',
  ],
  privkeyConfirmAck: [
    '我了解风险，并已确认周围没有旁人',
    'I understand the risk and have confirmed my surroundings are private',
  ],
  ackFirst: ['请先勾选上方的确认', 'Tick the box above first'],
  clearExportedPrivkey: ['立即清除私钥', 'Clear private key now'],
  privkeyAutoCleared: ['私钥已从内存中清除', 'Private key cleared from memory'],
  exportPrivkey: ['导出私钥', 'Export Private Key'],
  copyPrivkey: ['复制私钥', 'Copy Private Key'],
  privkeyCopied: ['私钥已复制', 'Private key copied'],
  importPrivkey: ['导入助记词 / 私钥', 'Import Mnemonic / Key'],
  pastePrivkeyPlaceholder: [
    '粘贴 12 个英文单词（空格隔开）或 0x 私钥',
    'Paste 12 English words (space separated) or 0x private key',
  ],
  nicknamePlaceholder: ['设备昵称（可选）', 'Device nickname (optional)'],
  confirmImportPrivkey: [
    '导入这个助记词或私钥？同一账号会保留本地好友并重新连接；不同账号会更新本地数据。在新手机上请用好友快照恢复联系人。',
    'Import this mnemonic or private key? Same number keeps local friends and reconnects. A different number updates local data. On a new phone, use a friends snapshot to restore contacts.',
  ],
  privkeyRestored: [
    '账号和主权钱包已恢复（{code}），正在连接…',
    'Account and sovereign wallet restored ({code}), connecting…',
  ],
  faceToFaceTitle: ['面对面换机', 'Face-to-Face Migration'],
  contactsCount: ['{n} 位联系人', '{n} {n|contact|contacts}'],
  faceToFaceDesc: [
    '在旧手机上显示换机二维码，用新手机扫描，再输入配对密码，就能带走账号和好友。聊天记录会留在旧手机上。',
    'Show the migration QR here, scan it with your new phone and enter the pairing password. Your account and friends move with you, while your chats stay here.',
  ],
  orSignIn: ['也可以在新设备上用 @{id} 和密码登录。', 'Or sign in on the new device with @{id} and your password.'],
  showMigrateQr: ['显示换机二维码', 'Show Migration QR'],
  codePassword: ['配对密码', 'Pairing password'],
  codePasswordHint: ['新手机会要求输入。它只用来打开二维码。', 'The new phone asks for it. It only opens the code.'],
  wordsTitle: ['你的 12 位助记词', 'Your 12 recovery words'],
  wordsText: [
    '忘记密码时，只有它们能找回账号。请按顺序抄在纸上。',
    'If you forget your password, only these bring your account back. Write them down in order.',
  ],
  viewMnemonic: ['查看我的 12 位助记词', 'Show my 12 recovery words'],
  legacyBackupTitle: ['文件迁移', 'Transfer by file'],
  legacyBackupDesc: [
    '把账号和好友导出为加密文件，再到新手机上导入。',
    'Export your account and friends as an encrypted file, then import it on the new phone.',
  ],
  migrateDetectedExtra: ['，含 {count} 位联系人', ', with {count} {count|contact|contacts}'],
  migrateDetected: ['已识别换机信息{extra}', 'Migration beacon detected{extra}'],
  vaultPasswordMin6: [
    '请在下方输入那个账号的密码，至少 6 位',
    'Enter the password of that account below. It has at least 6 characters',
  ],
  qrPassphraseMin6: ['请先设置至少 6 个字符的配对密码', 'First choose a pairing password of at least 6 characters'],
  passphrasePh: ['输入换机配对密码', 'Enter the pairing password'],
  hide: ['隐藏', 'Hide'],
  noCamera: [
    '当前环境无法使用摄像头，请通过 HTTPS 打开，或手动粘贴 / 输入。',
    'Camera is unavailable here. Open over HTTPS, or paste / type the digits instead.',
  ],
  notSaved: ['文件没有保存。', 'The file was not saved.'],
  codeRoom: [
    '二维码只能带上 {n} 位好友，全部好友请用下方的文件迁移。',
    'The code has room for {n} friends. The file below takes all of them.',
  ],
  fullTitle: ['面对面扫码全量换机', 'Switch phones face to face'],
  fullBadge: ['推荐', 'Recommended'],
  fullText: [
    '扫码建立安全直连，完整无损同步账号、群聊与全部聊天记录',
    'One scan connects both phones and moves your account, groups and all messages',
  ],
  fullStart: ['立即开启', 'Start now'],
  vaultPrompt: ['请输入本地密码以确认是你本人', 'Enter your local password to confirm that it is you'],
  vaultPromptPh: ['注册时设置的密码', 'Chosen at sign-up'],
  savePassCard: ['保存加密通行证图片到相册', 'Save the encrypted pass card as a picture'],
  passCardTitle: ['Halvex 专属加密通行证', 'Halvex encrypted pass'],
  passCardUse: [
    '换机时从相册导入此卡片 + 输入密码即可恢复账号',
    'Import this card from your album and enter its password',
  ],
  passCardSafe: [
    'AES-256-GCM 零知识加密保护 · 无密码无法读取',
    'Protected by AES-256-GCM · unreadable without the password',
  ],
} satisfies Rows;
