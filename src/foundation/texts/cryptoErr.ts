import type { Rows } from './rows';

/** Texts for errors of encryption, keys and encrypted files. */
export const cryptoErr = {
  prekeyNetwork: [
    '连不上服务器，无法开始加密（请检查网络 / HTTPS）',
    'Could not reach the server to start encryption (check network / HTTPS)',
  ],
  peerNoKeys: [
    '对方尚未发布加密密钥。消息已留在本设备，请稍后安全重试',
    'They have not published encryption keys yet. Message kept on this device — retry securely later',
  ],
  prekeyHttp: ['无法开始加密（错误 {status}{detail}）', 'Could not start encryption (error {status}{detail})'],
  prekeyRate: ['加密查询过于频繁，请稍后再试', 'Too many encryption lookups — try again shortly'],
  engineMissing: ['加密引擎未就绪，请刷新后重试', 'Crypto engine not ready — refresh and try again'],
  decryptFail: ['密码错误，或文件已损坏', 'Wrong password, or the file is damaged'],
  encryptFail: ['加密失败，请稍后重试', 'Encryption failed — try again shortly'],
  passphraseShort: ['密码至少需要 8 个字符', 'Password must be at least 8 characters'],
  notAccountKey: ['这不是账号迁移密钥文件', 'This is not an account transfer key file'],
  invalidLength: ['文件格式不正确', 'File format looks invalid'],
  serializeFail: ['数据无法解析', 'Could not parse the data'],
  hkdfFail: ['密钥派生失败', 'Key derivation failed'],
  signatureInvalid: ['签名校验失败', 'Signature check failed'],
  duplicateMessage: ['已忽略重复消息', 'Duplicate message ignored'],
  skipExceeded: ['跳过的消息过多，请重建会话', 'Too many skipped messages — rebuild the session'],
  noSession: ['加密会话尚未建立', 'Encrypted session is not established'],
  kemFail: ['抗量子密钥运算失败', 'Post-quantum key operation failed'],
  suiteMismatch: ['加密套件不一致，不允许降级', 'Crypto suite mismatch — downgrade is not allowed'],
  badJson: ['文件内容不是有效的备份', 'File content is not a valid backup'],
  leaderTimeout: ['主窗口的加密引擎没有响应（超时）', 'Leader crypto worker did not respond (timeout)'],
} satisfies Rows;
