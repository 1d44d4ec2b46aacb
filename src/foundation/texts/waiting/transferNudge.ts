import type { Rows } from '../rows';

/** The reminder to save the account for another phone. */
export const transferNudge = {
  title: ['完成换机备份', 'Finish a transfer backup'],
  body: [
    '你已有约 {n} 条消息。服务器从不保存明文，请在“换机与恢复”中保存换机二维码和好友快照（聊天记录可选）。',
    'You have about {n} messages. The server never keeps plaintext — use Transfer & restore for a migrate QR and friends snapshot (chat history optional).',
  ],
  later: ['稍后提醒', 'Remind me later'],
  go: ['立即备份', 'Back up now'],
} satisfies Rows;
