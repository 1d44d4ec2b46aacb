import type { Rows } from './rows';

/** Texts for moving the account to another phone, and for exporting or importing its keys. */
export const account = {
  importFail: ['导入失败', 'Import failed'],
  softReconnectMsg: [
    '账号已恢复，正在重新建立加密连接。',
    'Account restored. Encrypted connections are being set up again.',
  ],
  hardReconnectMsg: [
    '账号已恢复到新设备，安全码已改变。需要时请与对方重新核对。',
    'Account restored on a new device, so the safety number has changed. Compare it again if you want to be sure.',
  ],
  badPrivkey: [
    '助记词或私钥无效，请检查 12 个单词或十六进制格式。',
    'Invalid mnemonic or private key. Please check the 12 words or hex format.',
  ],
  confirmMigrateScan: ['把这个账号迁移到新设备？', 'Migrate this account to the new device?'],
  migratingNotice: ['正在传输加密数据…', 'Transferring encrypted data…'],
  migrateSuccess: ['账号迁移完成', 'Account migration completed'],
  passphraseMin6: ['配对密码至少需要 6 个字符', 'The pairing password needs at least 6 characters'],
  badPassphrase: ['换机配对密码错误，解密失败', 'Wrong pairing password — the QR code could not be opened'],
  inputMigratePassphrase: [
    '请输入加密换机二维码的配对解密密码',
    'Enter the pairing password of this encrypted migration QR',
  ],
} satisfies Rows;
