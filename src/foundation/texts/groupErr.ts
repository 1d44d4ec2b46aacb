import type { Rows } from './rows';

/** Texts for errors in groups and in their encryption. */
export const groupErr = {
  syncGroupKey: ['同步群密钥', 'Sync group key'],
  undecrypted: [
    '{n} 条消息暂时无法解密，需要等发送者上线',
    '{n} messages cannot be decrypted until their senders are online',
  ],
  sessionRebuilt: [
    '加密会话已同步，可以继续聊天。（需要时可在聊天菜单中核对安全码。）',
    'Encrypted session synced — you can keep chatting. (Compare safety numbers from the chat menu if you want.)',
  ],
  sessionRebuiltAuto: ['已自动恢复解密，可以继续聊天。', 'Decrypt recovered automatically — you can keep chatting.'],
  sessionRebuiltManual: ['🔑 加密会话已重建，可以继续聊天。', '🔑 Encrypted session rebuilt — you can keep chatting.'],
  mutedPermanent: ['管理员已开启禁言', 'Group is currently muted by admin'],
  mutedUntil: ['你已被禁言至 {time}', 'You are muted until {time}'],
} satisfies Rows;
