import type { Rows } from './rows';

/** How one message was protected. */
export const cryptoInspector = {
  title: ['消息安全详情', 'Message security'],
  pfsGuaranteed: ['端到端加密，每条消息单独保护', 'End-to-end encrypted, each message on its own'],
  peer: ['聊天对象', 'Chat with'],
  ratchetEpoch: ['独立密钥', 'Separate key'],
  cipherSuite: ['加密算法', 'Encryption'],
  digest: ['消息指纹', 'Message fingerprint'],
  burnActive: ['限时消息', 'Disappearing message'],
  burnInactive: ['仅存本机', 'Stored only here'],
  copyProof: ['复制安全证明', 'Copy security proof'],
  copiedProof: ['已复制', 'Copied'],
  inspectBtn: ['查看消息安全详情', 'See how this message is protected'],
  friend: ['好友', 'Friend'],
  guarded: ['安全守护中', 'Protected'],
  ratchetDetail: [
    '第 {epoch} 组 · 第 {step} 次对话（每条消息独立加密，防截获破解）',
    'Group {epoch} · message {step} (each one has its own key, so intercepting one opens no other)',
  ],
  cipherDetail: [
    '新一代高强度加密算法全面护航，无惧超级计算机破解',
    'A new generation of strong encryption that even quantum computers should not break',
  ],
  burnActiveDetail: ['到期后立即从存储深度粉碎擦除，彻底不留痕迹', 'Erased from storage as soon as its time is up'],
  burnInactiveDetail: [
    '仅保存在本机私密数据库中，未上传第三方服务器',
    'Kept only in the private database on this device, never uploaded to a third party',
  ],
} satisfies Rows;
