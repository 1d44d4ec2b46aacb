import type { Rows } from './rows';

/** Texts of the view that shows how a message was encrypted. */
export const cryptoInspector = {
  title: ['消息安全详情', 'Message security'],
  pfsGuaranteed: ['端到端加密，每条消息单独保护', 'End-to-end encrypted, each message on its own'],
  peer: ['聊天对象', 'Chat with'],
  ratchetEpoch: ['独立密钥', 'Separate key'],
  cipherSuite: ['加密算法', 'Encryption'],
  burnActive: ['限时消息', 'Disappearing message'],
  burnInactive: ['没有时限', 'No time limit'],
  inspectBtn: ['查看消息安全详情', 'See how this message is protected'],
  guarded: ['安全守护中', 'Protected'],
  encryptedHere: ['发出前已在本设备加密', 'Encrypted on this device before it was sent'],
  decryptedHere: ['已在本设备解密', 'Decrypted on this device'],
  notSentYet: ['尚未发出，发出前会在本设备加密', 'Not sent yet; it is encrypted on this device before it leaves'],
  unreadable: ['未能在本设备解密', 'Could not be decrypted on this device'],
  notEncrypted: ['这条消息没有加密', 'This message was not encrypted'],
  attention: ['请注意', 'Take care'],
  notVerified: ['尚未核对', 'Not compared yet'],
  verifiedOn: ['已于 {date} 核对', 'Compared on {date}'],
  expiresOn: ['{time} 自动删除', 'Erased on {time}'],
  noExpiry: ['保留到你删除为止', 'It stays until you delete it'],
} satisfies Rows;
